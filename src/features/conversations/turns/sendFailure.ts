// A message that could not be sent: people see why, in the conversation and at once in the window. The window gets the text
// back when the conversation doesn't have it, so that nothing that was written is lost.

import { classifyEngineStartFailure } from '../../../base/errors/engineStart.ts';
import { messageOf } from '../../../base/errors/messageOf.ts';
import type { Log } from '../../../base/log/log.ts';
import { record } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import { humanizeLlmError } from '../../../core/models/calls/replyErrors.ts';
import { transcriptRefOf } from '../conversation.ts';
import type { ConversationStore } from '../conversationStore.ts';
import type { TranscriptStore } from '../transcripts/transcriptStore.ts';
import type { RunningTurns } from './runningTurns.ts';
import type { StreamPushes } from './windows/streamPushes.ts';

const MAX_MESSAGE = 500;

export interface SendFailureNeeds {
  readonly conversations: Pick<ConversationStore, 'get' | 'appendMessage'>;
  readonly transcripts: Pick<TranscriptStore, 'appendUtterance' | 'getNewest'>;
  readonly pushes: Pick<StreamPushes, 'emitWarning' | 'emitTyping'>;
  readonly turns: Pick<RunningTurns, 'isBusy'>;
  readonly log: Log;
}

export interface UnsentMessage {
  readonly conversationId: string;
  readonly content: string;
  /** Milliseconds since 1970. */
  readonly sentAt: number;
}

interface FailureLine {
  readonly speakerName: string;
  readonly message: string;
  readonly engineNotStarted: boolean;
}

/** Never fails. Somebody who stopped the message needs no report. */
export async function reportSendFailure(needs: SendFailureNeeds, unsent: UnsentMessage, error: unknown): Promise<void> {
  const { pushes, turns, log } = needs;
  const { conversationId, content } = unsent;
  log.warn('conversation', 'sendUserMessage 失败', { conversationId, error: messageOf(error) });
  if (record(error).name === 'AbortError') return;
  const advice = humanizeLlmError(error, t('发送失败，请稍后再试'));
  const message = advice.slice(0, MAX_MESSAGE);
  const speakerName = t('系统');
  const line = { speakerName, message, engineNotStarted: classifyEngineStartFailure(error) !== undefined };
  const isRecorded = await noteFailure(needs, unsent, line).catch((failure) => {
    log.warn('conversation', '发送失败回显失败', { error: messageOf(failure) });
    return false;
  });
  const warning = { code: 'SEND_FAILED', message, ...(!isRecorded && { unsentText: content }) };
  pushes.emitWarning(conversationId, speakerName, warning);
  // The turn that kept the message out may still run.
  if (!turns.isBusy(conversationId)) pushes.emitTyping(conversationId, false, speakerName);
}

/** Writes the failure into the conversation, if there is one. Whether the user's text stands there too. */
async function noteFailure(
  { conversations, transcripts }: SendFailureNeeds,
  { conversationId, content, sentAt }: UnsentMessage,
  { speakerName, message, engineNotStarted }: FailureLine,
): Promise<boolean> {
  const conversation = await conversations.get(conversationId);
  if (!conversation) return false;
  const transcriptRef = transcriptRefOf(conversation);
  const isRecorded = userMessageRecorded(transcripts, transcriptRef, content, sentAt);
  transcripts.appendUtterance(transcriptRef, {
    speakerId: 'system',
    speakerName,
    kind: 'system',
    content: message,
    ...(isRecorded && { meta: { undelivered: true, ...(engineNotStarted && { engineNotStarted }) } }),
  });
  await conversations.appendMessage(conversationId, message);
  return isRecorded;
}

/** Whether the transcript got this text of the user since then. One that can't be read may have it. */
export function userMessageRecorded(
  transcripts: Pick<TranscriptStore, 'getNewest'>,
  transcriptRef: string,
  content: string,
  since: number,
): boolean {
  try {
    const utterances = transcripts.getNewest(transcriptRef);
    const before = utterances.findLastIndex(({ timestamp }) => (timestamp ?? 0) < since);
    return utterances.slice(before + 1).some((each) => each.speakerId === 'user' && each.content === content);
  } catch {
    return true;
  }
}
