// Searches the folder of a skill, and says which parts of it have to go.

import { readdir, readFile, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { digestsIn, type SkillBlocklist } from './blocklist.ts';
import { scanOfLargeFile, scanSkillFileContent } from './fileScan.ts';
import { foldersWithOrder, ORDER_IN_NAME } from './names.ts';
import type { SkillScanHit } from './ruleScanner.ts';
import { SKILL_SCAN_MAX_FILE_BYTES } from './rules/table.ts';
import { SKILL_FILE, safeSkillRelPath, unitOf } from './skillPaths.ts';

export interface FolderScan {
  readonly verdict: 'blocked' | 'clean';
  readonly hits: readonly SkillScanHit[];
  /** What has to go: folders of nested skills, or the empty path for the whole skill. */
  readonly units: readonly string[];
  /** The file that took too long; those after it weren't searched. */
  readonly timedOut?: string;
}

export interface FolderScanOptions {
  readonly blocklist?: SkillBlocklist | undefined;
  /** Where the skill lies in its library. Without it, only the digests of the blocklist count. */
  readonly relPath?: string;
}

export async function scanSkillDir(folder: string, options: FolderScanOptions = {}): Promise<FolderScan> {
  const digests = digestsIn(options.blocklist);
  const { hits, units } = listedParts(options);
  if (units.has('')) return { verdict: 'blocked', hits, units: [''] };
  const listed = new Set(units);
  const skillFolders = new Set<string>();
  let timedOut: string | undefined;
  const files: string[] = [];
  for await (const file of filesBelow(folder, listed, skillFolders)) {
    files.push(file);
    const path = join(folder, file);
    const isLarge = (await stat(path)).size > SKILL_SCAN_MAX_FILE_BYTES;
    const found = isLarge ? scanOfLargeFile(file) : await scanSkillFileContent(await readFile(path), file, digests);
    hits.push(...found.hits);
    // The folder itself counts as a skill.
    if (found.hits.length > 0) units.add(unitOf(file, (each) => each === '' || skillFolders.has(each)));
    if (found.timedOut) {
      timedOut = file;
      break;
    }
  }
  for (const within of foldersWithOrder(files)) {
    hits.push({ rule: ORDER_IN_NAME, file: within, line: 0, excerpt: '' });
    units.add(unitOf(`${within}/.`, (each) => each === '' || skillFolders.has(each)));
  }
  return {
    verdict: hits.length > 0 ? 'blocked' : 'clean',
    hits,
    units: units.has('') ? [''] : [...units].sort(),
    ...(timedOut === undefined ? {} : { timedOut }),
  };
}

function listedParts({ blocklist, relPath }: FolderScanOptions): { hits: SkillScanHit[]; units: Set<string> } {
  const hits: SkillScanHit[] = [];
  const units = new Set<string>();
  if (!blocklist || !relPath) return { hits, units };
  const skill = relPath.replaceAll('\\', '/');
  for (const path of blocklist.paths) {
    if (safeSkillRelPath(path) !== path || (path !== skill && !path.startsWith(`${skill}/`))) continue;
    const part = path.slice(skill.length + 1);
    hits.push({ rule: 'blocklist-path', file: part || '.', line: 0, excerpt: path });
    units.add(part);
  }
  return { hits, units };
}

/** Adds each folder with a `SKILL.md` to the set before it gives the files in it. */
async function* filesBelow(
  root: string,
  skipped: ReadonlySet<string>,
  skillFolders: Set<string>,
  within = '',
): AsyncGenerator<string> {
  const entries = await readdir(join(root, within), { withFileTypes: true });
  if (entries.some(({ name }) => name === SKILL_FILE)) skillFolders.add(within.slice(0, -1));
  for (const entry of entries) {
    const path = within + entry.name;
    if (entry.name === '.git' || skipped.has(path)) continue;
    if (entry.isDirectory()) yield* filesBelow(root, skipped, skillFolders, `${path}/`);
    else if (entry.isFile()) yield path;
  }
}
