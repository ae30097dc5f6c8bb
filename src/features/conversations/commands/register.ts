// Binds what pages ask of conversations and their messages to the functions that do it.

import { CodedError } from '../../../base/codedError.ts';
import { text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { Registrar } from '../../../bridge/handlers.ts';
import type { ConversationStore } from '../conversationStore.ts';
import type { TranscriptStore } from '../transcripts/transcriptStore.ts';
import type { ConversationOrchestrator } from '../turns/orchestrator.ts';
import type { Answers } from '../turns/questions/answers.ts';
import type { StreamPushes } from '../turns/windows/streamPushes.ts';
import { type ControlNeeds, registerControlHandlers } from './control.ts';
import {
  type ConversationNeeds,
  createConversation,
  deleteConversation,
  markConversationRead,
  openConversation,
  renameConversation,
} from './conversations.ts';
import { type DeleteMessageNeeds, deleteMessage } from './deleteMessage.ts';
import { controlSubagent, respondClarify, respondElicitation } from './duringTurn.ts';
import { type ExportNeeds, exportMarkdown } from './exportMarkdown.ts';
import { getConversationMode, type ModeNeeds, setConversationMode } from './permissionMode.ts';
import { respondConversationPermission, type VerdictNeeds } from './permissionVerdict.ts';
import { searchConversations } from './search.ts';
import { MessageSending, type MessageSendingNeeds, requireSignIn } from './send.ts';
import { getConversationThinking, setConversationThinking, type ThinkingNeeds } from './thinking.ts';
import { type TrustNeeds, trustInstructions } from './trustInstructions.ts';

/**
 * Each command states its own needs, often with just a few methods of a store. Their intersection
 * lets one object be handed to every command; `conversations` is taken out of it and declared
 * again below as the whole store.
 */
export interface ConversationHandlersNeeds
  extends Omit<
    ConversationNeeds &
      ControlNeeds &
      DeleteMessageNeeds &
      ExportNeeds &
      MessageSendingNeeds &
      ModeNeeds &
      ThinkingNeeds &
      TrustNeeds &
      VerdictNeeds,
    'conversations'
  > {
  /**
   * The full store, since the list and restore handlers call it directly while other commands see
   * only the methods they pick.
   */
  readonly conversations: ConversationStore;
  readonly transcripts: TranscriptStore;
  readonly orchestrator: ConversationOrchestrator;
  readonly pushes: StreamPushes;
  readonly answers: Pick<Answers, 'controlSubagent' | 'respondClarify' | 'respondElicitation'>;
}

/**
 * Most handlers are thin: they pass the payload on unchecked, and the command behind them reads
 * and validates it. Checks that stand here belong to requests that go straight to a store, the
 * pushes or the orchestrator.
 */
export function registerConversationHandlers(registrar: Registrar, needs: ConversationHandlersNeeds): void {
  const { handle } = registrar;
  const { conversations, orchestrator, pushes } = needs;
  // One instance serves all sends of this registration, so whatever it keeps between messages is
  // shared by the conversations.
  const messages = new MessageSending(needs);
  registerControlHandlers(registrar, needs);

  handle('CONVERSATION_LIST', () => conversations.list());
  handle('CONVERSATION_CREATE', (payload) => createConversation(needs, payload));
  handle('CONVERSATION_OPEN', (payload) => openConversation(needs, payload));
  handle('CONVERSATION_RENAME', (payload) => renameConversation(needs, payload));
  handle('CONVERSATION_MARK_READ', (payload) => markConversationRead(needs, payload));
  handle('CONVERSATION_DELETE', (payload) => deleteConversation(needs, payload));
  // The payload is the id itself, not an object with an id in it. The answer waits until the store
  // has restored the conversation; a failure there reaches the caller as a rejection.
  handle('CONVERSATION_RESTORE', async (id) => {
    if (text(id) === '') throw new CodedError('INVALID_PAYLOAD', t('CONVERSATION_RESTORE: id 必填'));
    await conversations.restore(text(id));
    return { ok: true };
  });

  handle('CONVERSATION_SEARCH', (payload) => searchConversations(needs, payload));
  handle('CONVERSATION_EXPORT_MARKDOWN', (payload) => exportMarkdown(needs, payload));

  // Called through the instance, so that send keeps its `this`; handing over the bare method would
  // lose it.
  handle('CONVERSATION_SEND_MESSAGE', (payload) => messages.send(payload));
  handle('CONVERSATION_DELETE_MESSAGE', (payload) => deleteMessage(needs, payload));
  // The command asks the approval gate first and turns to the orchestrator only when the gate
  // doesn't hold the request, so it needs both from `needs`.
  handle('CONVERSATION_PERMISSION_RESPOND', (payload) => respondConversationPermission(needs, payload));
  handle('CONVERSATION_ELICITATION_RESPOND', (payload) => respondElicitation(needs, payload));
  handle('CONVERSATION_CLARIFY_RESPOND', (payload) => {
    // An answer that comes too late is a message.
    requireSignIn(needs.authState);
    return respondClarify(needs, payload);
  });
  handle('CONVERSATION_SUBAGENT_CONTROL', (payload) => controlSubagent(needs, payload));
  // Answers ok as soon as resyncTurn returns; nothing it may return is passed on to the page.
  handle('CONVERSATION_RESYNC', ({ conversationId }) => {
    pushes.resyncTurn(text(conversationId));
    return { ok: true };
  });
  // The field `text` is renamed because the imported helper of that name is called on the
  // conversation's id below.
  handle('CONVERSATION_STEER', ({ conversationId, text: addition }) => {
    // An idle conversation answers it like any message.
    requireSignIn(needs.authState);
    // Checked by type instead of being converted, so a number or a missing field is refused. An
    // empty string passes and is left to steer.
    if (typeof addition !== 'string') throw new CodedError('INVALID_PAYLOAD', t('补充内容必须是文字'));
    return orchestrator.steer(text(conversationId), addition);
  });

  // Reading the mode doesn't look the conversation up, so a page can ask for one that is yet to
  // begin. Setting it fetches the conversation first.
  handle('CONVERSATION_MODE_GET', (payload) => getConversationMode(needs, payload));
  handle('CONVERSATION_MODE_SET', (payload) => setConversationMode(needs, payload));
  handle('CONVERSATION_THINKING_GET', (payload) => getConversationThinking(needs, payload));
  handle('CONVERSATION_THINKING_SET', (payload) => setConversationThinking(needs, payload));
  handle('PROJECT_INSTRUCTIONS_TRUST', (payload) => trustInstructions(needs, payload));
}
