// Takes one message out of a conversation, and out of the agent's memory of it. What still waits to be sent goes out no
// more; a turn that is only answering this message is stopped.

import { setTimeout as wait } from 'node:timers/promises';
import { messageOf } from '../../../base/errors/messageOf.ts';
import { flushCoalescedWritesSync } from '../../../base/files/coalescedWrite.ts';
import { audit } from '../../../base/log/auditTrail.ts';
import type { Log } from '../../../base/log/log.ts';
import { text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import { broadcast } from '../../../bridge/pushes.ts';
import type { Sent } from '../../../bridge/requests/index.ts';
import {
  type ControlEndpoint,
  deleteSessionMessage,
  type MessageToDelete,
} from '../../../core/engines/worker/controls.ts';
import type { ForgetInputFiles } from '../context/workingFolder.ts';
import { previewOf, transcriptRefOf } from '../conversation.ts';
import type { ConversationStore } from '../conversationStore.ts';
import { deriveTitle } from '../titles.ts';
import type { TranscriptStore } from '../transcripts/transcriptStore.ts';
import { startsUserTurn, type Utterance } from '../transcripts/utterance.ts';
import { CONTEXT_LABEL } from '../turns/message/leadBlock.ts';
import {
  isAgentReply,
  isLocalTurn,
  isOwnReply,
  modelFacingContent,
  turnAt,
  turnIdOf,
  withoutTimelineEntries,
} from '../turns/message/replay.ts';
import { mayBeUnread } from '../turns/message/unreadAdditions.ts';
import type { ConversationOrchestrator } from '../turns/orchestrator.ts';
import type { Steering } from '../turns/steering/steering.ts';

const LONGEST_WAIT_MS = 3000;

export interface DeleteMessageNeeds extends ControlEndpoint {
  readonly conversations: Pick<ConversationStore, 'forgetCopies' | 'get' | 'update'>;
  readonly transcripts: Pick<TranscriptStore, 'eraseUtterances' | 'getTranscript' | 'readTranscript'>;
  readonly orchestrator: Pick<ConversationOrchestrator, 'isBusy' | 'stop'>;
  readonly steering: Pick<Steering, 'takeBack'>;
  readonly forgetInputFiles: ForgetInputFiles;
  /** Drops what was noted of a conversation for later ones. */
  readonly forgetRemembered?: (conversationId: string) => void;
  /** Makes all members of a group forget what was said. */
  readonly forgetGroup?: (taskId: string) => unknown;
  /** Makes the agent know a conversation as it stands. */
  readonly resetAgentSession?: (conversationId: string) => Promise<unknown>;
  readonly log: Log;
}

export async function deleteMessage(
  needs: DeleteMessageNeeds,
  payload: Sent<'CONVERSATION_DELETE_MESSAGE'>,
): Promise<{ readonly ok: boolean }> {
  const { conversations, transcripts, orchestrator, steering } = needs;
  const conversationId = text(payload.conversationId);
  const messageId = text(payload.messageId);
  const conversation = await conversations.get(conversationId);
  if (!messageId || !conversation?.sessionRef) return { ok: false };
  const { kind, sessionRef, taskId } = conversation;
  await transcripts.readTranscript(sessionRef);
  const isWithheld = await steering.takeBack(conversationId, messageId);
  const isBusy = await orchestrator.isBusy(conversationId);
  const utterances = [...transcripts.getTranscript(sessionRef)];
  const deleted = utterances.find(({ id }) => id === messageId);
  if (!deleted) return { ok: false };
  const title = await forgetInList(needs, conversationId, deleted);
  if (!transcripts.eraseUtterances(sessionRef, [messageId])) return { ok: false };
  needs.forgetRemembered?.(conversationId);
  audit({
    actor: 'user',
    source: 'conversation',
    action: '删除单条消息',
    result: 'ok',
    subject: messageId,
    sessionId: conversationId,
  });
  if (isWithheld === false) warnOfRead(conversationId);
  // The next one who speaks is told what is left.
  if (kind === 'task') needs.forgetGroup?.(taskId || conversationId);
  const known = kind === 'single' && !isWithheld && agentKnowledgeOf(utterances, messageId);
  const forgotten =
    known === 'session' || (known && isBusy)
      ? needs.resetAgentSession?.(conversationId)
      : known && forgetInRuntime(needs, sessionRef, known, { conversationId, messageId });
  if (isBusy && utterances.findLast(startsUserTurn)?.id === messageId) {
    await orchestrator.stop(conversationId);
    // What there was of the answer doesn't name the chat.
    await conversations.update(conversationId, { title });
  }
  await forgetInWorkFolder(needs, conversationId, deleted);
  // The next message must not bring back what was taken out. A service that doesn't answer keeps nobody waiting.
  await Promise.race([forgotten, wait(LONGEST_WAIT_MS, undefined, { ref: false })]);
  return { ok: true };
}

/**
 * The title and the last message that the list shows may be from it. Gives the title that is left. The list is on disk at
 * once: nobody can write again before the message is gone, and a crash brings nothing back.
 */
async function forgetInList(
  { conversations, transcripts }: DeleteMessageNeeds,
  id: string,
  deleted: Utterance,
): Promise<string> {
  const conversation = await conversations.get(id);
  if (!conversation) return '';
  const { lastMessagePreview, renamed, title } = conversation;
  const others = transcripts.getTranscript(transcriptRefOf(conversation)).filter((line) => line.id !== deleted.id);
  const left = withoutTimelineEntries(others);
  const isTitle = !renamed && title !== '' && title === deriveTitle(deleted.content).title;
  const isPreview = lastMessagePreview !== '' && lastMessagePreview === previewOf(deleted.content);
  const firstQuestion = left.find(startsUserTurn)?.content ?? '';
  const titleLeft = isTitle ? deriveTitle(firstQuestion).title || t('新对话') : title;
  const updated = conversations.update(id, {
    title: titleLeft,
    ...(isPreview && { lastMessagePreview: previewOf(left.at(-1)?.content ?? '') }),
  });
  flushCoalescedWritesSync();
  conversations.forgetCopies(id);
  await updated;
  return titleLeft;
}

/** A message that was too long for the model lies there as a file, and maybe what was told again with a later one. */
export async function forgetInWorkFolder(
  { forgetInputFiles, log }: Pick<DeleteMessageNeeds, 'forgetInputFiles' | 'log'>,
  conversationId: string,
  deleted: Utterance,
): Promise<void> {
  const message = modelFacingContent(deleted);
  const isMeant = (name: string, content: string) => name.startsWith(CONTEXT_LABEL) || content.endsWith(message);
  try {
    await forgetInputFiles(conversationId, isMeant);
  } catch (error) {
    log.warn('conversation', '[delete] 工作文件夹里的副本没有删掉', { conversationId, error: messageOf(error) });
  }
}

/**
 * Where the agent's own history has the message: nothing when it never got it there, "session" when the message can't be
 * taken out alone.
 */
export function agentKnowledgeOf(
  utterances: readonly Utterance[],
  messageId: string,
): MessageToDelete | 'session' | undefined {
  const position = utterances.findIndex(({ id }) => id === messageId);
  const message = utterances[position];
  if (!message || message.kind === 'system') return undefined;
  const start = utterances.findLastIndex((utterance, index) => index <= position && startsUserTurn(utterance));
  // This turn's message, or a later one, told earlier turns again.
  if (utterances.slice(Math.max(start, 0)).some(({ meta }) => meta?.hasHistory)) return 'session';
  if (isOwnReply(message)) return 'session';
  const trigger = utterances[start];
  if (!trigger || isLocalTurn(utterances, start)) return undefined;
  // What was added to a turn, and what a later message may have told again.
  if (message.kind === 'interjection' || mayBeUnread(turnAt(utterances, start))) return 'session';
  // Other later replies of a turn are the desktop's own.
  if (position > start && utterances.slice(start + 1, position).some(isAgentReply)) return undefined;
  const turnId = turnIdOf(utterances, start);
  const part = position === start ? 'turn' : 'assistant';
  return turnId ? { turnId, part, expectText: modelFacingContent(trigger) } : 'session';
}

function warnOfRead(conversationId: string): void {
  broadcast('CONVERSATION_WARNING', {
    conversationId,
    speakerName: t('系统'),
    code: 'ADDITION_READ',
    message: t('AI 已经读到这条补充，这一轮可能还会照它做，之后就会忘掉'),
  });
}

async function forgetInRuntime(
  needs: DeleteMessageNeeds,
  sessionId: string,
  message: MessageToDelete,
  ids: { readonly conversationId: string; readonly messageId: string },
): Promise<void> {
  const answer = await deleteSessionMessage(needs, sessionId, message);
  const reason = answer.ok ? !answer.data.ok && (answer.data.reason ?? 'error') : answer.reason;
  // It has no such session.
  if (!reason || reason === 'not-found') return;
  if (reason !== 'unsupported') {
    needs.log.warn('conversation', '[delete] 运行时那份消息没删掉', { ...ids, part: message.part, reason });
  }
  await needs.resetAgentSession?.(ids.conversationId);
}
