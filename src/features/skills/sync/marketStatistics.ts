// How often skills from the public registry are used there. The numbers come from a feed of the vendor, are asked for in the
// background, and kept for the next start; whoever lists skills never waits for them.

import { StateFile } from '../../../base/files/stateFile.ts';
import { finiteNumber, number, record } from '../../../base/loose.ts';
import type { MarketStats, RegistryRef } from '../../../bridge/requests/skills.ts';

const FRESH_MS = 6 * 60 * 60_000;
const RETRY_MS = 10 * 60_000;

interface Known {
  readonly at: number;
  readonly skills: Readonly<Record<string, MarketStats>>;
}

export interface MarketStatisticsNeeds {
  readonly file: string;
  readonly address: () => string;
  readonly fetch: typeof fetch;
  /** Other numbers than before have come. */
  readonly onFresh: () => void;
  readonly now?: () => number;
}

export class MarketStatistics {
  readonly #needs: MarketStatisticsNeeds;
  readonly #file: StateFile<Known>;
  #triedAt = Number.NEGATIVE_INFINITY;

  constructor(needs: MarketStatisticsNeeds) {
    this.#needs = needs;
    this.#file = new StateFile(needs.file, parse);
  }

  of({ owner, slug }: RegistryRef): MarketStats | undefined {
    return this.#file.read().skills[`${owner}/${slug}`];
  }

  /** For whoever has skills from there. */
  refresh(): void {
    const now = (this.#needs.now ?? Date.now)();
    if (now - this.#file.read().at < FRESH_MS || now - this.#triedAt < RETRY_MS) return;
    this.#triedAt = now;
    // Without numbers the list only lacks them.
    void this.#ask(now).catch(() => {});
  }

  async #ask(now: number): Promise<void> {
    const { address, fetch, onFresh } = this.#needs;
    const response = await fetch(address());
    if (!response.ok) return;
    const before = this.#file.read().skills;
    const fresh = parse({ at: now, skills: await response.json() });
    this.#file.write(fresh);
    if (JSON.stringify(before) !== JSON.stringify(fresh.skills)) onFresh();
  }
}

function parse(stored: unknown): Known {
  const { at, skills } = record(stored);
  const rows = Object.entries(record(skills)).flatMap(([name, value]) => {
    const downloads = finiteNumber(record(value).downloads);
    return downloads === undefined ? [] : [[name, { downloads }] as const];
  });
  return { at: number(at), skills: Object.fromEntries(rows) };
}
