// Binds what pages ask of conversations, their messages and their employees to the functions that do it.

import { CodedError } from '../../../base/codedError.ts';
import { record, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import { IPC_CHANNELS } from '../../../bridge/channels/index.ts';
import type { Registrar } from '../../../bridge/handlers.ts';
import type { ConversationStore } from '../conversationStore.ts';
import { listExperts } from '../roles/expertCommands.ts';
import type { TranscriptStore } from '../transcripts/transcriptStore.ts';
import type { ConversationOrchestrator } from '../turns/orchestrator.ts';
import type { StreamPushes } from '../turns/windows/streamPushes.ts';
import { cancelTarget } from './control.ts';
import {
  type ConversationNeeds,
  createConversation,
  deleteConversation,
  markConversationRead,
  openConversation,
  renameConversation,
} from './conversations.ts';
import { type DeleteMessageNeeds, deleteMessage } from './deleteMessage.ts';
import { getConversationMode, type ModeNeeds, setConversationMode } from './permissionMode.ts';
import { respondConversationPermission, type VerdictNeeds } from './permissionVerdict.ts';
import { MessageSending, type MessageSendingNeeds, requireSignIn } from './send.ts';
import { type TrustNeeds, trustInstructions } from './trustInstructions.ts';

export interface ConversationHandlersNeeds
  extends Omit<
    ConversationNeeds & DeleteMessageNeeds & MessageSendingNeeds & ModeNeeds & TrustNeeds & VerdictNeeds,
    'conversations'
  > {
  readonly conversations: ConversationStore;
  readonly transcripts: TranscriptStore;
  readonly orchestrator: ConversationOrchestrator;
  readonly pushes: StreamPushes;
}

export function registerConversationHandlers(registrar: Registrar, needs: ConversationHandlersNeeds): void {
  const { conversations, orchestrator, pushes } = needs;
  const messages = new MessageSending(needs);
  const answers: Partial<Record<keyof typeof IPC_CHANNELS, (payload: unknown) => unknown>> = {
    CONVERSATION_LIST: () => conversations.list(),
    CONVERSATION_CREATE: (payload) => createConversation(needs, payload),
    CONVERSATION_OPEN: (payload) => openConversation(needs, payload),
    CONVERSATION_RENAME: (payload) => renameConversation(needs, payload),
    CONVERSATION_MARK_READ: (payload) => markConversationRead(needs, payload),
    CONVERSATION_DELETE: (payload) => deleteConversation(needs, payload),
    CONVERSATION_RESTORE: async (id) => {
      if (text(id) === '') throw new CodedError('INVALID_PAYLOAD', t('CONVERSATION_RESTORE: id 必填'));
      await conversations.restore(text(id));
      return { ok: true };
    },
    CONVERSATION_SEND_MESSAGE: (payload) => messages.send(payload),
    CONVERSATION_DELETE_MESSAGE: (payload) => deleteMessage(needs, payload),
    CONVERSATION_PERMISSION_RESPOND: (payload) => respondConversationPermission(needs, payload),
    CONVERSATION_MODE_GET: (payload) => getConversationMode(needs, payload),
    CONVERSATION_MODE_SET: (payload) => setConversationMode(needs, payload),
    CONVERSATION_RESYNC: (payload) => {
      pushes.resyncTurn(text(record(payload).conversationId));
      return { ok: true };
    },
    CONVERSATION_STEER: (payload) => {
      // An idle conversation answers it like any message.
      requireSignIn(needs.authState);
      const { conversationId, text: addition } = record(payload);
      if (typeof addition !== 'string') throw new CodedError('INVALID_PAYLOAD', t('补充内容必须是文字'));
      return orchestrator.steer(text(conversationId), addition);
    },
    PROJECT_INSTRUCTIONS_TRUST: (payload) => trustInstructions(needs, payload),
    CONTROL_CANCEL: (target) => cancelTarget(needs, target),
    EXPERT_LIST: listExperts,
  };
  for (const [channel, answer] of Object.entries(answers)) {
    registrar.handle(IPC_CHANNELS[channel as keyof typeof answers], (_from, payload) => answer(payload));
  }
}
