// Every turn of every conversation runs through here. A message that was sent is answered, fails where people see it with
// its text kept, or is stopped by the user; it is never lost and never runs twice.

import type { ReviewRequest } from '../../../core/engines/protocol/review.ts';
import type { DecisionDetail, EngineSession } from '../../../core/engines/session.ts';

export interface SendOptions {
  /** The turn reviews code. */
  readonly review?: ReviewRequest;
  /** What only the model gets to read beside the text. */
  readonly modelContext?: string;
  /** The page's id of the message: the same one is never sent twice. */
  readonly requestId?: string;
  readonly owner?: string;
  readonly signal?: AbortSignal;
}

export interface SteerAnswer {
  readonly accepted: boolean;
  /** For people, when it was refused. */
  readonly reason?: string;
}

export interface StopResult {
  readonly stoppedTurn: boolean;
  readonly stoppedWorkflowRun: string | null;
}

export interface ConversationOrchestrator {
  /** Settles when the turn and its reply are in the transcript. Rejects when the message could not be sent at all. */
  sendUserMessage(conversationId: string, content: string, options?: SendOptions): Promise<void>;
  /** Adds to the running turn, or sends the text after it. */
  steer(conversationId: string, text: string, signal?: AbortSignal): Promise<SteerAnswer>;
  stop(conversationId: string, options?: { readonly keepWorkflowRun?: boolean }): Promise<StopResult>;
  isBusy(conversationId: string): Promise<boolean>;
  /** Whether a message would find an engine. */
  isReady(): boolean;
  /** False when the turn no longer waits for this answer. */
  respondPermission(
    conversationId: string,
    requestId: string,
    approved: boolean,
    decider: 'user' | 'auto',
    detail?: DecisionDetail,
  ): Promise<boolean>;
  /** Of the running turn, the user's or the engine's own. */
  sessionForRequests(conversationId: string): EngineSession | undefined;
}
