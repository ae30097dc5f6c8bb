// The line by which a finished turn stands in the transcript: the reply with what the agent did for it, or what went wrong
// behind the part that had arrived. Nothing that the agent has done is left out.

import { t } from '../../../base/texts/translate.ts';
import { incompleteFailure } from '../../../core/engines/protocol/turnEnd.ts';
import { humanizeLlmError } from '../../../core/models/calls/replyErrors.ts';
import type { ConversationStore } from '../conversationStore.ts';
import type { TranscriptStore } from '../transcripts/transcriptStore.ts';
import type { NewUtterance } from '../transcripts/utterance.ts';
import { isAgentReply } from './replay.ts';
import type { RunningTurn, RunningTurns } from './runningTurns.ts';

export interface ReplyLineNeeds {
  readonly turns: Pick<RunningTurns, 'of'>;
  readonly conversations: Pick<ConversationStore, 'appendMessage' | 'setStatus'>;
  readonly transcripts: Pick<TranscriptStore, 'appendUtterance' | 'getNewest'>;
}

/** With an error, `reply` is what had arrived before it. */
export interface TurnEnd {
  readonly reply: string;
  readonly error?: unknown;
}

export async function writeReplyLine(
  needs: ReplyLineNeeds,
  conversationId: string,
  turn: RunningTurn,
  end: TurnEnd,
): Promise<void> {
  const { utterance } = needs.transcripts.appendUtterance(turn.transcriptRef, replyLine(turn, end));
  await needs.conversations.appendMessage(conversationId, utterance.content);
  await settleStatus(needs, conversationId, turn.transcriptRef);
}

/** Once nothing runs in it any more, a chat waits for its user if the last reply asked something or failed. */
export async function settleStatus(
  { turns, conversations, transcripts }: ReplyLineNeeds,
  conversationId: string,
  transcriptRef: string,
): Promise<void> {
  if (turns.of(conversationId)) return;
  const reply = transcripts.getNewest(transcriptRef).findLast(isAgentReply);
  const needsUser = reply?.pendingHumanInput || reply?.meta?.failure;
  await conversations.setStatus(conversationId, needsUser ? 'wait_user' : 'cooling');
}

function replyLine({ roleId, speakerName, session, state }: RunningTurn, { reply, error }: TurnEnd): NewUtterance {
  const { recorder } = state;
  const hasBroken = error !== undefined;
  const toolCalls = hasBroken ? state.toolCalls.filter(({ status }) => status !== 'pending') : state.toolCalls;
  const isSilent = reply.trim() === '' && toolCalls.length === 0;
  // The agent knows nothing of a turn that broke before it had begun.
  const isLocal = hasBroken && isSilent && Object.keys(recorder.replyMeta()).length === 0;
  const failure = hasBroken
    ? ({ kind: 'other', message: humanizeLlmError(error) } as const)
    : (recorder.failure ?? (isSilent ? incompleteFailure('partial_discarded') : undefined));
  if (failure) recorder.onOutcome({ completed: false, partial: false, ...recorder.outcome, failure });
  const usage = hasBroken ? undefined : session?.getCompletionStats();
  return {
    speakerId: roleId,
    speakerName,
    content: reply.trim() === '' ? (failure?.message ?? t('（本轮没有文字回复，以下是已完成的操作）')) : reply,
    kind: 'node',
    ...(toolCalls.length > 0 && { toolCalls }),
    meta: {
      ...recorder.replyMeta(),
      ...(usage && { usage }),
      ...(hasBroken && { errorDetail: failure?.message }),
      ...(isLocal && { localReply: true }),
    },
  };
}
