// The source tells how its skills are found: a row for each in `.routing/meta.jsonl`. A library takes over the rows of the
// skills that it holds. Most companies write none, so a skill without one gets it from its own `SKILL.md`.

import { copyFile, mkdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { writeFileAtomic } from '../../../base/files/atomicWrite.ts';
import { type Loose, record, text } from '../../../base/loose.ts';
import { mapLimit } from '../../../base/mapLimit.ts';
import { isUnder } from '../audit/skillPath.ts';
import { normalizeMetaPath } from '../routing/metaPath.ts';
import { readSkillMdFrontmatter } from '../routing/skillHeader.ts';
import type { SkillRow } from './cleaning.ts';

const ROUTING_FOLDER = '.routing';
const META_FILE = 'meta.jsonl';
const READ_AT_ONCE = 16;
const otherFiles = ['tree.json', 'eval-report.md'];

/** Adds to the rows that the library has, and tells how many came; without any, nothing is written. */
export async function installRoutingMeta(
  sourceSkills: string,
  library: string,
  installed: readonly SkillRow[],
  quarantinedPaths: readonly string[] = [],
): Promise<number> {
  const [from, to] = [join(sourceSkills, ROUTING_FOLDER), join(library, ROUTING_FOLDER)];
  const source = await readFile(join(from, META_FILE), 'utf8').catch(() => '');
  const keys = new Set(installed.map(({ category, name }) => `${category}/${name}`));
  const isKept = (line: string) => {
    const row = parseRow(line);
    if (text(row.name) === '') return false;
    if (text(row.path) === '') return true;
    const path = normalizeMetaPath(row.path);
    if (path === undefined || quarantinedPaths.some((quarantined) => isUnder(path, quarantined))) return false;
    return keys.has(path.split('/').slice(0, 2).join('/'));
  };
  const lines = source.replace(/^\ufeff/, '').split('\n');
  const kept = lines.map((line) => line.trim()).filter(isKept);
  if (kept.length === 0) return 0;
  await mkdir(to, { recursive: true });
  const before = await readFile(join(to, META_FILE), 'utf8').catch(() => '');
  await writeFileAtomic(join(to, META_FILE), `${before}${kept.join('\n')}\n`, { fsync: false });
  // Not every source has them.
  await Promise.all(otherFiles.map((name) => copyFile(join(from, name), join(to, name)).catch(() => {})));
  return kept.length;
}

/** Those that are only used when people name them get none. */
export async function addMissingRows(library: string, installed: readonly SkillRow[]): Promise<void> {
  const file = join(library, ROUTING_FOLDER, META_FILE);
  const before = await readFile(file, 'utf8').catch(() => '');
  const described = new Set(
    before
      .split('\n')
      .map(parseRow)
      .map(({ name, path }) => normalizeMetaPath(path) ?? text(name)),
  );
  const others = installed.filter(
    ({ category, name }) => !described.has(`${category}/${name}`) && !described.has(name),
  );
  const lines = await mapLimit(others, READ_AT_ONCE, async ({ category, name }) => {
    const path = `${category}/${name}`;
    const header = await readSkillMdFrontmatter(join(library, path, 'SKILL.md'), name);
    if (!header || header.userNamedOnly || header.description === '') return '';
    return `${JSON.stringify({ name, path, title_en: header.name, summary: header.description })}\n`;
  });
  const added = lines.join('');
  if (added === '') return;
  await mkdir(join(library, ROUTING_FOLDER), { recursive: true });
  await writeFileAtomic(file, before + added, { fsync: false });
}

function parseRow(line: string): Loose {
  try {
    return record(JSON.parse(line));
  } catch {
    return {};
  }
}
