// The index of all skills that could be recommended. It is built anew, in steps, when one of its sources gives another list
// than before.

import { readFile } from 'node:fs/promises';
import type { SkillLibrary } from '../library/installed.ts';
import { type IsExcluded, metaFile } from '../routing/libraryIndex.ts';
import { parseMetaJsonl } from '../routing/metadata.ts';
import { buildIndexInSteps, type RoutingIndex } from '../routing/searchIndex.ts';
import { buildExactTermIndex, type ExactTermIndex } from './exactTerms.ts';
import type { OwnSkills } from './ownSkills.ts';
import { buildSkillPool, type MarketSkill, type SkillPoolItem } from './pool.ts';

export interface LiveIndexNeeds {
  readonly skills: Pick<SkillLibrary, 'listInstalledSkills' | 'invalidateListCache'>;
  /** The account's. */
  readonly library: () => string;
  readonly ownSkills: Pick<OwnSkills, 'listUserSkills'>;
  /** What the market offered last: the same list until it was fetched again. */
  readonly marketSkills: () => readonly MarketSkill[];
  readonly exclusions: () => Promise<IsExcluded>;
}

export interface LiveIndexOptions {
  readonly installedOnly?: boolean;
  /** Leaves out the skills that the router finds by itself. */
  readonly skipMetaLibrary?: boolean;
}

export interface LiveSkillIndex {
  readonly pool: readonly SkillPoolItem[];
  readonly index: RoutingIndex;
  readonly byDocKey: ReadonlyMap<string, SkillPoolItem>;
  readonly exact: ExactTermIndex;
}

interface Built {
  readonly sources: readonly unknown[];
  readonly live: Promise<LiveSkillIndex>;
}

const nothing: readonly MarketSkill[] = [];

export class LiveIndex {
  readonly #needs: LiveIndexNeeds;
  readonly #built = new Map<string, Built>();

  constructor(needs: LiveIndexNeeds) {
    this.#needs = needs;
  }

  /** A source that fails counts as empty. */
  async loadLiveSkillIndex(options: LiveIndexOptions = {}): Promise<LiveSkillIndex> {
    const { skills, ownSkills, marketSkills, library } = this.#needs;
    const sources = [
      await skills.listInstalledSkills().catch(() => []),
      await ownSkills.listUserSkills().catch(() => []),
      options.installedOnly ? nothing : marketSkills(),
    ] as const;
    const key = [options.installedOnly === true, options.skipMetaLibrary === true].join('|');
    const built = this.#built.get(key);
    if (built?.sources.every((source, at) => source === sources[at])) return built.live;
    const live = this.#build(library(), options, ...sources);
    this.#built.set(key, { sources, live });
    // The next request tries again.
    live.catch(() => this.#built.delete(key));
    return live;
  }

  /** After skills have come or gone. */
  clearSkillFunnelCache(): void {
    this.#built.clear();
    this.#needs.skills.invalidateListCache();
  }

  async #build(
    folder: string,
    { skipMetaLibrary = false }: LiveIndexOptions,
    library: Awaited<ReturnType<SkillLibrary['listInstalledSkills']>>,
    own: Awaited<ReturnType<OwnSkills['listUserSkills']>>,
    market: readonly MarketSkill[],
  ): Promise<LiveSkillIndex> {
    const content = await readFile(metaFile(folder), 'utf8').catch(() => '');
    const rows = new Map(parseMetaJsonl(content).map((row) => [row.path ?? row.name, row]));
    const isExcluded = await this.#needs.exclusions();
    const pool = buildSkillPool({ library, rows, skipMetaLibrary, own, market, isExcluded });
    return indexPool(pool);
  }
}

export async function indexPool(pool: readonly SkillPoolItem[]): Promise<LiveSkillIndex> {
  return {
    pool,
    index: await buildIndexInSteps(pool.map(({ doc }) => doc)),
    byDocKey: new Map(pool.map((item) => [item.doc.key, item])),
    exact: buildExactTermIndex(pool),
  };
}
