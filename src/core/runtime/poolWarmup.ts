// Watches the service's pool of agent workers come up after each start and tells how far it is. A pool that came up
// without workers, because no model was set yet, is filled by a restart once there is one.

import { setTimeout as wait } from 'node:timers/promises';
import { messageOf } from '../../base/errors/messageOf.ts';
import type { Log } from '../../base/log/log.ts';
import { number, record } from '../../base/loose.ts';
import { t } from '../../base/texts/translate.ts';
import type { PoolWarmupEvent } from '../../bridge/requests/app.ts';

export interface PoolStatus {
  readonly available: boolean;
  /** Workers that run a turn or could. */
  readonly ready: number;
  readonly total: number;
}

/** What is used of the service. */
export interface PooledService {
  readonly log: Log;
  readonly isReady: () => boolean;
  readonly isStopped: () => boolean;
  /** The content of its answer about the pool, nothing without one. */
  readonly ask: (timeoutMs: number) => Promise<unknown>;
  readonly restart: (reason: string) => Promise<void>;
  readonly tell: (event: PoolWarmupEvent) => void;
}

const FIRST_POLL_MS = 200;
const POLL_INTERVAL_MS = 1500;
const SLOW_POLL_INTERVAL_MS = 30_000;
const POOL_WARM_BUDGET_MS = 5 * 60_000;
const REQUEST_MS = 2500;

/** The signal only ends it early. */
const sleep = (milliseconds: number, signal: AbortSignal): Promise<void> =>
  wait(milliseconds, undefined, { signal, ref: false }).catch(() => {});

const nothingYet: PoolStatus = { available: false, ready: 0, total: 0 };

export class PoolWarmup {
  readonly #service: PooledService;
  readonly #sleep: typeof sleep;
  #isWarm = false;
  /** A model was set while nobody knew yet whether the pool has workers. */
  #isRefillPending = false;
  #poll = new AbortController();

  constructor(service: PooledService, pause = sleep) {
    this.#service = service;
    this.#sleep = pause;
  }

  isWarm = (): boolean => this.#isWarm;

  /** The service is gone, and its pool with it. */
  reset(): void {
    this.#poll.abort();
    this.#isWarm = false;
  }

  startPoll(): void {
    this.#poll.abort();
    if (this.#isWarm) return;
    this.#poll = new AbortController();
    void this.#watch(this.#poll.signal);
  }

  /** True when it restarted the service. The reason is for the log. */
  async refillIfEmpty(reason: string): Promise<boolean> {
    const { isStopped, isReady, log, restart } = this.#service;
    const needsNone = () => isStopped() || this.#isWarm;
    if (needsNone()) return false;
    const pool = isReady() ? await this.#fetchPoolStatus() : undefined;
    if (needsNone()) return false;
    if (!pool?.available) {
      this.#isRefillPending = true;
      return false;
    }
    if (pool.total > 0) return false;
    this.#isRefillPending = false;
    const message = 'model config changed and the worker pool is empty; restarting the service to refill it';
    log.info('yelvo-api', `[yelvo-api] ${message}`, { reason });
    await restart('config');
    return true;
  }

  async #watch(signal: AbortSignal): Promise<void> {
    const { log, isReady } = this.#service;
    const startedAt = Date.now();
    let isSlow = false;
    for (let delay = FIRST_POLL_MS; ; delay = isSlow ? SLOW_POLL_INTERVAL_MS : POLL_INTERVAL_MS) {
      await this.#sleep(delay, signal);
      if (signal.aborted || !isReady()) return;
      const answer = await this.#service.ask(REQUEST_MS);
      if (signal.aborted || isWithoutPool(answer)) return;
      const pool = readPoolStatus(answer) ?? nothingYet;
      if (this.#isSettled(pool)) return;

      const elapsedMs = Date.now() - startedAt;
      this.#tell(pool, phaseOf(pool, Math.round(elapsedMs / 1000)));
      if (isSlow || elapsedMs < POOL_WARM_BUDGET_MS) continue;
      isSlow = true;
      const message = '池预热超预算仍未 warm，降频到 30s 继续探（聊天暂走引擎回落保上下文）';
      log.warn('yelvo-api', `[yelvo-api] ${message}`, { budgetMs: POOL_WARM_BUDGET_MS });
    }
  }

  /** The pool has workers, or a restart brings them. */
  #isSettled(pool: PoolStatus): boolean {
    const { log, restart } = this.#service;
    if (pool.available && pool.ready > 0) {
      this.#isWarm = true;
      this.#isRefillPending = false;
      this.#tell(pool, t('AI 引擎已就绪'));
      const workers = { readyWorkers: pool.ready, totalWorkers: pool.total };
      log.info('yelvo-api', '[yelvo-api] worker 池已 warm，聊天切 worker 路径', workers);
      return true;
    }
    if (!pool.available || pool.total > 0 || !this.#isRefillPending) return false;
    this.#isRefillPending = false;
    const message = 'worker pool came up empty after a model config change; restarting the service to refill it';
    log.info('yelvo-api', `[yelvo-api] ${message}`);
    restart('config').catch((error) => {
      log.warn('yelvo-api', '[yelvo-api] worker pool refill restart failed', { error: messageOf(error) });
    });
    return true;
  }

  async #fetchPoolStatus(): Promise<PoolStatus | undefined> {
    return readPoolStatus(await this.#service.ask(REQUEST_MS));
  }

  #tell({ ready, total }: PoolStatus, phase: string): void {
    this.#service.tell({ warm: this.#isWarm, readyWorkers: ready, totalWorkers: total, phase });
  }
}

/** A runtime that runs every chat in a process of its own says so: there is nothing to wait for. */
const isWithoutPool = (answer: unknown) => record(answer).pool_supported === false;

function readPoolStatus(answer: unknown): PoolStatus | undefined {
  if (typeof answer !== 'object' || answer === null) return undefined;
  const body = record(answer);
  const count = (snakeCase: string, camelCase: string) => number(Number(body[snakeCase] ?? body[camelCase] ?? 0));
  return {
    available: Boolean(body.pool_available ?? body.poolAvailable),
    ready: count('idle_workers', 'idleWorkers') + count('busy_workers', 'busyWorkers'),
    total: count('total_workers', 'totalWorkers'),
  };
}

const phaseOf = ({ ready, total }: PoolStatus, elapsedS: number) =>
  total > 0
    ? t('AI 引擎首次启动·预热工作线程（{ready}/{total}，已 {elapsedS}s）', { ready, total, elapsedS })
    : t('AI 引擎首次启动·加载技能与模型中（已 {elapsedS}s）', { elapsedS });
