// The line by which a finished turn stands in the transcript: the reply with what the agent did for it, or what went wrong
// behind the part that had arrived. Nothing that the agent has done is left out.

import { classifyEngineStartFailure } from '../../../../base/errors/engineStart.ts';
import { t } from '../../../../base/texts/translate.ts';
import { broadcast } from '../../../../bridge/pushes.ts';
import { type CompletionStats, incompleteFailure } from '../../../../core/engines/protocol/turnEnd.ts';
import { humanizeLlmError } from '../../../../core/models/calls/replyErrors.ts';
import { groupPreview } from '../../conversation.ts';
import type { ConversationStore } from '../../conversationStore.ts';
import { extractPromptDraft } from '../../roles/promptDraft.ts';
import type { TranscriptStore } from '../../transcripts/transcriptStore.ts';
import type { NewUtterance } from '../../transcripts/utterance.ts';
import { isAgentReply } from '../message/replay.ts';
import type { ReplyWithSetUp } from '../questions/setUp.ts';
import { type RunningTurn, type RunningTurns, turnFacts } from '../runningTurns.ts';
import type { DesktopNotices } from '../windows/desktopNotices.ts';
import { recordTokenUse, type TokenUseNeeds } from './tokenUse.ts';
import { begunCalls } from './toolRecords.ts';

export interface StatusNeeds {
  readonly turns: Pick<RunningTurns, 'of'>;
  readonly conversations: Pick<ConversationStore, 'appendMessage' | 'setStatus'>;
  readonly transcripts: Pick<TranscriptStore, 'appendUtterance' | 'getNewest'>;
}

export interface ReplyLineNeeds extends StatusNeeds, TokenUseNeeds {
  readonly notices: Pick<DesktopNotices, 'replied'>;
}

/** With an error, `reply` is what had arrived before it. */
export interface TurnEnd extends ReplyWithSetUp {
  readonly error?: unknown;
  /** The settings under which a custom employee replied. */
  readonly roleSig?: string | undefined;
}

export async function writeReplyLine(
  needs: ReplyLineNeeds,
  conversationId: string,
  turn: RunningTurn,
  end: TurnEnd,
): Promise<void> {
  const took = turn.session?.getCompletionStats();
  const usage = end.error === undefined ? took : undefined;
  const { utterance } = needs.transcripts.appendUtterance(turn.transcriptRef, replyLine(turn, end, usage));
  // A model is paid for what it wrote before the turn failed.
  recordTokenUse(needs, conversationId, turn, took);
  const { content, meta, pendingHumanInput } = utterance;
  const preview = turn.inGroup ? groupPreview(turn.speakerName, content) : content;
  await needs.conversations.appendMessage(conversationId, preview);
  turn.state.needsUser = Boolean(end.hasCard || pendingHumanInput || meta?.failure);
  if (!pendingHumanInput) turn.state.autoContinue = end.autoContinue;
  if (meta?.promptDraft) {
    const { note } = extractPromptDraft(content);
    broadcast('CONVERSATION_PROMPT_DRAFT', { conversationId, draft: meta.promptDraft, note });
  }
  if (turn.inGroup) return;
  await settleStatus(needs, conversationId, turn.transcriptRef, end.hasCard);
  if (end.hasCard || turn.state.autoContinue) return;
  const failed = turn.state.recorder.failure !== undefined;
  await needs.notices.replied(conversationId, utterance, { startedAt: turn.startedAt, failed });
}

/** Once nothing runs in it any more, a chat waits for its user if the last reply asked something or failed. */
export async function settleStatus(
  { turns, conversations, transcripts }: StatusNeeds,
  conversationId: string,
  transcriptRef: string,
  hasCard = false,
): Promise<void> {
  if (turns.of(conversationId)) return;
  const reply = transcripts.getNewest(transcriptRef).findLast(isAgentReply);
  const needsUser = hasCard || reply?.pendingHumanInput || reply?.meta?.failure;
  await conversations.setStatus(conversationId, needsUser ? 'wait_user' : 'cooling');
}

function replyLine(
  turn: RunningTurn,
  { reply: ending, error, roleSig }: TurnEnd,
  usage: CompletionStats | undefined,
): NewUtterance {
  const { roleId, speakerName, state } = turn;
  const { recorder } = state;
  const hasBroken = error !== undefined;
  const toolCalls = begunCalls(state);
  const reply = recorder.wholeReply(state.text, ending);
  const isSilent = reply.trim() === '' && toolCalls.length === 0;
  // The agent knows nothing of a turn that broke before it had begun.
  const isLocal = hasBroken && isSilent && Object.keys(recorder.replyMeta()).length === 0;
  const { draft: promptDraft } = turn.inGroup === 'workshop' ? extractPromptDraft(reply) : { draft: null };
  const failure = hasBroken
    ? ({ kind: 'other', message: humanizeLlmError(error) } as const)
    : (recorder.failure ?? (isSilent ? incompleteFailure('partial_discarded') : undefined));
  if (failure) recorder.onOutcome({ completed: false, partial: false, ...recorder.outcome, failure });
  return {
    id: state.lineId,
    speakerId: roleId,
    speakerName,
    content: reply.trim() === '' ? (failure?.message ?? t('（本轮没有文字回复，以下是已完成的操作）')) : reply,
    kind: 'node',
    ...(toolCalls.length > 0 && { toolCalls }),
    meta: {
      ...recorder.replyMeta(),
      ...turnFacts(turn),
      ...(usage && { usage: { ...usage, model: turn.model } }),
      ...(roleSig && { roleSig }),
      ...(hasBroken && { errorDetail: failure?.message }),
      ...(classifyEngineStartFailure(error) && { engineNotStarted: true }),
      ...(isLocal && { localReply: true }),
      ...(promptDraft && { promptDraft }),
    },
  };
}
