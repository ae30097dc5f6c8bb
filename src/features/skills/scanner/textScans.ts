// Has texts searched by a worker thread, one after the other. Whatever goes wrong there concerns one text only: that counts as
// timed out, and the others go on with a new thread.

import { Worker } from 'node:worker_threads';
import type { IgnoredRules, SkillScanHit } from './ruleScanner.ts';

export interface ScanRequest {
  readonly id: number;
  readonly text: string;
  readonly file: string;
  readonly ignored?: IgnoredRules | undefined;
}

export interface ScanReply {
  readonly id: number;
  readonly hits?: readonly SkillScanHit[];
  readonly error?: string;
}

interface Pending {
  readonly request: ScanRequest;
  readonly resolve: (hits: readonly SkillScanHit[]) => void;
  readonly reject: (error: Error) => void;
}

export const FILE_SCAN_TIMEOUT_MS = 30_000;
const WORKER_IDLE_MS = 30_000;

/** The text wasn't searched to its end. */
export class SkillScanTimeoutError extends Error {
  override readonly name = 'SkillScanTimeoutError';
}

export interface TextScansOptions {
  readonly startWorker?: () => Worker;
  readonly timeoutMs?: number;
  readonly idleMs?: number;
}

const startScanWorker = () => new Worker(new URL('./scanWorker.ts', import.meta.url));

export class TextScans {
  readonly #startWorker: () => Worker;
  readonly #timeoutMs: number;
  readonly #idleMs: number;
  /** The oldest first: the one that is being searched. */
  readonly #pending = new Map<number, Pending>();
  #worker: Worker | undefined;
  #lastId = 0;
  #timer: NodeJS.Timeout | undefined;

  constructor(options: TextScansOptions = {}) {
    const { startWorker = startScanWorker, timeoutMs = FILE_SCAN_TIMEOUT_MS, idleMs = WORKER_IDLE_MS } = options;
    this.#startWorker = startWorker;
    this.#timeoutMs = timeoutMs;
    this.#idleMs = idleMs;
  }

  /** Fails with a `SkillScanTimeoutError`. */
  scan(text: string, file: string, ignored?: IgnoredRules): Promise<readonly SkillScanHit[]> {
    const { promise, resolve, reject } = Promise.withResolvers<readonly SkillScanHit[]>();
    this.#lastId += 1;
    const pending = { request: { id: this.#lastId, text, file, ignored }, resolve, reject };
    this.#pending.set(pending.request.id, pending);
    if (this.#worker) this.#worker.postMessage(pending.request);
    else this.#start();
    if (this.#pending.size === 1) this.#watch();
    return promise;
  }

  #start(): void {
    const worker = this.#startWorker();
    this.#worker = worker;
    worker.on('message', (reply: ScanReply) => this.#settle(reply));
    worker.on('error', (error) => this.#giveUp(worker, error.message));
    worker.on('exit', () => this.#giveUp(worker, 'skill doctor worker exited'));
    for (const { request } of this.#pending.values()) worker.postMessage(request);
  }

  #settle({ id, hits = [], error }: ScanReply): void {
    const pending = this.#pending.get(id);
    if (!pending) return;
    this.#pending.delete(id);
    this.#watch();
    if (error === undefined) pending.resolve(hits);
    else pending.reject(new SkillScanTimeoutError(error));
  }

  /** The time of a text begins when it is the oldest. A worker without any ends after a while. */
  #watch(): void {
    clearTimeout(this.#timer);
    const worker = this.#worker;
    if (!worker) return;
    const isIdle = this.#pending.size === 0;
    // Nobody waits for an idle one when the application ends.
    if (isIdle) worker.unref();
    else worker.ref();
    const message = `skill doctor scan timed out after ${this.#timeoutMs}ms`;
    const end = () => this.#giveUp(worker, message);
    this.#timer = setTimeout(end, isIdle ? this.#idleMs : this.#timeoutMs).unref();
  }

  #giveUp(worker: Worker, reason: string): void {
    if (this.#worker !== worker) return;
    this.#worker = undefined;
    clearTimeout(this.#timer);
    void worker.terminate();
    const [oldest] = this.#pending.values();
    if (!oldest) return;
    this.#pending.delete(oldest.request.id);
    oldest.reject(new SkillScanTimeoutError(reason));
    if (this.#pending.size === 0) return;
    this.#start();
    this.#watch();
  }
}

const scans = new TextScans();

/** What the rules find in a text. */
export const scanTextOffThread = (
  text: string,
  file: string,
  ignored?: IgnoredRules,
): Promise<readonly SkillScanHit[]> => scans.scan(text, file, ignored);
