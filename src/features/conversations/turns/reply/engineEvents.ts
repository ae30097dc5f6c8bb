// What an event of the engine means for the turn that it belongs to. Windows hear of each as well.

import type { RuntimeEvent } from '../../../../core/engines/sessionEvents.ts';
import { isDiscardedAttemptRetry } from '../../../../core/models/calls/turnText.ts';
import type { ConversationHooks } from '../../context/hooks.ts';
import type { ConversationStore } from '../../conversationStore.ts';
import type { Permissions } from '../questions/permissions.ts';
import type { LateQuestions } from '../questions/questions.ts';
import type { TurnState } from '../runningTurns.ts';
import type { Steering } from '../steering/steering.ts';
import type { ConversationEvents } from '../windows/conversationEvents.ts';
import type { DesktopNotices } from '../windows/desktopNotices.ts';
import type { StreamPushes } from '../windows/streamPushes.ts';

export interface TurnEventNeeds {
  readonly conversations: Pick<ConversationStore, 'setStatus'>;
  readonly events: Pick<ConversationEvents, 'emitConversationRuntimeEvent'>;
  readonly pushes: Pick<StreamPushes, 'replaceTurnText'>;
  readonly permissions: Pick<Permissions, 'onApprovalTimeout' | 'markRequestAnswered'>;
  readonly questions: Pick<LateQuestions, 'recordTimedOutQuestion'>;
  readonly steering: Pick<Steering, 'hearReceipt'>;
  readonly notices: Pick<DesktopNotices, 'questionAsked'>;
  readonly hooks: Pick<ConversationHooks, 'notifyConversationHook'>;
}

/**
 * Tells the windows first and then brings the turn's own state up to date. Promises begun here
 * aren't awaited, so the next event can be taken at once. A kind without a case only reaches the
 * windows.
 */
export function takeRuntimeEvent(
  needs: TurnEventNeeds,
  conversationId: string,
  state: TurnState,
  event: RuntimeEvent,
): void {
  const { recorder } = state;
  // The id follows the spread, so it wins over one that the event might carry.
  needs.events.emitConversationRuntimeEvent({ ...event, conversationId });
  switch (event.kind) {
    case 'reasoning':
      recorder.onReasoning(event.text);
      break;
    case 'tool-output':
      recorder.onToolOutput(event.toolUseId, event.text);
      break;
    case 'turn-diff':
      recorder.onTurnDiff(event.files);
      break;
    case 'deliverables':
      recorder.onDeliverables(event.files);
      break;
    case 'review-result':
      // Kept on the turn's state; a later result replaces an earlier one.
      state.pendingReview = event;
      break;
    case 'retry-status':
      // Other retries leave the text standing, since only a discarded attempt takes its words
      // back.
      if (isDiscardedAttemptRetry(event.reasonKind)) voidAttempt(needs, conversationId, state);
      break;
    case 'clarify-request': {
      const { requestId, question, choices } = event;
      // The question is kept with its choices in the state, which is handed over again if the
      // request times out.
      state.pendingQuestions.set(requestId, { question, choices });
      openRequest(needs, conversationId, state, { requestId, requestKind: 'clarify', question });
      break;
    }
    case 'elicitation-request': {
      const { requestId, message: question } = event;
      openRequest(needs, conversationId, state, { requestId, requestKind: 'elicitation', question });
      break;
    }
    case 'approval-timeout':
      void needs.permissions.onApprovalTimeout(conversationId, event.requestId);
      break;
    case 'request-timeout': {
      const { requestId, requestKind } = event;
      // Only clarifying questions are recorded as timed out, but a request of either kind is
      // marked as answered, with the timeout as the reason.
      if (requestKind === 'clarify') void needs.questions.recordTimedOutQuestion(conversationId, requestId, state);
      void needs.permissions.markRequestAnswered(conversationId, requestId, requestKind, 'timeout');
      break;
    }
    case 'context-compacting':
      needs.hooks.notifyConversationHook('pre-compact', { conversationId });
      break;
    case 'context-compacted':
      needs.hooks.notifyConversationHook('post-compact', { conversationId });
      break;
    // Both receipts go the same way; the event itself tells which one it is.
    case 'steer-applied':
    case 'steer-not-applied':
      needs.steering.hearReceipt(conversationId, event);
      break;
  }
}

/**
 * Takes the words of a discarded attempt out of the turn. If the text is "One. Two" and "Two" is
 * dropped, "One. " remains and the windows get the text anew.
 */
function voidAttempt({ pushes }: TurnEventNeeds, conversationId: string, state: TurnState): void {
  const dropped = state.recorder.dropAttempt();
  // This return is needed for more than speed: every text ends with an empty string, and slice(0,
  // -0) would empty the whole text.
  if (dropped === '') return;
  // Text that doesn't end with the dropped words is left alone, so nothing else gets cut.
  if (state.text.endsWith(dropped)) state.text = state.text.slice(0, -dropped.length);
  pushes.replaceTurnText(conversationId);
}

function openRequest(
  { conversations, notices }: TurnEventNeeds,
  conversationId: string,
  { recorder }: TurnState,
  { requestId, requestKind, question }: Readonly<Record<'requestId' | 'requestKind' | 'question', string>>,
): void {
  // The recorder notes the open request by its id, then the conversation is set to wait for the
  // user and a desktop notice goes out.
  recorder.openRequests.set(requestId, requestKind);
  void conversations.setStatus(conversationId, 'wait_user');
  void notices.questionAsked(conversationId, requestId, question);
}
