// Whether a bundle brings a poisoned skill: of an archive it is known before anything of it lies on disk.

import { basename, join } from 'node:path';
import { entriesOf, type ZipEntry } from '../../base/files/zip.ts';
import { preScanTree } from '../skills/archives/treeScan.ts';
import { readSkillBlocklist, type ScanLog, type SkillBlocklist } from '../skills/scanner/blocklist.ts';
import { installBlockReasonOf, skillInstallBlockReason } from '../skills/scanner/refusal.ts';
import { MANIFEST } from './manifest.ts';

export interface PoisonedSkill {
  readonly skill: string;
  readonly reason: string;
}

export interface SkillScanNeeds {
  /** Whose blocklist counts, if there is one. */
  readonly skillRepository?: (() => string | undefined) | undefined;
  readonly log?: ScanLog;
}

/**
 * Reads the archive's entries in memory, lays out those below skills/ as a tree, scans that tree
 * once and then judges the hits skill by skill. It ends at the first skill with a reason to refuse
 * it.
 */
export async function zipSkillBlock(
  zip: string,
  { log, skillRepository }: SkillScanNeeds,
): Promise<PoisonedSkill | undefined> {
  const entries = readEntries(zip);
  const prefix = prefixOf(entries);
  // An archive without readable entries ends here too, since no manifest is found among none.
  if (prefix === undefined) return undefined;
  const repository = skillRepository?.();
  const stored = repository === undefined ? undefined : await readSkillBlocklist(repository, log);
  // Only the hashes of the stored blocklist are used for archives; its paths are not passed on.
  const blocklist: SkillBlocklist = { paths: [], sha256: stored?.sha256 ?? [] };
  const root = `${prefix}skills/`;
  const files = new Map(
    entries.flatMap((entry) => {
      // With the root 'pack/skills/' the entry 'pack/skills/foo/a.md' becomes 'foo/a.md'. Entries
      // elsewhere become empty, and those directly in skills/ have no slash, so both drop out.
      const path = entry.path.startsWith(root) ? entry.path.slice(root.length) : '';
      return path.includes('/') ? [[path, entry] as const] : [];
    }),
  );
  const { hits } = await preScanTree({
    entries: [...files].map(([path, { size }]) => ({ path, size })),
    blocklist,
    // Paths and sizes are handed over first; an entry's content is read only when the scan asks
    // for that path.
    read: async (path) => files.get(path)?.read(),
    ...(log && { log }),
  });
  // The first part of a path is the skill's folder, so hits in 'foo/a.md' and 'foo/lib/b.js' are
  // judged together as 'foo'.
  for (const [skill, found] of Map.groupBy(hits, ({ file }) => file.split('/')[0] ?? '')) {
    const shown = found.map((hit) => ({ ...hit, file: hit.file.slice(skill.length + 1), excerpt: '' }));
    const reason = installBlockReasonOf(shown, { zip: basename(zip), skill }, log);
    if (reason !== undefined) return { skill, reason };
  }
  return undefined;
}

/** Unpacking one that can't be read says what is wrong with it. */
function readEntries(zip: string): readonly ZipEntry[] {
  try {
    return entriesOf(zip);
  } catch {
    return [];
  }
}

/** The folder within the archive that holds the bundle. */
function prefixOf(entries: readonly ZipEntry[]): string | undefined {
  // A manifest at the top wins over one in a folder. Otherwise the path must have exactly two
  // parts, and cutting the manifest's name off leaves the folder with its slash, such as 'pack/'.
  if (entries.some(({ path }) => path === MANIFEST)) return '';
  const within = entries.find(({ path }) => path.split('/').length === 2 && path.endsWith(`/${MANIFEST}`));
  return within?.path.slice(0, -MANIFEST.length);
}

export async function folderSkillBlock(
  root: string,
  skills: readonly string[],
  { log, skillRepository }: SkillScanNeeds,
): Promise<PoisonedSkill | undefined> {
  // Skills are checked one after another in the given order, and those after the first refused one
  // aren't looked at.
  for (const skill of skills) {
    const options = { repository: skillRepository?.(), ...(log && { log }) };
    const reason = await skillInstallBlockReason(join(root, 'skills', skill), options);
    if (reason !== undefined) return { skill, reason };
  }
  return undefined;
}
