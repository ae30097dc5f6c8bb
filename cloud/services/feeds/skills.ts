// The vendor's skills: the library that every account has unless it chooses another source, as one archive; and the market of
// skills and employees, a catalog with an archive for each. The same files always make the same archive, since its digest
// stands in the catalog.

import { readdir, readFile } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { buffer } from 'node:stream/consumers';
import { create } from 'tar';
import { sha256Hex } from '../../../src/base/digest.ts';
import { parseSkillFrontmatter } from '../../../src/base/documents/frontMatter.ts';
import { skillMetadataFromFrontmatter } from '../../../src/base/documents/skillMetadata.ts';
import { Refusal, type Service } from '../../http.ts';

/**
 * Serves a folder of skills and employees as gzip archives and as two JSON catalogs. Each request
 * reads the disk afresh: a reader gathers the offers with their archives in memory, then the
 * catalog lists them all or a download picks one by id. The digest in the catalog and the bytes of
 * a download come from separate builds, so they agree only while archiving is repeatable.
 */
interface Offer {
  readonly id: string;
  /** "category/skill", or "department/employee.md". */
  readonly path: string;
  /** What people read first, with its header. */
  readonly text: string;
  readonly archive: Buffer;
}

const SKILL_FILE = 'SKILL.md';
/**
 * Lets "title_en" through to the catalog as it stands, but not plain "title", which itemOf turns
 * into the name.
 */
const translated = /^(?:title|description)_/;

export const skillFeed = (catalogue: string): Service => {
  const offers = {
    skill: () => skillsIn(join(catalogue, 'skills')),
    role: () => employeesIn(join(catalogue, 'roles')),
  };
  const market = (['skill', 'role'] as const).flatMap((kind): Service['routes'] => [
    [
      'GET',
      `/cdn/hub/${kind}.json`,
      async () => ({ schemaVersion: 1, kind, items: (await offers[kind]()).map(itemOf) }),
    ],
    [
      'GET',
      `/cdn/hub/${kind}/:id.tar.gz`,
      async ({ params }) => {
        // An id is only the last part of a path. Where two paths share it, the first in sorted
        // order answers.
        const offer = (await offers[kind]()).find(({ id }) => id === params.id);
        if (!offer) throw new Refusal(404, 'NO_SUCH_PACKAGE', `There is no ${kind} ${params.id}`);
        return archiveReply(offer.archive);
      },
    ],
  ]);
  return {
    routes: [
      [
        'GET',
        '/cdn/skills.tar.gz',
        async () => archiveReply(await archiveOf(catalogue, await filesIn(catalogue, 'library'))),
      ],
      ...market,
    ],
  };
};

const archiveReply = (bytes: Buffer) =>
  new Response(new Uint8Array(bytes), { headers: { 'content-type': 'application/gzip' } });

/**
 * The name prefers the header's title, and the description its Chinese text, which also stays in
 * the item as `description_zh`. For the path "office/report" the category is "office".
 */
function itemOf({ archive, id, path, text }: Offer) {
  const header = parseSkillFrontmatter(text);
  const { description, name, version } = skillMetadataFromFrontmatter(header, id);
  return {
    ...Object.fromEntries([...header.fields].filter(([field]) => translated.test(field))),
    ...{ id, path, version, category: path.split('/')[0] },
    name: header.fields.get('title') ?? name,
    description: header.fields.get('description_zh') ?? description,
    sha256: sha256Hex(archive),
  };
}

async function skillsIn(folder: string): Promise<readonly Offer[]> {
  const files = (await filesIn(folder)).filter((path) => basename(path) === SKILL_FILE);
  return Promise.all(
    files.map(async (file) => {
      // The extra 1 takes the slash too: "office/report/SKILL.md" loses 9 characters and leaves
      // "office/report".
      const path = file.slice(0, -SKILL_FILE.length - 1);
      const skill = join(folder, path);
      // Packed from inside the skill's own folder, so SKILL.md lies at the top of the archive.
      const archive = await archiveOf(skill, await filesIn(skill));
      return { id: basename(path), path, text: await readFile(join(folder, file), 'utf8'), archive };
    }),
  );
}

async function employeesIn(folder: string): Promise<readonly Offer[]> {
  return Promise.all(
    (await filesIn(folder)).map(async (path) => {
      const [department = '', name = ''] = path.split('/');
      // With the department as working folder, the archive holds the bare file name without the
      // department.
      const archive = await archiveOf(join(folder, department), [name]);
      return { id: basename(name, '.md'), path, text: await readFile(join(folder, path), 'utf8'), archive };
    }),
  );
}

/** With "/", relative to `folder`. */
async function filesIn(folder: string, within = '.'): Promise<readonly string[]> {
  const entries = await readdir(join(folder, within), { recursive: true, withFileTypes: true });
  // The paths are cut by the length of `folder`, which must therefore be normalized as `join`
  // leaves it, with no slash at the end. Sorting matters because the order of the list becomes the
  // order in the archive, and so changes its digest.
  return entries
    .filter((entry) => entry.isFile())
    .map(({ name, parentPath }) =>
      join(parentPath, name)
        .slice(folder.length + 1)
        .replaceAll('\\', '/'),
    )
    .sort();
}

/**
 * Owners and file times are left out; otherwise the same files copied to another machine would
 * give another digest.
 */
const archiveOf = (folder: string, files: readonly string[]): Promise<Buffer> =>
  buffer(create({ cwd: folder, gzip: true, portable: true, noMtime: true }, [...files]));
