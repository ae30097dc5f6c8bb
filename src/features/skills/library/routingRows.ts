// The source tells how its skills are found: a row for each in `.routing/meta.jsonl`. A library takes over the rows of the
// skills that it holds.

import { copyFile, mkdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { writeFileAtomic } from '../../../base/files/atomicWrite.ts';
import { type Loose, record, text } from '../../../base/loose.ts';
import { isUnder } from '../audit/skillPath.ts';
import { normalizeMetaPath } from '../routing/metaPath.ts';
import type { SkillRow } from './cleaning.ts';

const ROUTING_FOLDER = '.routing';
const META_FILE = 'meta.jsonl';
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

function parseRow(line: string): Loose {
  try {
    return record(JSON.parse(line));
  } catch {
    return {};
  }
}
