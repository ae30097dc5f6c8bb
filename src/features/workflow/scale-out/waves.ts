// Which shards can be done at the same time: those whose needs are met by earlier ones.

import type { Shard } from './shards.ts';

/** Layers of item positions. What stands in a circle, or needs such an item, is in none. */
export function topoLayers(needs: readonly (readonly number[])[]): number[][] {
  const layers: number[][] = [];
  const placed = new Set<number>();
  for (;;) {
    const layer = [...needs.keys()].filter((at) => !placed.has(at) && needs[at]?.every((need) => placed.has(need)));
    if (layer.length === 0) return layers;
    for (const at of layer) placed.add(at);
    layers.push(layer);
  }
}

/** A circle of needs comes last, all at once. */
export function shardWaves(shards: readonly Shard[]): Shard[][] {
  const places = new Map(shards.map(({ index }, at) => [index, at]));
  const layers = topoLayers(shards.map(({ needs = [] }) => needs.flatMap((need) => places.get(need) ?? [])));
  const placed = new Set(layers.flat());
  const rest = [...shards.keys()].filter((at) => !placed.has(at));
  const waves = rest.length > 0 || layers.length === 0 ? [...layers, rest] : layers;
  return waves.map((wave) => wave.flatMap((at) => shards[at] ?? []));
}
