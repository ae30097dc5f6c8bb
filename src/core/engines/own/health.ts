// Counts how often in a row the agent failed, across sessions and restarts. Only for diagnoses: nothing is switched off
// because of it, so a count that can't be stored is no failure.

import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { type Log, silentLog } from '../../../base/log/log.ts';
import { record, text } from '../../../base/loose.ts';

export type EngineFailureKind =
  /** The agent ended before it was ready or in the middle of a turn. */
  | 'spawn_exit'
  | 'turn_no_frames'
  /** Silent for too long, or a turn without end. */
  | 'turn_hard_cap';

const SOURCE = 'quorvane-agent';

export class EngineHealthTracker {
  readonly #file: string | undefined;
  readonly #log: Log;
  readonly #now: () => number;
  #failures = 0;
  #lastKind: string | undefined;

  /** Without a file it counts in memory only. */
  constructor(file?: string, log: Log = silentLog, now: () => number = Date.now) {
    this.#file = file;
    this.#log = log;
    this.#now = now;
    this.#read();
  }

  count(): number {
    return this.#failures;
  }

  recordFailure(kind: EngineFailureKind): void {
    this.#failures += 1;
    this.#lastKind = kind;
    this.#write();
    this.#log.warn(SOURCE, '[quorvane-agent] 引擎失败计数 +1（仅诊断，不降级）', { kind, count: this.#failures });
  }

  recordSuccess(): void {
    if (this.#failures === 0) return;
    const previous = this.#failures;
    this.#failures = 0;
    this.#lastKind = undefined;
    this.#write();
    this.#log.info(SOURCE, '[quorvane-agent] 回合成功，失败计数清零', { previous });
  }

  #read(): void {
    if (!this.#file) return;
    try {
      const { consecutiveFailures, lastFailureKind } = record(JSON.parse(readFileSync(this.#file, 'utf8')));
      if (typeof consecutiveFailures !== 'number' || !(consecutiveFailures >= 0)) return;
      this.#failures = Math.floor(consecutiveFailures);
      this.#lastKind = text(lastFailureKind) || undefined;
    } catch {
      // Missing or torn: it starts at 0.
    }
  }

  #write(): void {
    if (!this.#file) return;
    const stored = {
      consecutiveFailures: this.#failures,
      lastFailureKind: this.#lastKind ?? null,
      updatedAt: new Date(this.#now()).toISOString(),
    };
    try {
      mkdirSync(dirname(this.#file), { recursive: true });
      writeFileSync(this.#file, JSON.stringify(stored));
    } catch {
      // The count in memory stays right.
    }
  }
}
