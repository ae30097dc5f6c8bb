// The one register of what runs now: at most one turn of the user and one of the engine's own for each conversation, and
// which conversation an engine session belongs to. In memory only.

import { BoundedMap } from '../../../base/boundedMap.ts';
import { present } from '../../../base/loose.ts';
import type { ReviewResult } from '../../../core/engines/protocol/review.ts';
import type { EngineSession } from '../../../core/engines/session.ts';
import { makeUtteranceId, type ToolCallRecord, type UtteranceMeta } from '../transcripts/utterance.ts';
import { TurnRecorder } from './reply/recorder.ts';

const MAX_SESSION_INDEX = 2000;

export interface PendingQuestion {
  readonly question: string;
  readonly choices?: readonly string[];
  readonly items?: readonly { readonly question: string; readonly choices?: readonly string[] }[];
}

/** What one turn has brought so far. Once `flushed` by a stop, nothing later counts. */
export interface TurnState {
  /** Of the line that will hold its reply. */
  readonly lineId: string;
  text: string;
  toolCalls: readonly ToolCallRecord[];
  readonly flushed: boolean;
  /** Stops it; the signal's reason says why. */
  readonly stopping: AbortController;
  readonly recorder: TurnRecorder;
  /** A turn that the engine started by itself. */
  readonly autonomous: boolean;
  /** The tool calls that wait for leave, by request id. */
  readonly pendingApprovals: Map<string, { readonly toolName: string; readonly toolInput?: unknown }>;
  readonly pendingQuestions: Map<string, PendingQuestion>;
  /** Written when the turn has ended. */
  pendingReview?: ReviewResult;
  /** The message went out behind earlier turns, which the agent now remembers as a part of it. */
  hasHistory?: boolean;
  /** The employee goes on by itself after the turn, and is told this. */
  autoContinue?: string | undefined;
  /** The reply asks something, or failed. */
  needsUser?: boolean;
}

export const newTurnState = (autonomous = false): TurnState => ({
  lineId: makeUtteranceId(0),
  text: '',
  toolCalls: [],
  get flushed() {
    return this.stopping.signal.aborted;
  },
  stopping: new AbortController(),
  recorder: new TurnRecorder(),
  autonomous,
  pendingApprovals: new Map(),
  pendingQuestions: new Map(),
});

export interface RunningTurn {
  /** None until the turn has found its engine. */
  session?: EngineSession;
  /** The transcript that the reply goes to. */
  readonly transcriptRef: string;
  readonly roleId: string;
  /** Others may speak after it: how the conversation stands is told once they all have. */
  readonly inGroup?: 'discussion' | 'workshop' | undefined;
  speakerName: string;
  /** That answers, as its provider calls it. */
  model?: string;
  /** Of a turn that the engine began by itself, such as "goal_continue". */
  readonly turnKind?: string;
  readonly state: TurnState;
  /** What kept it from its end. */
  error?: unknown;
  /** By `performance.now()`. */
  readonly startedAt: number;
}

/** Goes with the line that ends a turn of the user, so that the agent can be told to forget it. */
export const turnFacts = ({ session, state }: RunningTurn): Pick<UtteranceMeta, 'turnId' | 'hasHistory'> =>
  state.autonomous ? {} : present({ turnId: session?.getTurnId(), hasHistory: state.hasHistory || undefined });

export class RunningTurns {
  /** The user's turns and the engine's own, by conversation. */
  readonly user = new Map<string, RunningTurn>();
  readonly autonomous = new Map<string, RunningTurn>();
  readonly #claimed = new Set<string>();
  readonly #conversationOfSession = new BoundedMap<string, string>(MAX_SESSION_INDEX);
  readonly #imConversations = new Map<string, number>();

  /**
   * Keeps the conversation for one turn of the user, from before its first wait to after its last step. Gives the function
   * that frees it again, or nothing while another turn has it.
   */
  claim(conversationId: string): (() => void) | undefined {
    if (this.#claimed.has(conversationId)) return undefined;
    this.#claimed.add(conversationId);
    return () => void this.#claimed.delete(conversationId);
  }

  isBusy(conversationId: string): boolean {
    return this.#claimed.has(conversationId) || this.of(conversationId) !== undefined;
  }

  /** The user's turn, else the engine's own. */
  of(conversationId: string): RunningTurn | undefined {
    return this.user.get(conversationId) ?? this.autonomous.get(conversationId);
  }

  /** Does nothing when another turn has taken its place. */
  remove(conversationId: string, state: TurnState): void {
    const turns = state.autonomous ? this.autonomous : this.user;
    if (turns.get(conversationId)?.state === state) turns.delete(conversationId);
  }

  rememberSession(sessionId: string, conversationId: string): void {
    if (sessionId && conversationId) this.#conversationOfSession.set(sessionId, conversationId);
  }

  conversationOfSession(sessionId: string): string | undefined {
    return this.#conversationOfSession.get(sessionId);
  }

  sessionsOf(conversationId: string): readonly string[] {
    return [...this.#conversationOfSession].flatMap(([session, owner]) => (owner === conversationId ? [session] : []));
  }

  forgetSessionsOf(conversationId: string): void {
    for (const session of this.sessionsOf(conversationId)) this.#conversationOfSession.delete(session);
  }

  /** While a message from a chat program is answered, nobody at the desk can be asked. Gives the function that ends it. */
  markImConversation(conversationId: string): () => void {
    const count = (change: number) => (this.#imConversations.get(conversationId) ?? 0) + change;
    this.#imConversations.set(conversationId, count(1));
    return () => {
      if (count(-1) > 0) this.#imConversations.set(conversationId, count(-1));
      else this.#imConversations.delete(conversationId);
    };
  }

  isImConversation(conversationId: string): boolean {
    return this.#imConversations.has(conversationId);
  }
}
