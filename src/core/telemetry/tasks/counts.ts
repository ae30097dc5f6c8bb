// Counts what goes wrong with the records of tasks, by code, over all runs of the application. Never fails.

import type { SQLTagStore } from 'node:sqlite';
import { BoundedMap } from '../../../base/boundedMap.ts';
import { number, text } from '../../../base/loose.ts';

const REMEMBERED = 5000;

export class DiagnosticCounts {
  readonly #sql: SQLTagStore;
  readonly #warn: (code: string) => unknown;
  /** In this run. */
  readonly #counts = new Map<string, number>();
  readonly #noted = new BoundedMap<string, true>(REMEMBERED);

  constructor(sql: SQLTagStore, warn: (code: string) => unknown = () => {}) {
    this.#sql = sql;
    this.#warn = warn;
  }

  note(code: string, count = 1): void {
    this.#counts.set(code, (this.#counts.get(code) ?? 0) + count);
    try {
      this.#sql.run`INSERT INTO diagnostics (code, count) VALUES (${code}, ${count})
        ON CONFLICT (code) DO UPDATE SET count = count + excluded.count`;
      this.#warn(code);
    } catch {
      // What is counted here must not do harm by itself.
    }
  }

  /** However often somebody comes upon the same thing. */
  noteOnce(code: string, thing: string): void {
    const key = `${code} ${thing}`;
    if (!this.#noted.has(key)) this.note(code);
    this.#noted.set(key, true);
  }

  all(): Readonly<Record<string, number>> {
    const counts = new Map(this.#counts);
    try {
      for (const { code, count } of this.#sql.all`SELECT code, count FROM diagnostics`) {
        counts.set(text(code), number(count));
      }
    } catch {
      // Then those of this run have to do.
    }
    return Object.fromEntries(counts);
  }
}
