// What was fetched last, for all accounts of this device: a tree of skills, "category/skill". It notes from where it is:
// whoever has chosen another source gets nothing of it.

import { access, readFile } from 'node:fs/promises';
import { join, relative, sep } from 'node:path';
import { writeFileAtomic } from '../../../base/files/atomicWrite.ts';
import { jsonIn, list, record, text } from '../../../base/loose.ts';
import type { PreScan } from '../archives/treeScan.ts';
import { SKILL_DOCTOR_RULES_VERSION } from '../scanner/rules/table.ts';
import { skillsRootOf } from './discover.ts';
import type { SkillSource } from './source.ts';

/** Beside the cache, while it is being built. */
export const NEW_CACHE_WORD = 'tmp';
const SOURCE_NOTE = '.skill-source.json';
export const PRESCAN_ARCHIVE_MARKER = '.prescan.json';
export const PRESCAN_GIT_MARKER = 'prescan.json';

export interface CachePlace {
  readonly cache: string;
  readonly source: SkillSource;
}

export interface Excluded {
  /** Of a skill or a part of one, in the library. */
  readonly path: string;
  readonly rules: readonly string[];
}

/** The same for the same place, however its label reads. */
export function sourceKey({ isBuiltin, label: _, ...place }: SkillSource): string {
  return isBuiltin ? 'built-in' : JSON.stringify(Object.entries(place).sort());
}

const readNote = async (cache: string) =>
  record(jsonIn(await readFile(join(cache, SOURCE_NOTE), 'utf8').catch(() => '')));

export const cacheHolds = async ({ cache, source }: CachePlace): Promise<boolean> =>
  (await readNote(cache)).source === sourceKey(source);

/** What was searched by other rules has to come again: they may have kept out what is honest. */
export async function knownDigest({ cache, source }: CachePlace): Promise<string> {
  const { digest, rules, source: from } = await readNote(cache);
  return from === sourceKey(source) && rules === SKILL_DOCTOR_RULES_VERSION ? text(digest) : '';
}

/** `digest` stands for the state of the source. */
export function noteSource(folder: string, source: SkillSource, digest: string): Promise<void> {
  const note = { source: sourceKey(source), digest, rules: SKILL_DOCTOR_RULES_VERSION };
  return writeFileAtomic(join(folder, SOURCE_NOTE), JSON.stringify(note));
}

/** What a search has kept out. */
export const excludedBy = ({ hits, quarantined }: PreScan): readonly Excluded[] =>
  quarantined.map((path) => ({ path, rules: [...new Set(hitsAt(path, hits).map(({ rule }) => rule))] }));

export const hitsAt = (path: string, hits: PreScan['hits']): PreScan['hits'] =>
  hits.filter(({ file }) => path === '' || file === path || file.startsWith(`${path}/`));

export const writeExcluded = (marker: string, excluded: readonly Excluded[]): Promise<void> =>
  writeFileAtomic(marker, JSON.stringify({ excluded }));

const markersIn = (cache: string) => [join(cache, '.git', PRESCAN_GIT_MARKER), join(cache, PRESCAN_ARCHIVE_MARKER)];

export async function readPreScanExcluded(cache: string): Promise<readonly Excluded[]> {
  const root = relative(cache, await skillsRootOf(cache));
  const prefix = root === '' ? '' : `${root.replaceAll(sep, '/')}/`;
  for (const marker of markersIn(cache)) {
    const { excluded } = record(jsonIn(await readFile(marker, 'utf8').catch(() => '')));
    if (!Array.isArray(excluded)) continue;
    const rows = excluded.map(record).filter(({ path }) => typeof path === 'string' && path.startsWith(prefix));
    return rows.map(({ path, rules }) => ({
      path: text(path).slice(prefix.length),
      rules: list(rules).map((rule) => text(rule)),
    }));
  }
  return [];
}

/** In place of what was noted before; what the root of an older repository lies in is added to the paths. */
export async function noteExcluded(cache: string, excluded: readonly Excluded[]): Promise<void> {
  const prefix = relative(cache, await skillsRootOf(cache)).replaceAll(sep, '/');
  const rows = excluded.map(({ path, rules }) => ({ path: prefix === '' ? path : `${prefix}/${path}`, rules }));
  const [ofGit = '', ofArchive = ''] = markersIn(cache);
  await writeExcluded(
    await access(ofGit).then(
      () => ofGit,
      () => ofArchive,
    ),
    rows,
  );
}
