// The one register of what runs now: at most one turn of the user and one of the engine's own for each conversation, and
// which conversation an engine session belongs to. In memory only.

import type { ReviewResult } from '../../../core/engines/protocol/review.ts';
import type { EngineSession } from '../../../core/engines/session.ts';
import type { ToolCallRecord } from '../transcripts/utterance.ts';
import { TurnRecorder } from './recorder.ts';

export const MAX_SESSION_INDEX = 2000;

export interface PendingQuestion {
  readonly question: string;
  readonly choices?: readonly string[];
  readonly items?: readonly { readonly question: string; readonly choices?: readonly string[] }[];
}

/** What one turn has brought so far. Once `flushed` by a stop, nothing later counts. */
export interface TurnState {
  text: string;
  toolCalls: readonly ToolCallRecord[];
  flushed: boolean;
  readonly recorder: TurnRecorder;
  /** A turn that the engine started by itself. */
  readonly autonomous: boolean;
  /** Tool name by request id. */
  readonly pendingApprovals: Map<string, string>;
  readonly pendingQuestions: Map<string, PendingQuestion>;
  /** Written when the turn has ended. */
  pendingReview?: ReviewResult;
}

export const newTurnState = (autonomous = false): TurnState => ({
  text: '',
  toolCalls: [],
  flushed: false,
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
  readonly speakerName: string;
  readonly state: TurnState;
  readonly startedAt: number;
}

export class RunningTurns {
  /** The user's turns and the engine's own, by conversation. */
  readonly user = new Map<string, RunningTurn>();
  readonly autonomous = new Map<string, RunningTurn>();
  /** Newest last. */
  readonly #conversationOfSession = new Map<string, string>();
  readonly #imConversations = new Map<string, number>();

  /** The user's turn, else the engine's own. */
  of(conversationId: string): RunningTurn | undefined {
    return this.user.get(conversationId) ?? this.autonomous.get(conversationId);
  }

  isRunning(conversationId: string): boolean {
    return this.user.has(conversationId) || this.autonomous.has(conversationId);
  }

  /** Removes the entry only if it still holds this turn. */
  remove(conversationId: string, state: TurnState): void {
    const turns = state.autonomous ? this.autonomous : this.user;
    if (turns.get(conversationId)?.state === state) turns.delete(conversationId);
  }

  rememberSession(sessionId: string, conversationId: string): void {
    if (!sessionId || !conversationId) return;
    this.#conversationOfSession.delete(sessionId);
    this.#conversationOfSession.set(sessionId, conversationId);
    const [oldest] = this.#conversationOfSession.keys();
    if (oldest !== undefined && this.#conversationOfSession.size > MAX_SESSION_INDEX) {
      this.#conversationOfSession.delete(oldest);
    }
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

  /** While a message from a chat program is being answered, nobody at the desk can be asked. Returns the end of it. */
  markImConversation(conversationId: string): () => void {
    this.#imConversations.set(conversationId, (this.#imConversations.get(conversationId) ?? 0) + 1);
    let isMarked = true;
    return () => {
      if (!isMarked) return;
      isMarked = false;
      const left = (this.#imConversations.get(conversationId) ?? 1) - 1;
      if (left > 0) this.#imConversations.set(conversationId, left);
      else this.#imConversations.delete(conversationId);
    };
  }

  isImConversation(conversationId: string): boolean {
    return this.#imConversations.has(conversationId);
  }
}
