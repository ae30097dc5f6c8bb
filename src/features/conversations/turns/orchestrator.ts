// Every turn of every conversation runs through here. A message that was sent is answered, fails where people see it with
// its text kept, or is stopped by the user; it is never lost and never runs twice.

import { CodedError } from '../../../base/codedError.ts';
import { notBuilt } from '../../../base/notBuilt.ts';
import { i18nKey, t } from '../../../base/texts/translate.ts';
import type { ApprovalGate } from '../../../core/approvals/gate/gate.ts';
import { present } from '../../../core/engines/protocol/fields.ts';
import type { ReviewRequest } from '../../../core/engines/protocol/review.ts';
import type { DecisionDetail, EngineSession } from '../../../core/engines/session.ts';
import { type Conversation, GENERAL_ASSISTANT } from '../conversation.ts';
import { ConversationEvents } from './events.ts';
import { afterSingleTurn, FollowUps } from './followUps.ts';
import { MissingHistories } from './historyRetry.ts';
import { CommandContexts } from './leadBlock.ts';
import { Permissions } from './permissions.ts';
import { LateQuestions } from './questions.ts';
import { modelFacingContent } from './replay.ts';
import { RunningTurns } from './runningTurns.ts';
import { reportSendFailure } from './sendFailure.ts';
import { runSingleTurn, type SingleTurnNeeds } from './singleTurn.ts';
import { Steering, type SteerOptions } from './steering.ts';
import { StreamPushes } from './streamPushes.ts';
import { Timeline } from './timeline.ts';
import { ToolCallStream } from './toolCallStream.ts';

export interface SendOptions {
  /** The turn reviews code. */
  readonly review?: ReviewRequest;
  /** What only the model gets to read beside the text. */
  readonly modelContext?: string;
  /** The page's id of the message: the same one is never sent twice. */
  readonly requestId?: string;
  /** Lines that the user wrote during the last turn and that are now sent as this message. */
  readonly replaces?: readonly string[];
  /** Stops the turn. */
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
