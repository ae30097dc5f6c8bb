// Restarts of the service, one at a time. Running turns may end first, new ones wait, and whatever asks for a restart
// during one gets a single further restart together with all others.

import { setTimeout as wait } from 'node:timers/promises';
import { messageOf } from '../../base/errors/messageOf.ts';
import type { Log } from '../../base/log/log.ts';
import { list, record } from '../../base/loose.ts';

export interface RestartGate {
  /** Waits for running turns and names the conversations whose turns it had to cut. */
  beforeRestart(reason: string): Promise<{ readonly interrupted: readonly string[] }>;
  /** Takes up the conversations that were cut, or tells that it can't. */
  afterRestart(result: RestartResult): unknown;
}

export interface RestartResult {
  readonly ok: boolean;
  readonly reason: string;
  readonly interrupted: readonly string[];
  readonly error?: string;
}

const MAX_ADMISSION_WAIT_MS = 300_000;

export class Restarts {
  gate: RestartGate | undefined;
  readonly #restartOnce: (reason: string) => Promise<boolean>;
  readonly #log: Log;
  #running: Promise<void> | undefined;
  #isWantedAgain = false;

  /** `restartOnce` tells whether the service is ready again. */
  constructor(restartOnce: (reason: string) => Promise<boolean>, log: Log) {
    this.#restartOnce = restartOnce;
    this.#log = log;
  }

  run(reason: string): Promise<void> {
    if (this.#running) {
      this.#isWantedAgain = true;
      this.#log.info('yelvo-api', '[yelvo-api] restart 进行中，合并本次请求', { reason });
      return this.#running;
    }
    this.#running = this.#runAll(reason);
    return this.#running;
  }

  /** Returns as soon as no restart is running, at the latest after this time. */
  async waitForAdmission(maxWaitMs = MAX_ADMISSION_WAIT_MS): Promise<void> {
    if (!this.#running) return;
    const waiting = new AbortController();
    const settled = () => waiting.abort();
    this.#running.then(settled, settled);
    // The wait ends early when the restart does.
    await wait(Math.max(0, maxWaitMs), undefined, waiting).catch(() => {});
  }

  async #runAll(reason: string): Promise<void> {
    try {
      do {
        this.#isWantedAgain = false;
        await this.#runGated(reason);
      } while (this.#isWantedAgain);
    } finally {
      this.#running = undefined;
    }
  }

  async #runGated(reason: string): Promise<void> {
    const interrupted = await this.#drain(reason);
    try {
      const ok = await this.#restartOnce(reason);
      await this.#tellGate({ ok, reason, interrupted });
    } catch (error) {
      await this.#tellGate({ ok: false, reason, interrupted, error: messageOf(error) });
      throw error;
    }
  }

  async #drain(reason: string): Promise<readonly string[]> {
    try {
      const drained = record(await this.gate?.beforeRestart(reason));
      return list(drained.interrupted).filter((id) => typeof id === 'string');
    } catch (error) {
      this.#log.warn('yelvo-api', '[yelvo-api] 重启前排空失败，直接重启', { reason, error: messageOf(error) });
      return [];
    }
  }

  async #tellGate(result: RestartResult): Promise<void> {
    try {
      await this.gate?.afterRestart(result);
    } catch {
      // The restart is over, whatever became of the conversations.
    }
  }
}
