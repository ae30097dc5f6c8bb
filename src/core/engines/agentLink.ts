// How a session reaches its agent, be that a process of its own or a worker of the runtime service. Frames go both ways and
// mean the same on either road, so that all else about turns stands once, in the session.

import type { Frame } from './protocol/frames.ts';

export interface AgentLink {
  readonly isAlive: boolean;
  /** A start that is bound to fail counts until it has failed. */
  readonly isStarting: boolean;
  /** What the agent declared; empty until it is ready. */
  readonly capabilities: ReadonlySet<string>;
  /** What the same program declared last, or is said to have. */
  readonly rememberedCapabilities: readonly string[];
  /** It gets instructions in sections with each turn; another one got them when it started. */
  readonly takesSections: boolean;
  /** Whether the user can add to a running turn; nothing when the agent doesn't let on. */
  readonly takesSteers: boolean | undefined;
  /** Resolves when the agent is ready for a turn. */
  start(): Promise<void>;
  /** False when the frame can't have gone out. */
  write(frame: Frame): boolean;
  /** From now on nothing is heard of the agent. Whoever takes it ends it. */
  release(): ReleasedAgent | undefined;
  close(limits: EndLimits): Promise<void>;
}

export interface ReleasedAgent {
  /** The end of what the agent wrote to its error output. */
  readonly errorOutput: string;
  kill(): void;
  terminate(graceMs: number): Promise<void>;
}

export interface AgentListener {
  readonly onFrame: (frame: Frame) => void;
  /** The agent ended by itself, with this at the end of its error output. */
  readonly onExit: (exit: AgentExit, errorOutput: string) => void;
  /** Of a turn that the agent began by itself nothing more will be heard. */
  readonly onStreamLost: (reason: string) => void;
}

export interface AgentExit {
  readonly code: number | null;
  readonly signal: NodeJS.Signals | null;
}

/** After how long an agent is asked to end, and after how long it is killed. */
export interface EndLimits {
  readonly termMs: number;
  readonly killMs: number;
}

/** Two agents would write the same history: the next one starts only when the last one of its session has ended. */
interface EndingAgent {
  readonly isAlive: boolean;
  outlast(limits: EndLimits): Promise<void>;
}

/** Somebody waits for the next one. */
const PREDECESSOR_LIMITS = { termMs: 1000, killMs: 3000 };

/** The latest agent of each session, by the session's id. */
const latest = new Map<string, EndingAgent>();

export const predecessorGone = async (sessionId: string): Promise<void> =>
  latest.get(sessionId)?.outlast(PREDECESSOR_LIMITS);

export function rememberAgent(sessionId: string, agent: EndingAgent): void {
  for (const [id, { isAlive }] of latest) if (!isAlive) latest.delete(id);
  latest.set(sessionId, agent);
}
