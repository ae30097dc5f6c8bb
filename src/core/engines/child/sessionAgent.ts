// The agent that works for one session: started when a turn needs it, started anew after it has gone, and known by what it
// declared. Two processes would write the same history: the next one starts only when the last one has ended, also when
// that belonged to an earlier session with the same id.

import type { Log } from '../../../base/log/log.ts';
import { present } from '../../../base/loose.ts';
import type { Environment } from '../../../base/processes/environment.ts';
import type { AgentLaunch } from '../launch/forms.ts';
import { reportStartFailure } from '../launch/startHooks.ts';
import type { EngineHealthTracker } from '../own/health.ts';
import { declaredCapabilities, type Frame } from '../protocol/frames.ts';
import {
  type AgentPolicyStatus,
  mapAgentPolicyStatus,
  mapSandboxCapability,
  type SandboxCapability,
} from '../protocol/policyStatus.ts';
import type { EngineProcessOptions } from '../session.ts';
import { AgentChild, type AgentExit, type EndLimits, StartError } from './agentChild.ts';
import { rememberCapabilities, rememberedCapabilities } from './capabilityMemory.ts';
import { orNothing, prepareStart } from './start.ts';
import { steerSupportFromReady } from './steering.ts';

const SECTIONS = 'context_sections';
/** Somebody waits for the next process. */
const PREDECESSOR_LIMITS = { termMs: 1000, killMs: 3000 };

/** The latest process of each session, by the session's id. */
const latest = new Map<string, AgentChild>();

/** The agent as its engine knows it, the same for all sessions. */
export interface AgentProgram {
  /** Asked at each start: a repair may have changed it. */
  readonly launch: () => AgentLaunch;
  readonly home?: string | undefined;
  /** For every process of the agent; a session adds its own variables. */
  readonly environment: () => Readonly<Environment>;
  readonly health: EngineHealthTracker;
  readonly log: Log;
  readonly onReady?: (report: AgentReadyReport) => void;
}

export interface AgentReadyReport {
  readonly channel: 'engine';
  readonly capabilities: readonly string[];
  readonly policyStatus?: AgentPolicyStatus;
  readonly sandbox?: SandboxCapability;
}

interface Listener {
  readonly onFrame: (frame: Frame) => void;
  /** The process ended by itself, with this at the end of its error output. */
  readonly onExit: (exit: AgentExit, errorOutput: string) => void;
}

export class SessionAgent {
  readonly #sessionId: string;
  readonly #options: EngineProcessOptions;
  readonly #program: AgentProgram;
  readonly #listener: Listener;
  #child: AgentChild | undefined;
  #starting: Promise<void> | undefined;
  #isClosed = false;
  #capabilities: ReadonlySet<string> = new Set();
  #takesSections = false;
  #takesSteers: boolean | undefined;

  constructor(sessionId: string, options: EngineProcessOptions, program: AgentProgram, listener: Listener) {
    this.#sessionId = sessionId;
    this.#options = options;
    this.#program = program;
    this.#listener = listener;
  }

  get isAlive(): boolean {
    return this.#child?.isAlive ?? false;
  }

  /** A start that is bound to fail counts until it has failed. */
  get isStarting(): boolean {
    return this.#starting !== undefined;
  }

  /** Empty until it is ready. */
  get capabilities(): ReadonlySet<string> {
    return this.#capabilities;
  }

  /** What the same program declared last, or is said to have. */
  get rememberedCapabilities(): readonly string[] {
    const launch = orNothing(this.#program.launch);
    return (launch && rememberedCapabilities(launch)) ?? orNothing(this.#options.knownCapabilities) ?? [];
  }

  /** It gets instructions in sections with each turn; another one got them when it started. */
  get takesSections(): boolean {
    return this.#takesSections;
  }

  /** Whether the user can add to a running turn; nothing when the agent doesn't let on. */
  get takesSteers(): boolean | undefined {
    return this.#takesSteers;
  }

  /** Resolves when it is ready for a turn. */
  async start(): Promise<void> {
    if (!this.#starting && this.isAlive) return;
    this.#starting ??= this.#start().finally(() => {
      this.#starting = undefined;
    });
    await this.#starting;
  }

  readonly write = (frame: Frame): boolean => this.#child?.write(frame) ?? false;

  /** From now on nothing is heard of the process. Whoever takes it ends it. */
  release(): AgentChild | undefined {
    const child = this.#child;
    this.#child = undefined;
    child?.release();
    return child;
  }

  async close(limits: EndLimits): Promise<void> {
    this.#isClosed = true;
    await this.release()?.close(limits);
  }

  async #start(): Promise<void> {
    const launch = this.#program.launch();
    const expectsSections = this.rememberedCapabilities.includes(SECTIONS);
    await this.#launch(launch, expectsSections);
    if (!expectsSections || this.#capabilities.has(SECTIONS) || this.#isClosed) return;
    this.#program.log.info('quorvane-agent', '[quorvane-agent] 运行时没声明上下文分区，第一轮之前改用提示词注入重启');
    await this.#launch(launch, false);
  }

  async #launch(launch: AgentLaunch, takesSections: boolean): Promise<void> {
    const sessionId = this.#sessionId;
    const options = this.#options;
    const { home: agentHome, environment, health, log } = this.#program;
    this.release()?.kill();
    await latest.get(sessionId)?.outlast(PREDECESSOR_LIMITS);
    if (this.#isClosed) throw new Error('The session was closed');
    this.#capabilities = new Set();
    this.#takesSections = takesSections;
    const start = prepareStart({ sessionId, options, environment: environment(), agentHome, takesSections, log });
    try {
      const child = new AgentChild({
        ...start,
        launch,
        agentHome,
        log,
        workingDirectory: options.workingDirectory?.trim() ? options.workingDirectory : undefined,
        onFrame: this.#listener.onFrame,
        onExit: (exit) => this.#listener.onExit(exit, child.errorOutput),
      });
      this.#child = child;
      remember(sessionId, child);
      this.#learn(launch, await child.ready);
    } catch (error) {
      this.release()?.kill();
      if (error instanceof StartError && !this.#isClosed) {
        if (error.failure.stage === 'exit') health.recordFailure('spawn_exit');
        reportStartFailure(error.failure);
      }
      throw error;
    } finally {
      start.cleanUp();
    }
  }

  #learn(launch: AgentLaunch, ready: Frame): void {
    this.#capabilities = declaredCapabilities(ready);
    this.#takesSteers = steerSupportFromReady(ready);
    const capabilities = [...this.#capabilities];
    rememberCapabilities(launch, capabilities);
    const reported = { policyStatus: mapAgentPolicyStatus(ready), sandbox: mapSandboxCapability(ready) };
    this.#program.onReady?.({ channel: 'engine', capabilities, ...present(reported) });
  }
}

function remember(sessionId: string, child: AgentChild): void {
  for (const [id, { isAlive }] of latest) if (!isAlive) latest.delete(id);
  latest.set(sessionId, child);
}
