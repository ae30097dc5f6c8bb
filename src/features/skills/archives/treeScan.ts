// Searches skills that still lie in a repository, before anything of them is written to disk.

import { mapLimit } from '../../../base/mapLimit.ts';
import { digestsIn, type ScanLog, type SkillBlocklist } from '../scanner/blocklist.ts';
import { scanOfLargeFile, scanSkillFileContent } from '../scanner/fileScan.ts';
import { foldersWithOrder, ORDER_IN_NAME } from '../scanner/names.ts';
import type { IgnoredRules, SkillScanHit } from '../scanner/ruleScanner.ts';
import { SKILL_SCAN_MAX_FILE_BYTES } from '../scanner/rules/table.ts';
import { listedAbove, SKILL_FILE, unitOf } from '../scanner/skillPaths.ts';

/**
 * The excerpt quotes what was found, and results of this search go without it.
 */
export type PreScanHit = Omit<SkillScanHit, 'excerpt'>;

export interface PreScan {
  readonly hits: readonly PreScanHit[];
  /** Skills, and files outside of any, that must not be written. */
  readonly quarantined: readonly string[];
}

export interface TreeScanOptions {
  readonly entries: readonly { readonly path: string; readonly size: number }[];
  readonly blocklist?: SkillBlocklist | undefined;
  /** Only these are read. */
  readonly only?: ReadonlySet<string>;
  /**
   * When it gives undefined, the file is passed over without a hit.
   */
  readonly read: (path: string) => Promise<Buffer | undefined>;
  readonly log?: ScanLog;
}

const READS_AT_ONCE = 4;

export async function preScanTree({ entries, blocklist, only, read, log }: TreeScanOptions): Promise<PreScan> {
  const gathered = new Findings(
    entries.map(({ path }) => path),
    blocklist?.paths,
  );
  const digests = digestsIn(blocklist);
  // isBarred comes first because it also notes the barred part, which has to be reported even when
  // only leaves its files out.
  const wanted = entries.filter(({ path }) => !gathered.isBarred(path) && (!only || only.has(path)));
  await mapLimit(wanted, READS_AT_ONCE, async ({ path, size }) => {
    // The listed size decides, so a file that is too large isn't fetched at all.
    if (size > SKILL_SCAN_MAX_FILE_BYTES) return gathered.add(path, scanOfLargeFile(path).hits);
    const bytes = await read(path);
    if (bytes) gathered.add(path, await scanQuietly(bytes, path, log, digests));
  });
  gathered.addOrdersInNames();
  return gathered.result();
}

/**
 * A search that runs out of time returns the hits found until then and logs it; the timeout alone
 * quarantines nothing.
 */
export async function scanQuietly(
  bytes: Buffer,
  file: string,
  log: ScanLog | undefined,
  digests?: ReadonlySet<string>,
  ignored?: IgnoredRules,
): Promise<readonly SkillScanHit[]> {
  const { hits, timedOut } = await scanSkillFileContent(bytes, file, digests, ignored);
  if (timedOut) log?.('落盘前扫描超时，余下规则跳过（不因超时隔离）', { file });
  return hits;
}

/** What was found in a tree, and which of its parts that concerns. */
export class Findings {
  readonly #paths: readonly string[];
  readonly #skillFolders: ReadonlySet<string>;
  readonly #barred: ReadonlySet<string>;
  readonly #hits: PreScanHit[] = [];
  readonly #quarantined = new Set<string>();

  constructor(paths: readonly string[], barred: readonly string[] = []) {
    this.#paths = paths;
    // The slash matters: "office/MY-SKILL.md" doesn't make "office" a skill.
    const skillFiles = paths.filter((path) => path === SKILL_FILE || path.endsWith(`/${SKILL_FILE}`));
    // Cuts off the file name and its slash: "office/x/SKILL.md" gives "office/x", and a SKILL.md
    // at the root gives ''.
    this.#skillFolders = new Set(skillFiles.map((path) => path.slice(0, -SKILL_FILE.length - 1)));
    this.#barred = new Set(barred);
  }

  /** Notes the part of the tree that is barred, once. */
  isBarred(path: string): boolean {
    const unit = listedAbove(path, this.#barred);
    if (unit === undefined) return false;
    // Further files below the same barred path add no second hit.
    if (!this.#quarantined.has(unit)) this.#hits.push({ rule: 'blocklist-path', file: unit, line: 0 });
    this.#quarantined.add(unit);
    return true;
  }

  /**
   * Without hits nothing is quarantined, so callers may pass an empty list.
   */
  add(path: string, hits: readonly PreScanHit[]): void {
    if (hits.length === 0) return;
    // Copies just these three fields, as hits from the scanner still carry their excerpt.
    this.#hits.push(...hits.map(({ rule, file, line }) => ({ rule, file, line })));
    // Quarantines the skill that holds the file, or the file itself when it is outside of any.
    this.#quarantined.add(unitOf(path, (folder) => this.#skillFolders.has(folder)));
  }

  /** Skills have names of their own, which say nothing together. */
  addOrdersInNames(): void {
    for (const folder of foldersWithOrder(this.#paths)) {
      // Skips folders outside of skills, such as "office", where the names side by side are those
      // of whole skills.
      if (listedAbove(folder, this.#skillFolders) === undefined) continue;
      // The "." stands in for a file in the folder, so the search for its skill starts there:
      // "office/minutes/list" leads to "office/minutes".
      this.add(`${folder}/.`, [{ rule: ORDER_IN_NAME, file: folder, line: 0 }]);
    }
  }

  result(): PreScan {
    // Sorted by code units, so "README.md" comes before "office/barred".
    return { hits: this.#hits, quarantined: [...this.#quarantined].sort() };
  }
}
