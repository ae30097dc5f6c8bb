// Some skills are collections: a `SKILL.md` that leads to further skills in a folder "skills" beside it. When one of those
// goes, the lines that lead to it go too.

import { readdir, readFile, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { writeFileAtomic } from '../../../base/files/atomicWrite.ts';
import { resolveWithinRoot } from '../../../base/files/insideRoot.ts';
import { folderOf, isUnder } from './skillPath.ts';

const MEMBERS = '/skills/';

export async function cleanSkillReferences(
  root: string,
  removed: readonly { readonly path: string }[],
  prefix = '',
): Promise<void> {
  const members = removed.filter(({ path }) => path.includes(MEMBERS));
  const collections = Map.groupBy(members, ({ path }) => path.slice(0, path.indexOf(MEMBERS)));
  for (const [collection, gone] of collections) {
    if (!isUnder(collection, prefix)) continue;
    const folder = resolveWithinRoot(root, folderOf(root, collection, prefix), { mustExist: true });
    if (!folder.ok) continue;
    const names = gone.map(({ path }) => path.slice(collection.length + MEMBERS.length));
    const marks = names.flatMap((name) => [`\`${name}\``, `(skills/${name}/`]);
    for (const entry of await readdir(folder.realPath, { withFileTypes: true })) {
      if (entry.isFile() && entry.name.endsWith('.md')) await dropLines(join(folder.realPath, entry.name), marks);
    }
  }
}

async function dropLines(file: string, marks: readonly string[]): Promise<void> {
  const text = await readFile(file, 'utf8');
  const lines = text.split('\n');
  const kept = lines.filter((line) => !marks.some((mark) => line.includes(mark)));
  if (kept.length === lines.length) return;
  // Never written in place: the file may be a hard link that other libraries share.
  await writeFileAtomic(file, kept.join('\n'), { mode: (await stat(file)).mode, fsync: false });
}
