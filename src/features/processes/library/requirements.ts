// What people asked for and found no process for: alike requests are counted together, and compared with the map of the work
// that processes should cover one day.

import { headOf } from '../../../base/texts/clip.ts';
import { jaccard, overlap } from '../similarity.ts';

const SAME_REQUEST = 0.5;
const MIN_MAP_SIMILARITY = 0.15;
const MAX_SAMPLES = 5;
const LABEL_CHARS = 40;
const STOP_FEATURES: ReadonlySet<string> = new Set(
  'the and for please help 帮我 一下 我们 需要 请你 一个 这个'.split(' '),
);

export interface Requirement {
  readonly text: string;
  /** Milliseconds since 1970. */
  readonly at: number;
}

export interface RequirementCluster {
  readonly label: string;
  readonly count: number;
  readonly samples: readonly string[];
  readonly lastAt: number;
}

/** Something that people of a department do. */
export interface ProcessMapEntry {
  readonly department: string;
  readonly scenario: string;
  readonly intents: readonly string[];
  readonly processId?: string;
}

/** Words, and each two Chinese characters beside each other. */
export function requirementFeatures(text: string): ReadonlySet<string> {
  const lower = text.toLowerCase();
  const words = lower.match(/[a-z][a-z0-9-]{2,}/g) ?? [];
  const pairs = (lower.match(/[\u4E00-\u9FFF]{2,}/g) ?? []).flatMap(pairsOf);
  return new Set([...words, ...pairs].filter((feature) => !STOP_FEATURES.has(feature)));
}

export const pairsOf = (run: string): string[] => {
  const characters = [...run];
  return characters.slice(1).map((character, at) => `${characters[at]}${character}`);
};

interface Growing extends RequirementCluster {
  readonly features: ReadonlySet<string>;
}

/** The most frequent first, then the latest. */
export function clusterRequirements(items: readonly Requirement[], threshold = SAME_REQUEST): RequirementCluster[] {
  const clusters: Growing[] = [];
  for (const { text, at } of items) {
    const features = requirementFeatures(text);
    if (features.size === 0) continue;
    const best = mostSimilar(clusters, (cluster) => overlap(features, cluster.features));
    if (!best || best.similarity < threshold) {
      clusters.push({ label: headOf(text, LABEL_CHARS), count: 1, samples: [text], lastAt: at, features });
      continue;
    }
    const { samples, count, lastAt, ...same } = best.item;
    const isNew = samples.length < MAX_SAMPLES && !samples.includes(text);
    clusters[clusters.indexOf(best.item)] = {
      ...same,
      count: count + 1,
      samples: isNew ? [...samples, text] : samples,
      lastAt: Math.max(lastAt, at),
      features: same.features.union(features),
    };
  }
  return clusters
    .toSorted((one, other) => other.count - one.count || other.lastAt - one.lastAt)
    .map(({ features, ...cluster }) => cluster);
}

/** The first of those that are equally similar; nothing when none is at all. */
function mostSimilar<Item>(items: readonly Item[], similarityOf: (item: Item) => number) {
  let best: { readonly item: Item; readonly similarity: number } | undefined;
  for (const item of items) {
    const similarity = similarityOf(item);
    if (similarity > (best?.similarity ?? 0)) best = { item, similarity };
  }
  return best;
}

/** What of the map people meant. */
export function matchGapToMap(
  { samples }: Pick<RequirementCluster, 'samples'>,
  map: readonly ProcessMapEntry[],
): ProcessMapEntry | undefined {
  const wanted = requirementFeatures(samples.join(' '));
  const best = mostSimilar(map, ({ scenario, intents }) =>
    jaccard(wanted, requirementFeatures([scenario, ...intents].join(' '))),
  );
  return best && best.similarity >= MIN_MAP_SIMILARITY ? best.item : undefined;
}

interface Covered {
  readonly total: number;
  readonly covered: number;
}

export interface Coverage extends Covered {
  readonly byDepartment: Readonly<Record<string, Covered>>;
}

/** How much of the map has a process. */
export function coverageStats(map: readonly ProcessMapEntry[], existingIds: ReadonlySet<string>): Coverage {
  const count = (entries: readonly ProcessMapEntry[]): Covered => ({
    total: entries.length,
    covered: entries.filter(({ processId }) => processId !== undefined && existingIds.has(processId)).length,
  });
  const departments = Map.groupBy(map, ({ department }) => department);
  const counted = [...departments].map(([department, entries]) => [department, count(entries)]);
  return { ...count(map), byDepartment: Object.fromEntries(counted) };
}
