// Every turn of a user begins and ends in the same way, whatever happens in between: windows hear of both, and nothing that
// the turn had open stays open.

import type { Permissions } from './questions/permissions.ts';
import type { RunningTurns, TurnState } from './runningTurns.ts';
import type { Steering } from './steering/steering.ts';
import type { ConversationEvents } from './windows/conversationEvents.ts';
import type { StreamPushes } from './windows/streamPushes.ts';
import type { Timeline } from './windows/timeline.ts';
import { reviewResultText } from './windows/timelineTexts.ts';
import type { ToolCallStream } from './windows/toolCallStream.ts';

export interface TurnNeeds {
  readonly turns: Pick<RunningTurns, 'autonomous'>;
  readonly events: Pick<ConversationEvents, 'beginConversationTurn'>;
  readonly permissions: Pick<Permissions, 'closeOpenRequests'>;
  readonly pushes: Pick<StreamPushes, 'keepTyping'>;
  readonly steering: Pick<Steering, 'endTurn'>;
  readonly timeline: Pick<Timeline, 'writeTimelineEntry'>;
  readonly toolCalls: Pick<ToolCallStream, 'clearToolOutput'>;
}

/**
 * Wraps one run: begin, run, close, tell the windows. An error from run reaches the caller after
 * the closing steps, unless closing throws as well; then that later error takes its place.
 */
export async function withConversationTurn(
  needs: TurnNeeds,
  conversationId: string,
  state: TurnState,
  run: () => Promise<void>,
): Promise<void> {
  // Outside the try, because without a turn there would be nothing to finish.
  const turn = needs.events.beginConversationTurn(conversationId);
  try {
    await run();
  } finally {
    // A second finally, so the windows hear of the end even when closing the requests or writing
    // the review fails.
    try {
      await closeTurn(needs, conversationId, turn.turnId, state);
    } finally {
      // Tool output is cleared for the whole conversation, so it stays while a turn that the agent
      // started is still running there.
      if (!needs.turns.autonomous.has(conversationId)) needs.toolCalls.clearToolOutput(conversationId);
      // Read only now, since a stop during the run may have set it.
      turn.finish(state.flushed, state.recorder.failure);
      needs.pushes.keepTyping(conversationId);
    }
  }
}

async function closeTurn(
  { permissions, steering, timeline }: TurnNeeds,
  conversationId: string,
  turnId: string,
  state: TurnState,
): Promise<void> {
  // Taken once, before the first await, so the reason given below and the check after it agree.
  const { flushed, pendingReview } = state;
  // Steering ends before the first await, so it does not wait for the open requests to close.
  steering.endTurn(conversationId, state);
  await permissions.closeOpenRequests(conversationId, state, flushed ? 'stopped' : 'turn-ended');
  // A stopped turn writes no review result, even if one was ready.
  if (flushed || !pendingReview) return;
  const { verdict, summary, findings, dropped } = pendingReview;
  const data = { verdict, summary, findings, dropped, turnId };
  await timeline.writeTimelineEntry(conversationId, 'review-result', reviewResultText(pendingReview), { data });
}
