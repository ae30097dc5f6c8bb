// The workers of the service: one for each session, and one that waits for the next, so that nobody waits for the start of a
// process. No worker ever serves a second session: what one was told stays there.

import type { Loose } from '../../src/base/loose.ts';
import type { WorkerStart } from '../contract.ts';
import { Refusal } from './refusal.ts';
import { Worker } from './worker.ts';

/** The session that took the last one goes first. */
const NEXT_SPARE_MS = 2000;
/** Whoever ends the service waits little longer. */
const STOP_MS = 1000;

export class Workers {
  readonly #home: string;
  readonly #keepsSpare: boolean;
  readonly #sessions = new Map<string, Worker>();
  /** Of the latest worker of a session that was ended: its last words may still be on their way. */
  readonly #endings = new Map<string, Promise<void>>();
  #spare: Worker | undefined;

  constructor(home: string, keepsSpare: boolean) {
    this.#home = home;
    this.#keepsSpare = keepsSpare;
    if (keepsSpare) this.#spare = new Worker(home);
  }

  /** Without a spare one, a process of the desktop's own serves a session as well as a worker would. */
  status(): Loose {
    const workers = [...this.#sessions.values()].filter(({ isAlive }) => isAlive);
    const spare = this.#spare?.isAlive ? 1 : 0;
    return {
      pool_supported: this.#keepsSpare,
      pool_available: this.#keepsSpare,
      idle_workers: this.#spare?.isWarm ? 1 : 0,
      busy_workers: workers.length,
      total_workers: workers.length + spare,
    };
  }

  /** In the place of an earlier worker, whose last words are written by then. */
  async start(sessionId: string, start: WorkerStart): Promise<Loose> {
    // While it waited for the end of one, somebody else may have started the next.
    do await this.end(sessionId);
    while (this.#sessions.has(sessionId));
    const worker = this.#spare?.isAlive ? this.#spare : new Worker(this.#home);
    this.#spare = undefined;
    if (this.#keepsSpare) setTimeout(() => this.#renewSpare(), NEXT_SPARE_MS).unref();
    this.#sessions.set(sessionId, worker);
    return worker.start(start);
  }

  find(sessionId: string): Worker | undefined {
    const worker = this.#sessions.get(sessionId);
    return worker?.isAlive ? worker : undefined;
  }

  of(sessionId: string): Worker {
    const worker = this.find(sessionId);
    if (worker) return worker;
    throw new Refusal(404, 'no_worker', 'No agent works for this session');
  }

  async end(sessionId: string): Promise<void> {
    const worker = this.#sessions.get(sessionId);
    this.#sessions.delete(sessionId);
    if (worker) this.#endings.set(sessionId, worker.end());
    const ending = this.#endings.get(sessionId);
    await ending;
    if (this.#endings.get(sessionId) === ending) this.#endings.delete(sessionId);
  }

  /** Before the service ends. */
  async stop(): Promise<void> {
    await Promise.all([...this.#sessions.values()].map((worker) => worker.end(STOP_MS)));
  }

  #renewSpare(): void {
    if (!this.#spare?.isAlive) this.#spare = new Worker(this.#home);
  }
}
