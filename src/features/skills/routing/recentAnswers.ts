// Answers that were found a moment ago: people repeat themselves, and turns are tried again. That nothing was found is an
// answer as well.

import { BoundedMap } from '../../../base/boundedMap.ts';

const MOST = 200;
const FRESH_MS = 10 * 60_000;

export class RecentAnswers<Answer> {
  readonly #kept = new BoundedMap<string, { readonly at: number; readonly answer: Answer }>(MOST);
  readonly #now: () => number;

  constructor(now: () => number = Date.now) {
    this.#now = now;
  }

  get(key: string): { readonly answer: Answer } | undefined {
    const kept = this.#kept.get(key);
    return kept && this.#now() - kept.at < FRESH_MS ? kept : undefined;
  }

  set(key: string, answer: Answer): Answer {
    this.#kept.set(key, { at: this.#now(), answer });
    return answer;
  }

  clear(): void {
    this.#kept.clear();
  }
}
