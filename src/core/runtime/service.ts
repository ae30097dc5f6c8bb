// Supervises the agent runtime's local service. At most one runs; it comes back after a crash, and nothing of it outlives
// the application. Callers ask for address and token at each request, since a restart changes both.

import { randomBytes } from 'node:crypto';
import { EventEmitter } from 'node:events';
import { SERVICE_PATHS } from '../../../agent/contract.ts';
import { blockedStartGuidance, classifyEngineStartFailure } from '../../base/errors/engineStart.ts';
import { messageOf } from '../../base/errors/messageOf.ts';
import type { Log } from '../../base/log/log.ts';
import { readRegisteredBackgroundPids } from '../../base/processes/backgroundPids.ts';
import { endTree } from '../../base/processes/tree.ts';
import { t } from '../../base/texts/translate.ts';
import type { PoolWarmupEvent } from '../../bridge/requests/app.ts';
import { askService, type ServiceAddress, waitForHealth } from './askService.ts';
import type { AutomationChoices } from './automationChoice.ts';
import { findFreePort } from './freePort.ts';
import { type FindServiceLaunch, resolveSpawnTarget, type SpawnTarget } from './launchTarget.ts';
import { clearPidLock } from './pidLock.ts';
import { PoolWarmup } from './poolWarmup.ts';
import { type RestartGate, Restarts } from './restarts.ts';
import { endService, launchService, type ServiceProcess } from './serviceProcess.ts';
import { reapStaleServices } from './staleServices.ts';

export type YelvoApiStatus = 'starting' | 'ready' | 'crashed' | 'unavailable';

export interface YelvoApiStatusEvent {
  readonly status: YelvoApiStatus;
  readonly port: number;
  readonly reason?: string;
  /** Only with "crashed". */
  readonly nextRetryAt?: number;
}

export interface YelvoApiOptions {
  /** The agent runtime's files. */
  readonly vendorDir: string;
  /** "yelvo-api" in the account's home. */
  readonly stateDir: string;
  /** A service that an earlier run left behind is known by its place below this folder. */
  readonly deviceRoot: string;
  readonly packaged: boolean;
  readonly log: Log;
  readonly findLaunch: FindServiceLaunch;
  /** Asked at each start, like the next two. */
  readonly agentHome: () => string;
  readonly readAutomationChoices: () => AutomationChoices;
  /** Further variables of the service. */
  readonly environment?: () => unknown;
  /** Gets what each service says of itself once it is ready: its features and the state of its sandbox. */
  readonly onHealth?: (answer: unknown) => void;
  /** What people should do when the system refused to start this program; nothing for other failures. */
  readonly explainBlockedStart?: (failure: unknown, program: string) => Promise<string | undefined>;
  readonly timing?: Partial<ServiceTiming>;
}

export interface ServiceTiming {
  /** The waits before the restarts that follow crashes. Then a person has to ask for the next one. */
  readonly retryDelaysMs: readonly number[];
  readonly readyTimeoutMs: number;
  /** A service that ran this long starts with all its restarts again. */
  readonly stableUptimeMs: number;
}

const defaultTiming: ServiceTiming = {
  retryDelaysMs: [1000, 3000, 10_000, 30_000, 60_000],
  readyTimeoutMs: 60_000,
  stableUptimeMs: 30_000,
};

interface Instance extends ServiceProcess {
  readyAt?: number;
  /** Pending until the instance has run long enough to count as stable. */
  stableTimer?: NodeJS.Timeout | undefined;
  /** Why we end it ourselves. */
  fault?: string;
}

const newToken = () => randomBytes(32).toString('hex');

export class YelvoApiProc extends EventEmitter<{ status: [YelvoApiStatusEvent]; warmup: [PoolWarmupEvent] }> {
  readonly #options: YelvoApiOptions;
  readonly #timing: ServiceTiming;
  readonly #restarts: Restarts;
  readonly #pool: PoolWarmup;
  readonly #ending: { readonly log: Log; readonly protect: () => readonly number[] };
  #status: YelvoApiStatus = 'starting';
  #port = 0;
  #bearerToken = newToken();
  #spawnBlocked: string | undefined;
  /** What was started since ends when this fires. */
  #life = new AbortController();
  /** The latest start; nothing when it has come to nothing. */
  #started: Promise<void> | undefined;
  #instance: Instance | undefined;
  /** Until then the last instance may still run. */
  #ended = Promise.resolve();
  /** False from a stop until somebody wants the service again. */
  #wanted = true;
  #crashes = 0;
  #retryTimer: NodeJS.Timeout | undefined;

  constructor(options: YelvoApiOptions) {
    super();
    this.#options = options;
    this.#timing = { ...defaultTiming, ...options.timing };
    this.#ending = { log: options.log, protect: () => readRegisteredBackgroundPids(options.agentHome()) };
    this.#restarts = new Restarts((reason) => this.#restartOnce(reason), options.log);
    this.#pool = new PoolWarmup({
      log: options.log,
      isReady: () => this.#instance !== undefined && this.isReady(),
      isStopped: () => this.#life.signal.aborted,
      ask: (timeoutMs) => askService(this.#address(), SERVICE_PATHS.pool, timeoutMs),
      restart: (reason) => this.restart(reason),
      tell: (event) => this.emit('warmup', event),
    });
  }

  getStatus = (): YelvoApiStatus => this.#status;
  isReady = (): boolean => this.#status === 'ready';
  getPort = (): number => this.#port;
  getBaseUrl = (): string => `http://127.0.0.1:${this.#port}`;
  getBearerToken = (): string => this.#bearerToken;
  /** What people should do when the system refuses to start the service's program. */
  getSpawnBlockedMessage = (): string | undefined => this.#spawnBlocked;
  isPoolWarm = (): boolean => this.#pool.isWarm();

  /** After a change of the models: restarts a service whose pool came up without workers. True when it did. */
  refillPoolIfEmpty = (reason = 'config'): Promise<boolean> => this.#pool.refillIfEmpty(reason);

  /** Lets running turns end before each restart, and takes up those that were cut. */
  setRestartGate(gate: RestartGate): void {
    this.#restarts.gate = gate;
  }

  /** New turns wait here while the service restarts. */
  waitForAdmission = (maxWaitMs?: number): Promise<void> => this.#restarts.waitForAdmission(maxWaitMs);

  /** Ends when the service is ready or has failed to start. While one starts or runs, no second one is started. */
  start(): Promise<void> {
    this.#wanted = true;
    clearTimeout(this.#retryTimer);
    if (this.#life.signal.aborted) this.#life = new AbortController();
    const { signal } = this.#life;
    this.#started ??= this.#launch(signal).catch((error) => {
      if (!signal.aborted && !this.#instance) this.#fail(messageOf(error));
      throw error;
    });
    return this.#started;
  }

  /** Ends the service with all that it started. The status stays as it was. */
  stop(): Promise<void> {
    this.#wanted = false;
    return this.#end();
  }

  /** Requests during a restart cause one more, together. */
  restart(reason = 'manual'): Promise<void> {
    this.#wanted = true;
    return this.#restarts.run(reason);
  }

  /** Whether the service answers within this time. */
  async ping(timeoutMs = 3000): Promise<boolean> {
    return this.isReady() && (await askService(this.#address(), SERVICE_PATHS.health, timeoutMs)) !== undefined;
  }

  /** True when the service is ready afterwards. */
  async #restartOnce(reason: string): Promise<boolean> {
    this.#transition('starting', { reason: `restart:${reason}` });
    await this.#end();
    // Somebody stopped the service meanwhile, for example by signing out.
    if (!this.#wanted) return false;
    this.#crashes = 0;
    await this.start();
    this.#options.log.info('yelvo-api', '[yelvo-api] restart 已轮换 bearer token');
    return this.isReady();
  }

  async #launch(signal: AbortSignal): Promise<void> {
    const { stateDir, deviceRoot, log } = this.#options;
    await this.#ended;
    await reapStaleServices({ stateDir, deviceRoot, ...this.#ending });
    const port = await findFreePort();
    if (signal.aborted) return;

    this.#port = port;
    // Somebody else may have taken the last instance's port and heard its token.
    this.#bearerToken = newToken();
    if (this.#status !== 'starting') this.#transition('starting');
    const target = resolveSpawnTarget({ ...this.#options, port });
    if (!target) {
      log.warn('yelvo-api', '[yelvo-api] 找不到可启动的智能引擎服务', { vendorDir: this.#options.vendorDir });
      this.#transition('unavailable');
      return;
    }
    const instance = this.#spawn(target);
    const health = await waitForHealth(this.#address(), instance.child, this.#timing.readyTimeoutMs);
    if (this.#instance !== instance) return;
    if (health === undefined) {
      instance.fault = `not ready within ${this.#timing.readyTimeoutMs} ms`;
      await endService(instance, this.#ending);
      return;
    }
    this.#tellHealth(health);
    instance.readyAt = Date.now();
    instance.stableTimer = setTimeout(() => {
      instance.stableTimer = undefined;
      this.#crashes = 0;
    }, this.#timing.stableUptimeMs).unref();
    this.#spawnBlocked = undefined;
    this.#transition('ready');
    this.#pool.startPoll();
  }

  #spawn(target: SpawnTarget): Instance {
    const agentHome = this.#options.agentHome();
    const options = { ...this.#options, ...this.#ending, agentHome, token: this.#bearerToken };
    const instance: Instance = launchService(target, options);
    const { child } = instance;
    this.#instance = instance;
    child.once('exit', (code, by) => this.#handleExit(instance, code, by));
    child.on('error', (error) => {
      // Without a pid no exit follows.
      if (child.pid !== undefined) return;
      this.#lose(instance, error.message);
      void this.#options.explainBlockedStart?.(error, target.exe).then((guidance) => {
        this.#spawnBlocked = guidance ?? this.#spawnBlocked;
      });
    });
    return instance;
  }

  #tellHealth(answer: unknown): void {
    const { onHealth, log } = this.#options;
    try {
      onHealth?.(answer);
    } catch (error) {
      log.warn('yelvo-api', '[yelvo-api] health 记录失败', { message: messageOf(error) });
    }
  }

  #handleExit(instance: Instance, code: number | null, by: NodeJS.Signals | null): void {
    if (this.#instance !== instance) {
      const exit = { pid: instance.child.pid, code, signal: by };
      this.#options.log.info('yelvo-api', '[yelvo-api] 老代次进程迟到 exit，忽略（不计入崩溃重启上限）', exit);
      return;
    }
    this.#lose(instance, instance.fault ?? (by ? `killed by ${by}` : `exit code ${code}`));
  }

  #lose(instance: Instance, reason: string): void {
    const { log } = this.#options;
    this.#instance = undefined;
    // Its workers would go on without it.
    void endTree(instance.child, this.#ending);
    this.#pool.reset();
    clearTimeout(instance.stableTimer);
    if (instance.stableTimer) {
      const uptimeMs = instance.readyAt && Date.now() - instance.readyAt;
      log.info('yelvo-api', '[yelvo-api] 未达稳定运行 30s 即崩，本次不重置 retryCount', { uptimeMs });
    }
    // Its last words may still be on their way.
    void instance.output.lastErrors().then((stderrTail) => {
      log.warn('yelvo-api', '[yelvo-api] 子进程退出', { reason, stderrTail });
    });
    this.#fail(reason);
  }

  /** Tries again after a while, as long as there are tries left. */
  #fail(reason: string): void {
    const { vendorDir, log } = this.#options;
    const { retryDelaysMs } = this.#timing;
    const failure = classifyEngineStartFailure(reason);
    this.#spawnBlocked =
      failure?.cause === 'blocked' ? blockedStartGuidance(failure.blockKind ?? 'unknown', vendorDir) : undefined;

    const delay = retryDelaysMs[this.#crashes];
    if (delay === undefined) {
      this.#transition('unavailable', { reason: t('超过重启次数上限（{p0}）', { p0: retryDelaysMs.length }) });
      return;
    }
    this.#crashes += 1;
    this.#retryTimer = setTimeout(() => {
      this.start().catch((error) => log.error('yelvo-api', '[yelvo-api] 重启失败', { message: messageOf(error) }));
    }, delay);
    this.#transition('crashed', { reason, nextRetryAt: Date.now() + delay });
  }

  #end(): Promise<void> {
    const instance = this.#instance;
    // From here on its exit is no crash.
    this.#instance = undefined;
    this.#started = undefined;
    this.#life.abort();
    clearTimeout(this.#retryTimer);
    clearTimeout(instance?.stableTimer);
    this.#pool.reset();
    this.#ended = this.#ended.then(async () => {
      if (instance) await endService(instance, this.#ending);
      clearPidLock(this.#options.stateDir);
    });
    return this.#ended;
  }

  #transition(status: YelvoApiStatus, more: Pick<YelvoApiStatusEvent, 'reason' | 'nextRetryAt'> = {}): void {
    this.#status = status;
    if (status === 'crashed' || status === 'unavailable') this.#started = undefined;
    this.emit('status', { status, port: this.#port, ...more });
  }

  #address = (): ServiceAddress => ({ baseUrl: this.getBaseUrl(), token: this.#bearerToken });
}
