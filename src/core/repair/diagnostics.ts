// What a repair did, line by line, for whoever has to find out why it didn't help: the failure first, then the newest notes.

import type { EngineStartFailure } from '../../base/errors/engineStart.ts';

const MAX_DIAGNOSTIC_LINES = 60;
const MAX_ERROR = 2000;
const MAX_LINE = 500;

/** Damaged files put control characters into errors. */
export const oneLine = (text: string): string =>
  text
    .replace(/[\s\p{Cc}]+/gu, ' ')
    .trim()
    .slice(0, MAX_LINE);

export interface Reported {
  readonly source: string;
  readonly failure: Pick<EngineStartFailure, 'cause' | 'sysCode'>;
  /** As it was reported. */
  readonly raw: string;
}

export class Diagnostics {
  readonly #header: readonly string[];
  readonly #notes: string[] = [];
  #dropped = 0;

  constructor(environment: string, { source, failure: { cause, sysCode }, raw }: Reported) {
    const code = sysCode ? ` (${sysCode})` : '';
    this.#header = [
      environment,
      `source: ${source}`,
      `cause: ${cause}${code}`,
      `error: ${raw.trim().slice(0, MAX_ERROR)}`,
    ];
  }

  note(text: string, now: number): void {
    this.#notes.push(`[${new Date(now).toISOString()}] ${text}`);
    if (this.#notes.length <= MAX_DIAGNOSTIC_LINES) return;
    this.#notes.shift();
    this.#dropped += 1;
  }

  toString(): string {
    const omitted = this.#dropped > 0 ? [`… ${this.#dropped} earlier lines omitted`] : [];
    return [...this.#header, ...omitted, ...this.#notes].join('\n');
  }
}
