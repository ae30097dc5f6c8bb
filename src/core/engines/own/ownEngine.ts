// The application's own agent. Each session has a process for itself, which reads the settings when it starts: a change of
// the settings ends the processes that have nothing to do and those that run a turn right after it, so that every
// conversation goes on with the new settings and no reply is cut off. Of those that have nothing to do only some stay.

import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { ENVIRONMENT } from '../../../../agent/contract.ts';
import { CodedError } from '../../../base/codedError.ts';
import type { Log } from '../../../base/log/log.ts';
import { type Loose, text } from '../../../base/loose.ts';
import type { Environment } from '../../../base/processes/environment.ts';
import { t } from '../../../base/texts/translate.ts';
import type { RenewedKey } from '../../models/settings/keySync.ts';
import type { BrainConfigPatch } from '../../models/settings/patch.ts';
import { type AgentProgram, type AgentReadyReport, QuorvaneAgentSession, turnRunning } from '../child/childSession.ts';
import { prepareStart, type Start } from '../child/start.ts';
import { agentProcessEnv, readEnvRecord } from '../environment.ts';
import { devFault } from '../launch/faults.ts';
import { type AgentLaunch, resolveAgentLaunch } from '../launch/forms.ts';
import type { SessionState } from '../protocol/frames.ts';
import type { AgentEngine, EngineHealth } from '../registry.ts';
import type { EngineProcessOptions, EngineSession } from '../session.ts';
import type { WorkerService } from '../worker/serviceAgent.ts';
import { shouldUseWorkerSession, WorkerSession } from '../worker/workerSession.ts';
import { type ApiKeys, hasAnyKey, hasKeyFor, keysIn, keyVariables } from './apiKeys.ts';
import {
  type CollabCheck,
  type CollabRun,
  type Delegation,
  delegate,
  runCollab,
  validateCollab,
} from './collaboration.ts';
import { EngineHealthTracker } from './health.ts';
import type { OneShotProgram } from './oneShot.ts';

const SOURCE = 'quorvane-agent';
const COMMAND = 'quorvane';
const HEALTH_FILE = 'engine-health.json';
const SHUTDOWN_LIMITS = { termMs: 1000, killMs: 2000 };
/** Each holds some 75 MB, and a conversation without a process goes on with a new one. */
const MAX_RESTING = 10;

export interface OwnEngineOptions {
  /** This build comes without the agent. */
  readonly excludedByPackaging?: boolean;
  /** Variables that win over all others, in every process. */
  readonly childEnv?: () => unknown;
  /** Further variables for runs without a session. */
  readonly oneShotEnv?: () => unknown;
  readonly onReady?: (report: AgentReadyReport) => void;
  readonly log: Log;
}

interface LiveSession {
  readonly session: EngineSession;
  /** Somebody has it for a turn that isn't over; it may not even have begun. */
  isTaken: boolean;
  /** It started with settings that have changed since. */
  isOutdated: boolean;
}

export class QuorvaneAgentEngine implements AgentEngine {
  readonly engineId = 'quorvane-agent';
  readonly displayName = 'Quorvane Agent';
  readonly capabilities = { tools: true, subagents: true, collaboration: true };
  readonly #options: OwnEngineOptions;
  readonly #sessions = new Map<string, LiveSession>();
  #config: Loose = {};
  #keys: ApiKeys = new Map();
  #executable: string | undefined;
  #health = new EngineHealthTracker();
  #service: WorkerService | null = null;
  #welcome: (session: EngineSession) => void = () => {};

  constructor(options: OwnEngineOptions) {
    this.#options = options;
  }

  /** From now on its workers carry new sessions, whenever it has one ready: that saves them the start of a process. */
  useService(service: WorkerService | null): void {
    this.#service = service;
  }

  /** The listener gets each new session before its first turn. */
  onSession(listener: (session: EngineSession) => void): void {
    this.#welcome = listener;
  }

  /** Understands `executablePath`, `allowPathFallback`, `quorvaneHome` and `defaultProvider`; others stay as they are. */
  async initialize(config: Loose): Promise<void> {
    const { excludedByPackaging, log } = this.#options;
    this.#config = { ...this.#config, ...config };
    if (excludedByPackaging) return;
    const home = this.#home();
    this.#health = new EngineHealthTracker(home && join(home, HEALTH_FILE), log);
    this.#executable = this.#resolveExecutable();
    if (this.#executable) {
      log.info(SOURCE, 'quorvane-agent 可执行路径已就绪', { executable: this.#executable });
      return;
    }
    const { executablePath, allowPathFallback } = this.#config;
    log.warn(SOURCE, 'quorvane-agent 可执行路径未找到，engine 保持 unavailable（createSession 时会报错）', {
      executablePath,
      allowPathFallback,
    });
  }

  executablePath(): string | undefined {
    return this.#executable;
  }

  /** After its files came back. True when it can be used. */
  refreshExecutable(launcherPath: string): boolean {
    this.#config = { ...this.#config, executablePath: launcherPath };
    this.#executable = this.#options.excludedByPackaging ? undefined : this.#resolveExecutable();
    return this.#executable !== undefined;
  }

  /** Only looks at the settings: nothing is started. */
  async healthCheck(): Promise<EngineHealth> {
    const startedAt = performance.now();
    const problem = this.#problem();
    return {
      healthy: problem === undefined,
      message: problem ?? this.#readiness(),
      latencyMs: Math.round(performance.now() - startedAt),
      lastCheckedAt: Date.now(),
    };
  }

  async onConfigUpdate(settings: BrainConfigPatch): Promise<void> {
    this.#keys = keysIn(settings);
    for (const live of this.#sessions.values()) {
      live.isOutdated = true;
      if (!live.isTaken) closeUnlessBusy(live.session);
    }
    const left = this.#sessions.size;
    this.#options.log.info(SOURCE, '[quorvane-agent] 配置变更：已关闭空闲会话 / 标脏运行中会话，下条消息将用新配置', {
      left,
    });
  }

  renewModelKey(renewed: RenewedKey): void {
    for (const { session } of this.#sessions.values()) {
      if (session instanceof QuorvaneAgentSession) session.renewModelKey(renewed);
    }
  }

  /** Takes the place of an older session with the same id. Fails while that runs a turn, and while the agent isn't there. */
  createSession(options: EngineProcessOptions): EngineSession {
    const { log, onReady } = this.#options;
    if (options.sessionId && this.getSession(options.sessionId)?.hasPendingTurn()) throw turnRunning();
    this.#launch();
    const program: AgentProgram = {
      launch: this.#launch,
      home: this.#home(),
      environment: () => this.#environment(),
      health: this.#health,
      log,
      onReady,
    };
    const service = this.#service;
    const session =
      !devFault() && shouldUseWorkerSession(service)
        ? new WorkerSession(options, program, service)
        : new QuorvaneAgentSession(options, program);
    this.closeSession(session.sessionId);
    const live: LiveSession = { session, isTaken: true, isOutdated: false };
    this.#sessions.set(session.sessionId, live);
    session.on('stateChange', ({ state }) => this.#follow(live, state));
    this.#welcome(session);
    return session;
  }

  getSession(sessionId: string): EngineSession | undefined {
    return this.#sessions.get(sessionId)?.session;
  }

  closeSession(sessionId: string): void {
    this.getSession(sessionId)?.close();
  }

  keepSession(sessionId: string): boolean {
    const live = this.#sessions.get(sessionId);
    if (!live || live.isOutdated) return false;
    live.isTaken = true;
    return true;
  }

  runCollab(run: CollabRun): Promise<unknown> {
    return runCollab(this.#oneShot(), run);
  }

  validateCollab(yaml: string): Promise<CollabCheck> {
    return validateCollab(this.#oneShot(), yaml);
  }

  delegate(delegation: Delegation): Promise<unknown> {
    return delegate(this.#oneShot(), delegation);
  }

  /** Turns whose agents live in the runtime service. Those that wait for it to come back aren't among them. */
  countActiveWorkerTurns(): number {
    const sessions = [...this.#sessions.values()].map(({ session }) => session);
    return sessions.filter((one) => one.isWorkerSession && one.isProcessAlive() && one.hasActiveTurn()).length;
  }

  /** For agents that share work on the service: the model that they talk to, and their variables. */
  helperStart(brain: EngineProcessOptions['brain']): Pick<Start, 'args' | 'env'> {
    const { environment, home, log } = this.#oneShot();
    const about = { sessionId: crypto.randomUUID(), options: { brain }, agentHome: home, takesSections: true };
    return prepareStart({ ...about, environment: environment(), log });
  }

  /** Also when the user signs out: whoever comes next brings keys of their own. */
  async shutdown(): Promise<void> {
    this.#keys = new Map();
    const sessions = [...this.#sessions.values()];
    await Promise.allSettled(sessions.map(({ session }) => session.closeAndWait(SHUTDOWN_LIMITS)));
  }

  #follow(live: LiveSession, state: SessionState): void {
    const { session } = live;
    if (state === 'closed') {
      this.#sessions.delete(session.sessionId);
      return;
    }
    if (session.hasActiveTurn()) return;
    live.isTaken = false;
    this.#sessions.delete(session.sessionId);
    this.#sessions.set(session.sessionId, live);
    this.#endLongestResting();
    // The end of the turn is still being told, and may be answered with the next one.
    if (live.isOutdated) setImmediate(closeUnlessBusy, session);
  }

  #endLongestResting(): void {
    const resting = [...this.#sessions.values()].filter((live) => !live.isTaken && !live.session.hasActiveTurn());
    for (const { session } of resting.slice(0, -MAX_RESTING)) session.close();
  }

  readonly #launch = (): AgentLaunch => {
    if (this.#options.excludedByPackaging) throw new CodedError('ENGINE_UNAVAILABLE', excluded());
    if (this.#executable) return resolveAgentLaunch('cli', { launcher: this.#executable });
    throw new CodedError('ENGINE_UNAVAILABLE', t('Quorvane 运行时文件缺失或不可用，请重试或重启应用'));
  };

  #resolveExecutable(): string | undefined {
    const { executablePath, allowPathFallback } = this.#config;
    const path = text(executablePath);
    if (path && existsSync(path)) return path;
    if (path) this.#options.log.warn(SOURCE, 'quorvane-agent executablePath 指向的文件不存在', { executablePath });
    return allowPathFallback === true ? COMMAND : undefined;
  }

  #home(): string | undefined {
    return text(this.#config.quorvaneHome) || undefined;
  }

  #environment(more?: () => unknown): Environment {
    const keys = keyVariables(this.#keys);
    return {
      ...agentProcessEnv(this.#home()),
      ...readEnvRecord(more),
      ...keys,
      [ENVIRONMENT.keyVariables]: Object.keys(keys).join(','),
      ...readEnvRecord(this.#options.childEnv),
    };
  }

  #oneShot(): OneShotProgram {
    const { oneShotEnv, log } = this.#options;
    return { launch: this.#launch, home: this.#home(), environment: () => this.#environment(oneShotEnv), log };
  }

  #problem(): string | undefined {
    if (this.#options.excludedByPackaging) return excluded();
    if (!this.#executable) {
      return t('未找到 quorvane 可执行文件（请设置 executablePath 或打开 allowPathFallback）');
    }
    if (hasAnyKey(this.#keys, process.env)) return undefined;
    return t('未配置任何 LLM provider API Key（请在「设置 → AI 模型」选一个 provider 填 key，或切换到本地模型引擎）');
  }

  #readiness(): string {
    const provider = text(this.#config.defaultProvider).trim().toLowerCase();
    if (!provider) return t('可执行路径 {p0}', { p0: this.#executable });
    return hasKeyFor(provider, this.#keys, process.env)
      ? t('已就绪（provider={defaultProvider}）', { defaultProvider: provider })
      : t('已就绪（默认 provider "{p0}" 无专属 key，将回落到其它已配置 provider）', { p0: provider });
  }
}

const excluded = () => t('Quorvane Agent 引擎已被当前版本打包排除');

function closeUnlessBusy(session: EngineSession): void {
  if (!session.hasActiveTurn()) session.close();
}
