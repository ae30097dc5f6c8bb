// The search index of the account's skill library, by what its source says of the skills. It is built when it is first
// needed and again when that has changed.

import { readFile, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { present } from '../../../base/loose.ts';
import { untilAborted } from '../../../base/untilAborted.ts';
import { docFromMeta, parseMetaJsonl, type RoutingDoc } from './metadata.ts';
import { buildIndexInSteps, type RoutingIndex } from './searchIndex.ts';
import { isGenerationTemplateSkill } from './templates.ts';

export const metaFile = (library: string): string => join(library, '.routing', 'meta.jsonl');

/** `path` is "category/skill" in the library. */
export type IsExcluded = (name: string, path: string | undefined) => boolean;

export interface LibraryIndexNeeds {
  /** Tells which skills are never found by search. */
  readonly exclusions: () => Promise<IsExcluded>;
}

export interface StampedIndex {
  /** Of the file that it was built from. */
  readonly stamp: string;
  readonly index: RoutingIndex;
}

export class LibraryIndex {
  readonly #needs: LibraryIndexNeeds;
  #loaded: { readonly stamp: string; readonly index: RoutingIndex | undefined } | undefined;
  #building: { readonly stamp: string; readonly done: Promise<void> } | undefined;

  constructor(needs: LibraryIndexNeeds) {
    this.#needs = needs;
  }

  /** Nothing when no skill can be found, or when the index isn't ready within this time. */
  async currentIndex(library: string, waitMs = 0): Promise<StampedIndex | undefined> {
    const stamp = await metaStamp(library);
    if (stamp === undefined) {
      this.#loaded = undefined;
      return undefined;
    }
    if (this.#loaded?.stamp !== stamp) {
      if (this.#building?.stamp !== stamp) this.#building = { stamp, done: this.#build(library, stamp) };
      // Whoever asks next finds it.
      if (waitMs > 0) await untilAborted(this.#building.done, AbortSignal.timeout(waitMs)).catch(() => {});
    }
    const index = this.#loaded?.stamp === stamp ? this.#loaded.index : undefined;
    return index && { stamp, index };
  }

  /** Settles when the index stands. */
  async warmUp(library: string): Promise<void> {
    await this.currentIndex(library);
    await this.#building?.done;
  }

  async #build(library: string, stamp: string): Promise<void> {
    // One that can't be built isn't tried again until the file changes.
    const index = await this.#indexOf(library).catch(() => undefined);
    if ((await metaStamp(library)) === stamp) this.#loaded = { stamp, index: index?.docs.length ? index : undefined };
    if (this.#building?.stamp === stamp) this.#building = undefined;
  }

  async #indexOf(library: string): Promise<RoutingIndex> {
    const content = await readFile(metaFile(library), 'utf8');
    return buildIndexInSteps(docsIn(content, await this.#needs.exclusions()));
  }
}

function* docsIn(content: string, isExcluded: IsExcluded): Generator<RoutingDoc> {
  for (const row of parseMetaJsonl(content)) {
    const { name, path, description, category_path } = row;
    const isTemplate = isGenerationTemplateSkill({
      ...present({ path, description, category: category_path[0] }),
      name,
    });
    if (!isTemplate && !isExcluded(name, path)) yield docFromMeta(row);
  }
}

/** Another one after each change; nothing when there is no such file. */
async function metaStamp(library: string): Promise<string | undefined> {
  const path = metaFile(library);
  try {
    const { ino, mtimeMs, size } = await stat(path);
    return [path, ino, mtimeMs, size].join(':');
  } catch {
    return undefined;
  }
}
