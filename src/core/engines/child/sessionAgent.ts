// The process that works for one session: started when a turn needs it, started anew after it has gone, and known by what it
// declared.

import type { Log } from '../../../base/log/log.ts';
import { present } from '../../../base/loose.ts';
import type { Environment } from '../../../base/processes/environment.ts';
import { type AgentLink, type AgentListener, type EndLimits, predecessorGone, rememberAgent } from '../agentLink.ts';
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
import { AgentChild, StartError } from './agentChild.ts';
import { rememberCapabilities, rememberedCapabilities } from './capabilityMemory.ts';
import { orNothing, prepareStart } from './start.ts';
import { steerSupportFromReady } from './steering.ts';

/**
 * The capability that decides how the context reaches the agent: by sections, or by the prompt if
 * the agent doesn't declare it.
 */
const SECTIONS = 'context_sections';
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
  readonly channel: 'engine' | 'worker';
  readonly capabilities: readonly string[];
  readonly policyStatus?: AgentPolicyStatus;
  readonly sandbox?: SandboxCapability;
}

/**
 * Keeps at most one child and one start under way. What the agent declared stays readable after
 * the child has gone, until the next launch clears it. Exits and frames go straight to the
 * listener; starting again is left to the next call of start.
 */
export class SessionAgent implements AgentLink {
  readonly #sessionId: string;
  readonly #options: EngineProcessOptions;
  readonly #program: AgentProgram;
  readonly #listener: AgentListener;
  #child: AgentChild | undefined;
  #starting: Promise<void> | undefined;
  #isClosed = false;
  #capabilities: ReadonlySet<string> = new Set();
  #takesSections = false;
  /**
   * Undefined until a first agent has reported ready.
   */
  #takesSteers: boolean | undefined;

  constructor(sessionId: string, options: EngineProcessOptions, program: AgentProgram, listener: AgentListener) {
    this.#sessionId = sessionId;
    this.#options = options;
    this.#program = program;
    this.#listener = listener;
  }

  get isAlive(): boolean {
    return this.#child?.isAlive ?? false;
  }

  get isStarting(): boolean {
    return this.#starting !== undefined;
  }

  get capabilities(): ReadonlySet<string> {
    return this.#capabilities;
  }

  /**
   * Memory for this very launch comes first, then what the options know, then an empty list. A
   * launch that can't be determined counts as not remembered.
   */
  get rememberedCapabilities(): readonly string[] {
    const launch = orNothing(this.#program.launch);
    return (launch && rememberedCapabilities(launch)) ?? orNothing(this.#options.knownCapabilities) ?? [];
  }

  get takesSections(): boolean {
    return this.#takesSections;
  }

  get takesSteers(): boolean | undefined {
    return this.#takesSteers;
  }

  /**
   * Callers during a start share its promise. It is cleared on failure too, so a later call can
   * try again.
   */
  async start(): Promise<void> {
    // A child is alive before it is ready, so being alive is enough only when no start is under
    // way.
    if (!this.#starting && this.isAlive) return;
    this.#starting ??= this.#start().finally(() => {
      this.#starting = undefined;
    });
    await this.#starting;
  }

  readonly write = (frame: Frame): boolean => this.#child?.write(frame) ?? false;

  /**
   * Only lets go of the child and doesn't end it. Whoever calls must kill or close what is
   * returned, or the process goes on without an owner.
   */
  release(): AgentChild | undefined {
    const child = this.#child;
    this.#child = undefined;
    child?.release();
    return child;
  }

  async close(limits: EndLimits): Promise<void> {
    // Set before the release, so that a launch still waiting for its predecessor starts no process
    // afterwards.
    this.#isClosed = true;
    await this.release()?.close(limits);
  }

  /**
   * The sections must be chosen before the agent can say whether it takes them, so memory decides.
   * If it promised 'context_sections' and the new process doesn't declare it, a second launch
   * without them follows before any turn is sent. That happens once at most.
   */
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
    // Two processes must not work for the same session id at once, so the launch waits for the one
    // before.
    await predecessorGone(sessionId);
    // The wait may have been long enough for a close.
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
      // Set before ready is awaited, so that a release or a close during the start reaches this
      // child.
      this.#child = child;
      rememberAgent(sessionId, child);
      this.#learn(launch, await child.ready);
    } catch (error) {
      this.release()?.kill();
      // A start broken off by closing isn't a failure of the agent and is neither counted nor
      // reported. The error is thrown on in both cases, to end the waiting turn.
      if (error instanceof StartError && !this.#isClosed) {
        if (error.failure.stage === 'exit') health.recordFailure('spawn_exit');
        reportStartFailure(error.failure);
      }
      throw error;
    } finally {
      // Runs once the agent is ready or has failed; until then it may still need what prepareStart
      // laid out.
      start.cleanUp();
    }
  }

  #learn(launch: AgentLaunch, ready: Frame): void {
    this.#capabilities = declaredCapabilities(ready);
    this.#takesSteers = steerSupportFromReady(ready);
    // Remembered for the launch, so that the next start can choose its sections before the agent
    // speaks.
    rememberCapabilities(launch, [...this.#capabilities]);
    this.#program.onReady?.(readyReport('engine', ready));
  }
}

export function readyReport(channel: AgentReadyReport['channel'], ready: Frame): AgentReadyReport {
  const reported = { policyStatus: mapAgentPolicyStatus(ready), sandbox: mapSandboxCapability(ready) };
  return { channel, capabilities: [...declaredCapabilities(ready)], ...present(reported) };
}
