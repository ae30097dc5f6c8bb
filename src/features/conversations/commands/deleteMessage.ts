// Takes one message out of a conversation, and out of the agent's memory of it.

import { setTimeout as wait } from 'node:timers/promises';
import { audit } from '../../../base/log/auditTrail.ts';
import type { Log } from '../../../base/log/log.ts';
import { text } from '../../../base/loose.ts';
import type { Sent } from '../../../bridge/requests/index.ts';
import {
  type ControlEndpoint,
  deleteSessionMessage,
  type MessageToDelete,
} from '../../../core/engines/worker/controls.ts';
import type { ConversationStore } from '../conversationStore.ts';
import type { TranscriptStore } from '../transcripts/transcriptStore.ts';
import { startsUserTurn, type Utterance } from '../transcripts/utterance.ts';
import { countAgentTurns, isAgentReply, isLocalTurn, modelFacingContent } from '../turns/message/replay.ts';

const LONGEST_WAIT_MS = 3000;

export interface DeleteMessageNeeds extends ControlEndpoint {
  readonly conversations: Pick<ConversationStore, 'get'>;
  readonly transcripts: Pick<TranscriptStore, 'deleteUtterance' | 'getTranscript' | 'readTranscript'>;
  /** Makes the agent forget a session. */
  readonly resetAgentSession?: (sessionId: string) => Promise<unknown>;
  readonly log: Log;
}

export async function deleteMessage(
  needs: DeleteMessageNeeds,
  payload: Sent<'CONVERSATION_DELETE_MESSAGE'>,
): Promise<{ readonly ok: boolean }> {
  const { conversations, transcripts } = needs;
  const conversationId = text(payload.conversationId);
  const messageId = text(payload.messageId);
  const conversation = await conversations.get(conversationId);
  if (!messageId || !conversation?.sessionRef) return { ok: false };
  const { kind, sessionRef } = conversation;
  await transcripts.readTranscript(sessionRef);
  const utterances = transcripts.getTranscript(sessionRef);
  const isUsers = utterances.some(({ id, speakerId }) => id === messageId && speakerId === 'user');
  const remembered = runtimeTurnOfMessage(utterances, messageId);
  if (!transcripts.deleteUtterance(sessionRef, messageId)) return { ok: false };
  audit({
    actor: 'user',
    source: 'conversation',
    action: '删除单条消息',
    result: 'ok',
    subject: messageId,
    sessionId: conversationId,
  });
  if (kind !== 'single') return { ok: true };
  const forgotten = remembered
    ? forgetInRuntime(needs, sessionRef, remembered, { conversationId, messageId })
    : // What the agent got during a turn, or along with a later message, can't be taken out alone.
      isUsers && needs.resetAgentSession?.(sessionRef);
  // The next message must not bring back what was taken out. A service that doesn't answer keeps nobody waiting.
  await Promise.race([forgotten, wait(LONGEST_WAIT_MS, undefined, { ref: false })]);
  return { ok: true };
}

/** Where the agent's own history has the message; nothing when it never got it there. */
export function runtimeTurnOfMessage(utterances: readonly Utterance[], messageId: string): MessageToDelete | undefined {
  const position = utterances.findIndex(({ id }) => id === messageId);
  const message = utterances[position];
  if (!message || !(startsUserTurn(message) || isAgentReply(message))) return undefined;
  const start = utterances.findLastIndex((utterance, index) => index <= position && startsUserTurn(utterance));
  const trigger = utterances[start];
  if (!trigger || isLocalTurn(utterances, start)) return undefined;
  // Later replies of a turn are the desktop's own.
  if (utterances.slice(start + 1, position).some(isAgentReply)) return undefined;
  return {
    userTurn: countAgentTurns(utterances, start),
    part: position === start ? 'turn' : 'assistant',
    expectText: modelFacingContent(trigger),
  };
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
  await needs.resetAgentSession?.(sessionId);
}
