// Completes the catalog of skills with what their own files say, where the device has a copy of the repository, and leaves out
// those that are barred. It remembers what it has read: of thousands of skills only the changed ones are read again.

import { readFile, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { readSkillMetadata } from '../../../base/documents/skillMetadata.ts';
import { validSkillDescription } from '../../../base/documents/skillSummary.ts';
import { writeJsonAtomic } from '../../../base/files/atomicWrite.ts';
import { jsonIn, record, text } from '../../../base/loose.ts';
import { mapLimit } from '../../../base/mapLimit.ts';
import { competitorSkillFinding, competitorSkillFindingAt, SKILL_COMPETITOR_REVISION } from '../audit/competitors.ts';
import { ReviewedSkills } from '../audit/reviewed.ts';
import { SKILL_FILE } from '../scanner/skillPaths.ts';
import type { PackageCatalogItem } from './catalog.ts';

/**
 * A state file with another number is ignored as a whole, and everything is read anew.
 */
const FORMAT = 1;
const ITEMS_AT_ONCE = 16;
/** Between them others have their turn. */
const ITEMS_A_TURN = 64;

/**
 * What one `SKILL.md` told, kept under the item's path so that an unchanged file needn't be read
 * again.
 */
interface Facts {
  /** Changes with the file. */
  readonly k: string;
  /**
   * Holds only for the rules it was judged by; #load drops all entries when their revision
   * differs.
   */
  readonly comp: boolean;
  readonly desc?: string;
}

/**
 * Filled and used by the check of reviewed skills through the cache in #repairOne; here it is only
 * kept between runs.
 */
interface FolderDigest {
  readonly key: string;
  readonly digest: string;
}

interface RepairState {
  readonly entries: Map<string, Facts>;
  readonly digests: Map<string, FolderDigest>;
}

const newState = (): RepairState => ({ entries: new Map(), digests: new Map() });

/** By what the catalog itself says. */
export const isCompetitor = ({ description, name, path }: PackageCatalogItem): boolean =>
  competitorSkillFinding({ path, name, title: '', description }) !== undefined;

/**
 * Each repair reads from the state of the previous one and fills a new one, which then takes its
 * place in memory and, if it differs, on disk.
 */
export class CatalogRepair {
  readonly #sourceFolder: string | undefined;
  readonly #stateFile: string;
  readonly #reviewed: ReviewedSkills;
  /**
   * Undefined until the first repair that has a source folder; the file is read then and not in
   * the constructor.
   */
  #state: RepairState | undefined;

  constructor(sourceFolder: string | undefined, stateFile: string, reviewed = new ReviewedSkills()) {
    this.#sourceFolder = sourceFolder;
    this.#stateFile = stateFile;
    this.#reviewed = reviewed;
  }

  /** In their order; an item that stays as it is stays the same object. */
  async repair(items: readonly PackageCatalogItem[]): Promise<readonly PackageCatalogItem[]> {
    const root = this.#sourceFolder;
    // Without a copy of the repository only the catalog's own words can be judged, and no state is
    // loaded or saved.
    if (root === undefined) return items.filter((item) => !isCompetitor(item));
    this.#state ??= await this.#load();
    const previous = this.#state;
    // Starts empty, so that skills which have left the catalog also leave the state.
    const next = newState();
    const repaired = await mapLimit(items, ITEMS_AT_ONCE, async (item, at) => {
      // Items 0, 64, 128 and so on wait for a turn of the event loop first, so a long catalog
      // doesn't hold up other work.
      if (at % ITEMS_A_TURN === 0) await nextTurn();
      // What can't be looked at stays.
      return this.#repairOne(item, root, previous, next).catch(() => item);
    });
    // Set before saving, so the next repair profits from it even when the file can't be written.
    this.#state = next;
    if (!isSame(previous, next)) this.#save(next);
    return repaired.filter((item) => item !== undefined);
  }

  /**
   * Undefined means barred, and repair filters it out. The check that needs no file comes first,
   * so a skill barred by the catalog's own text costs no reading.
   */
  async #repairOne(
    item: PackageCatalogItem,
    root: string,
    previous: RepairState,
    next: RepairState,
  ): Promise<PackageCatalogItem | undefined> {
    if (isCompetitor(item)) return undefined;
    const folder = join(root, item.path);
    // Reads from the old state and writes to the new one, so digests that aren't set again in this
    // run fall away.
    const cache = {
      get: (path: string) => previous.digests.get(path),
      set: (path: string, digest: FolderDigest) => next.digests.set(path, digest),
    };
    if (await this.#reviewed.reviewedSkillFinding(item.path, folder, { hideMissing: true, cache })) return undefined;
    const facts = await factsOf(item, folder, previous.entries.get(item.path));
    // No `SKILL.md` in the copy: the catalog's item stands as it is, and nothing is remembered for
    // it.
    if (!facts) return item;
    // Recorded before `comp` is looked at, so that a barred skill is remembered too and isn't read
    // each time.
    next.entries.set(item.path, facts);
    if (facts.comp) return undefined;
    const needsDescription = !validSkillDescription(item.description);
    // A valid description in the catalog takes precedence over the file's.
    return needsDescription && facts.desc ? { ...item, description: facts.desc } : item;
  }

  async #load(): Promise<RepairState> {
    const { digests, entries, rules, v } = record(jsonIn(await readFile(this.#stateFile, 'utf8').catch(() => '')));
    if (v !== FORMAT) return newState();
    // The entries hold verdicts and depend on the rules; the digests don't, so they outlast a
    // change of the rules.
    const known = rules === SKILL_COMPETITOR_REVISION ? Object.entries(record(entries)) : [];
    return {
      entries: new Map(
        known.map(([path, stored]) => {
          const { comp, desc, k } = record(stored);
          return [path, { k: text(k), comp: comp === true, ...(text(desc) !== '' && { desc: text(desc) }) }];
        }),
      ),
      digests: new Map(
        Object.entries(record(digests)).map(([folder, stored]) => {
          const { digest, key } = record(stored);
          return [folder, { key: text(key), digest: text(digest) }];
        }),
      ),
    };
  }

  #save({ digests, entries }: RepairState): void {
    try {
      const rows = { entries: Object.fromEntries(entries), digests: Object.fromEntries(digests) };
      writeJsonAtomic(this.#stateFile, { v: FORMAT, rules: SKILL_COMPETITOR_REVISION, ...rows });
    } catch {
      // Then all of it is read again next time.
    }
  }
}

/**
 * The order of the entries counts too: the same facts in another order are merely written once
 * more.
 */
const isSame = (one: RepairState, other: RepairState) =>
  JSON.stringify([[...one.entries], [...one.digests]]) === JSON.stringify([[...other.entries], [...other.digests]]);

/** Nothing for a skill that the repository doesn't hold. */
async function factsOf(
  { description, path }: PackageCatalogItem,
  folder: string,
  known: Facts | undefined,
): Promise<Facts | undefined> {
  const file = join(folder, SKILL_FILE);
  const stats = await stat(file).catch(() => undefined);
  if (!stats) return undefined;
  // Size and both times together; ctime also changes when a file is replaced by one of equal size
  // with its old mtime restored.
  const k = [stats.size, stats.mtimeMs, stats.ctimeMs].join(':');
  const needsDescription = !validSkillDescription(description);
  // Facts stored while the catalog had a valid description may lack `desc`. If one is needed now,
  // the file is read although it hasn't changed.
  if (known?.k === k && (!needsDescription || known.desc !== undefined)) return known;
  const content = await readFile(file, 'utf8');
  const comp = (await competitorSkillFindingAt(path, folder, content)) !== undefined;
  const desc = needsDescription ? readSkillMetadata(content, path.split('/').at(-1) ?? '').description : known?.desc;
  return { k, comp, ...(desc !== undefined && { desc }) };
}
