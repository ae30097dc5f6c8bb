// One conversation with an agent, whatever carries it: a user's turns go in, events come out, and what the agent asks in
// between is answered under the request's id. One turn at a time; the next may start in any state but "closed".
//
// A turn ends with its "complete" or "error" event, then `sendMessage` settles. It resolves after "complete" only, also
// when the outcome tells of a failure; a turn that was stopped or closed rejects without an event.

import type { Log } from '../../base/log/log.ts';
import type { Loose } from '../../base/loose.ts';
import type { ApprovalDecision } from '../approvals/decisions.ts';
import type { ResolvedBrain } from '../models/settings/brain.ts';
import type { SessionState } from './protocol/frames.ts';
import type { CompletionStats } from './protocol/turnEnd.ts';
import type { TurnOptions } from './protocol/turnFields.ts';
import { SessionEmitter, type StateChange } from './sessionEvents.ts';

export type SteerOutcome =
  /** It reached the agent; whether it joined the turn shows in a later event. */
  | 'delivered'
  /** The agent said that it joined the turn. */
  | 'merged'
  | 'unsupported'
  | 'no-active-turn'
  | 'failed';

/** How a permission request was decided, beyond yes or no. */
export interface DecisionDetail {
  readonly decision?: ApprovalDecision;
  /** The command words that "allow_prefix" allows. */
  readonly prefix?: readonly string[];
  /** Why it was denied. */
  readonly reason?: string;
}

export type ElicitationAction = 'accept' | 'decline' | 'cancel';
export type SubagentAction = 'stop' | 'steer' | 'wait' | 'list';

export interface SubagentReply {
  readonly ok: boolean;
  readonly subagents?: readonly Loose[];
  readonly message?: string;
}

export interface ContextInfo {
  /** User turns sent on this session. */
  readonly messageCount: number;
  /** Input tokens of the last turn. */
  readonly usedTokens: number;
  /** Whether the engine keeps the conversation between turns. */
  readonly persistentContext: boolean;
}

/** A turn outside of chats: its session tells what it took. */
export interface EndedTurn {
  readonly session: EngineSession;
  readonly roleId: string;
  readonly model: string;
}

export abstract class EngineSession extends SessionEmitter {
  readonly sessionId: string;
  /** True when a worker of the runtime service is the session's agent. */
  readonly isWorkerSession: boolean = false;
  /** True when the agent restores the conversation's earlier turns by itself. */
  readonly historyManagedNatively: boolean = false;
  #state: SessionState = 'idle';

  constructor(sessionId: string, log: Log) {
    super(log);
    this.sessionId = sessionId;
  }

  /** Runs one user's turn. An error with the code "history_restore_required" asks for the turn again, with history. */
  abstract sendMessage(content: string): Promise<void>;
  /** Stops the running turn, the user's or the agent's own. */
  abstract cancel(): void;
  /** Ends the session for good. */
  abstract close(): void;

  /** Resolves when nothing of the session runs any more. */
  async closeAndWait(_limits?: { readonly termMs?: number; readonly killMs?: number }): Promise<void> {
    this.close();
  }

  getState(): SessionState {
    return this.#state;
  }

  /** "closed" is final. */
  protected setState(state: SessionState, more: Omit<StateChange, 'state'> = {}): void {
    if (this.#state === 'closed') return;
    this.#state = state;
    this.emit('stateChange', { state, ...more });
  }

  // What follows is support that not every engine has; these are the answers of one that lacks it.

  async steer(_text: string): Promise<SteerOutcome> {
    return 'unsupported';
  }

  /** Takes a text back that the running turn was given. False when the agent has read it, or may have. */
  async unsteer(_text: string): Promise<boolean> {
    return false;
  }

  /** False when no request with this id is pending. */
  respondToPermission(_requestId: string, _approved: boolean, _detail?: DecisionDetail): boolean {
    return false;
  }

  /** Whether the filled-in form reached the agent. */
  async respondElicitation(_requestId: string, _action: ElicitationAction, _content?: Loose): Promise<boolean> {
    return false;
  }

  /** Whether the answer reached the agent; without one the person declined. */
  async respondClarify(_requestId: string, _answer?: string): Promise<boolean> {
    return false;
  }

  /** "list" needs no subagent id; "steer" needs a text. */
  async controlSubagent(_subagentId: string, _action: SubagentAction, _text?: string): Promise<SubagentReply> {
    return { ok: false };
  }

  /** Figures of the last finished turn. */
  getCompletionStats(): CompletionStats | undefined {
    return undefined;
  }

  getContextInfo(): ContextInfo | undefined {
    return undefined;
  }

  /** By which the agent knows the user's last turn, once it has begun. */
  getTurnId(): string | undefined {
    return undefined;
  }

  /** The reply so far. */
  getMessageBuffer(): string | undefined {
    return undefined;
  }

  /** A user's turn is under way. */
  hasPendingTurn(): boolean {
    return false;
  }

  /** Any turn is under way, the agent's own included. */
  hasActiveTurn(): boolean {
    return false;
  }

  isProcessAlive(): boolean {
    return false;
  }

  /** What the running agent declared. */
  getAgentCapabilities(): readonly string[] {
    return [];
  }

  /** What the running agent declared, else what the same program declared last. */
  getKnownAgentCapabilities(): readonly string[] {
    return [];
  }

  /** Before a turn is sent again with the history that the desktop holds. */
  prepareForHistoryReplay(): void {}
}

/** What callers ask of a new session. */
export interface EngineSessionOptions {
  readonly sessionId?: string;
  readonly conversationId?: string;
  readonly role?: { readonly id: string; readonly systemPrompt?: string };
  /** The model that answers. */
  readonly brain?: Partial<ResolvedBrain>;
  readonly workingDirectory?: string;
  /** The interface language in which replies are written. */
  readonly responseLocale?: string;
  /** Several models answer together. */
  readonly moa?: { readonly enabled: boolean; readonly preset?: string };
  /** Fixed for the session's life; an empty list means no tools. */
  readonly toolsets?: readonly string[];
  /** A bare completion: no tools and nothing of ours around the message. */
  readonly plainCompletion?: boolean;
  /** Tools that the application itself carries out during a turn. */
  readonly hostTools?: readonly Loose[];
  /** What the turns are for, such as "single_chat": sets the usual thinking level. */
  readonly thinkingTask?: string;
  readonly temperature?: number;
  /** Somebody is there to answer the agent's questions. */
  readonly interactive?: boolean;
  readonly memoryScope?: string;
  /** The mode when the conversation has none of its own. */
  readonly permissionMode?: string;
  /** Read at every turn. */
  readonly governanceFields?: () => Loose | undefined;
  /** Folders that the agent may write beside its working directory. */
  readonly extraWritableRoots?: readonly string[];
}

/** What the session provider adds for an engine that starts a process of its own. */
export interface EngineProcessOptions extends EngineSessionOptions {
  /** Keeps the computer awake until the returned function is called. */
  readonly powerGuard?: (label: string) => () => void;
  /** Variables for the process; those that the system sets itself win over them. */
  readonly envDefaults?: () => Readonly<Record<string, string>>;
  /** Variables read anew at every start of the process. */
  readonly dynamicEnv?: () => Readonly<Record<string, string>>;
  /** The agent works in a copy of the folder's repository. */
  readonly worktree?: boolean;
  /** Read at the start of every turn; only what the agent declared is sent. */
  readonly turnOptions?: () => TurnOptions;
  /** The end of the system prompt, for an agent that takes no context sections. */
  readonly systemPromptSuffix?: () => string;
  /** What the same agent declared elsewhere, before this process has said anything. */
  readonly knownCapabilities?: () => readonly string[];
}
