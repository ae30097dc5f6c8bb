// Notices what people do with the folder by hand. Many changes at once are one notice.

import { type FSWatcher, mkdirSync, watch } from 'node:fs';
import { join } from 'node:path';
import { ASSETS_DIR, DOCS_DIR } from './folder.ts';

const SETTLE_MS = 300;
/** On Linux Node would look at each file by itself, before anything else goes on. */
const canWatchTrees = process.platform !== 'linux';

export class RootWatcher implements Disposable {
  readonly #onChange: () => void;
  #root = '';
  #isWhole = false;
  #watchers: readonly FSWatcher[] = [];
  #notice: NodeJS.Timeout | undefined;

  constructor(onChange: () => void) {
    this.#onChange = onChange;
  }

  /** In place of the one before. False when changes there can't be noticed. */
  watchRoot(root: string): boolean {
    if (root === this.#root) return this.#isWhole;
    this[Symbol.dispose]();
    this.#root = root;
    this.#isWhole = true;
    this.#watchers = [DOCS_DIR, ASSETS_DIR].flatMap((part) => this.#watch(join(root, part)));
    return this.#isWhole;
  }

  [Symbol.dispose](): void {
    clearTimeout(this.#notice);
    this.#notice = undefined;
    for (const watcher of this.#watchers) watcher.close();
    this.#watchers = [];
    this.#root = '';
  }

  #watch(folder: string): readonly FSWatcher[] {
    const fail = () => {
      this.#isWhole = false;
    };
    try {
      mkdirSync(folder, { recursive: true });
      const options = { recursive: canWatchTrees, persistent: false };
      return [watch(folder, options, () => this.#noteChange()).on('error', fail)];
    } catch {
      fail();
      return [];
    }
  }

  #noteChange(): void {
    this.#notice ??= setTimeout(() => {
      this.#notice = undefined;
      this.#onChange();
    }, SETTLE_MS).unref();
  }
}
