// The text with which a turn goes to its agent: the user's message behind what the agent has to know first. All of it
// together fits into what the model takes.

import type { Log } from '../../../../base/log/log.ts';
import type { ModelPlace } from '../../../../base/onPremises.ts';
import type { ToolCallRecord } from '../../../../bridge/requests/transcripts.ts';
import type { ReviewRequest } from '../../../../core/engines/protocol/review.ts';
import type { EngineSession } from '../../../../core/engines/session.ts';
import { fitOversizeInput } from '../../../../core/models/calls/oversizeInput.ts';
import { estimateTokens } from '../../../../core/models/calls/tokenEstimate.ts';
import type { ComingTurns, ComposedTurnMessage } from '../../context/comingTurns.ts';
import type { RuntimeState } from '../../settings/runtimeState.ts';
import {
  annotateUtterancesForPrefill,
  PREVIOUS_TURN_INTERRUPTED_NOTE,
  previousTurnWasInterrupted,
} from '../../transcripts/interrupted.ts';
import { startsUserTurn, type Utterance } from '../../transcripts/utterance.ts';
import { buildPrefillPrefix, transcriptToPrefillTurns } from './historyPrefill.ts';
import { agentKeepsInterruptionRecord, agentRestoresHistory, type MissingHistories } from './historyRetry.ts';
import { leadBlock } from './leadBlock.ts';
import { isLightTurnCandidate } from './lightTurn.ts';
import { withoutBlockedTurns, withoutTimelineEntries } from './replay.ts';
import type { TurnHints } from './turnHints.ts';
import { unansweredTurns, unreadNote } from './unreadAdditions.ts';

const SMALLEST_MESSAGE_BUDGET = 4000;

export interface MessageNeeds {
  readonly comingTurns: ComingTurns;
  readonly runtimeState: Pick<RuntimeState, 'hasPrefillOnNextTurn' | 'clearPrefillOnNextTurn'>;
  readonly missingHistories: MissingHistories;
  /** Fails when earlier turns hold what this model must not read; it isn't known of a combination and of other engines. */
  readonly refuseHeldData?: (calls: readonly ToolCallRecord[], model: ModelPlace | undefined) => void;
  readonly log: Log;
}

export interface MessageParts {
  readonly conversationId: string;
  readonly roleId: string;
  readonly message: string;
  /** What the turn reviews. */
  readonly review: ReviewRequest | undefined;
  /** What was said before this message. */
  readonly before: readonly Utterance[];
  /** What the user has run since the last one. */
  readonly commandContext?: string;
  /** What was found in documents that are too long for the model. */
  readonly dossier?: string | undefined;
  /** From the user's prompt hooks. */
  readonly hookBlock: string;
  /** Of skills and connectors that may help. */
  readonly hints?: TurnHints | undefined;
  /** What the user has said of all that. */
  readonly question?: string;
  /** Says that memories were deleted. */
  readonly memoryNote?: string;
  /** Says that the employee was changed. */
  readonly expertNote?: string | undefined;
  /** Who reads it; absent when that isn't one model that we know. */
  readonly model?: ModelPlace | undefined;
  /** What the model takes in one piece, in estimated tokens. */
  readonly inputBudget: number;
  readonly workFolder: string;
}

export class OutgoingMessage {
  readonly #needs: MessageNeeds;
  readonly #session: EngineSession;
  readonly #parts: MessageParts;
  readonly #earlier: readonly Utterance[];
  #composed: ComposedTurnMessage | undefined;
  /** Earlier turns went along. */
  hasHistory = false;

  constructor(needs: MessageNeeds, session: EngineSession, parts: MessageParts) {
    const { before, conversationId, review } = parts;
    this.#needs = needs;
    this.#session = session;
    this.#parts = parts;
    const earlier = withoutTimelineEntries(withoutBlockedTurns(before));
    // A greeting is nothing that the agent could have lost.
    this.#earlier = earlier.some(startsUserTurn) ? earlier : [];
    needs.comingTurns.setTurnReview(conversationId, review);
  }

  /** The first try. The earlier turns go along only if the agent has lost them, or never got the last one. */
  first(): string {
    const { missingHistories, runtimeState } = this.#needs;
    const last = this.#earlier.at(-1 - unansweredTurns(this.#earlier).length);
    const { undelivered, localReply } = last?.meta ?? {};
    const isLost =
      undelivered ||
      localReply ||
      runtimeState.hasPrefillOnNextTurn(this.#parts.conversationId) ||
      missingHistories.has(this.#session.sessionId) ||
      !(this.#session.isProcessAlive() || agentRestoresHistory(this.#session));
    const { comingTurns } = this.#needs;
    comingTurns.setTurnLightTurn(this.#session.sessionId, !isLost && isLightTurnCandidate(this.#parts.question ?? ''));
    const history = isLost ? this.#history() : '';
    if (history) return this.#withHistory(history);
    const isUnaware = previousTurnWasInterrupted(this.#earlier) && !agentKeepsInterruptionRecord(this.#session);
    const notes = [isUnaware ? PREVIOUS_TURN_INTERRUPTED_NOTE : '', unreadNote(this.#earlier)];
    return this.#compose(notes.filter(Boolean).join('\n'));
  }

  /** For an agent that asks for the earlier turns. Nothing when there are none. */
  withHistory(): string | undefined {
    const history = this.#history();
    if (!history) return undefined;
    const { roleId } = this.#parts;
    const { sessionId } = this.#session;
    this.#needs.log.info('conversation', '[single] agent 没恢复出这段对话的前文，本轮带上前文重发', {
      roleId,
      sessionId,
    });
    return this.#withHistory(history);
  }

  /** The agent says that it found none of the earlier turns. True when the next message has to bring them. */
  noteNativeHistoryMissing(): boolean {
    if (this.hasHistory || this.#earlier.length === 0) return false;
    this.#needs.missingHistories.mark(this.#session.sessionId);
    this.#needs.log.warn('conversation', '[history] agent 未恢复出对话历史，下一轮由桌面端补上前文');
    return true;
  }

  /** The agent has answered it. */
  arrived(): void {
    if (!this.hasHistory) return;
    this.#needs.missingHistories.clear(this.#session.sessionId);
    this.#needs.runtimeState.clearPrefillOnNextTurn(this.#parts.conversationId);
  }

  [Symbol.dispose](): void {
    const { comingTurns } = this.#needs;
    comingTurns.clearTurnEphemeralContext(this.#session.sessionId, this.#composed?.registered);
    comingTurns.setTurnLightTurn(this.#session.sessionId, false);
    comingTurns.setTurnReview(this.#parts.conversationId, undefined);
  }

  #history(): string {
    return buildPrefillPrefix(
      transcriptToPrefillTurns(annotateUtterancesForPrefill(this.#earlier), this.#parts.roleId),
    );
  }

  #withHistory(history: string): string {
    this.#needs.refuseHeldData?.(
      this.#earlier.flatMap(({ toolCalls = [] }) => toolCalls),
      this.#parts.model,
    );
    this.#needs.comingTurns.setTurnLightTurn(this.#session.sessionId, false);
    this.hasHistory = true;
    return this.#compose(history);
  }

  #compose(leadIn: string): string {
    const { commandContext = '', conversationId, message, dossier, hookBlock, hints } = this.#parts;
    const { expertNote, memoryNote, inputBudget, workFolder } = this.#parts;
    const lead = leadBlock(commandContext, leadIn, { inputBudget, workFolder, conversationId });
    const core = fitOversizeInput(dossier ? `${dossier}\n\n${message}` : message, {
      budgetChars: Math.max(SMALLEST_MESSAGE_BUDGET, inputBudget - estimateTokens(lead)),
      label: 'message',
      spillDir: workFolder,
      scope: conversationId,
    }).text;
    this.#composed = this.#needs.comingTurns.composeTurnMessage(this.#session.sessionId, lead + core, {
      hookBlock,
      ...hints,
      ...(expertNote && { expertNote }),
      ...(memoryNote && this.#earlier.length > 0 && { memoryNote }),
    });
    return this.#composed.message;
  }
}
