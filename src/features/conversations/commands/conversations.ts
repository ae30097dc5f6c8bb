// What a page does with whole conversations: begin one, open it, name it, mark it as read, delete it.

import { CodedError } from '../../../base/codedError.ts';
import { messageOf } from '../../../base/errors/messageOf.ts';
import type { Log } from '../../../base/log/log.ts';
import { type Loose, list, present, record, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { OpenedConversation } from '../../../bridge/requests/conversations.ts';
import type { Sent } from '../../../bridge/requests/index.ts';
import { type Conversation, GENERAL_ASSISTANT, transcriptRefOf } from '../conversation.ts';
import type { ConversationStore } from '../conversationStore.ts';
import type { LoadedRole } from '../roles/catalogue.ts';
import type { TasksAtWork } from '../tasksAtWork.ts';
import type { TranscriptPage, TranscriptPageRequest } from '../transcripts/pages.ts';
import type { TranscriptStore } from '../transcripts/transcriptStore.ts';
import type { ConversationOrchestrator } from '../turns/orchestrator.ts';
import type { Steering } from '../turns/steering/steering.ts';
import type { ConversationEvents } from '../turns/windows/conversationEvents.ts';
import type { ToolCallStream } from '../turns/windows/toolCallStream.ts';
import { removeTraces, type TracesNeeds } from './traces.ts';

/**
 * Applies when the page asks for no number of its own.
 */
const PAGE_SIZE = 50;
const MAX_TITLE = 200;

/**
 * Extends TracesNeeds so that deleteChat can hand the same object on to removeTraces.
 */
export interface ConversationNeeds extends TracesNeeds {
  readonly conversations: Pick<ConversationStore, 'create' | 'delete' | 'forgetPurged' | 'get' | 'update'>;
  readonly transcripts: Pick<TranscriptStore, 'readPage'>;
  readonly toolCalls: Pick<ToolCallStream, 'liveToolOutput'>;
  readonly orchestrator: Pick<ConversationOrchestrator, 'isBusy' | 'stop'>;
  readonly steering: Pick<Steering, 'waitingLines'>;
  readonly events: Pick<ConversationEvents, 'track'>;
  /** With all that belongs to the task, its chat too. Without its task, a chat would get a new one at the next start. */
  readonly deleteTask?: (taskId: string) => Promise<unknown>;
  /** Makes a task for them to talk about. Gives the id of its chat. */
  readonly createGroup?: (name: string, members: readonly string[]) => Promise<string>;
  readonly resolveRoleById?: (roleId: string) => Pick<LoadedRole, 'name'>;
  /** The user has opened a conversation in which there was something new. */
  readonly catchUpOnEnter?: (conversation: Conversation) => unknown;
  readonly log: Log;
}

/** The first message names a chat with one employee. A group is named by its members. */
export async function createConversation(
  { conversations, createGroup, resolveRoleById }: ConversationNeeds,
  { members, purpose, title }: Sent<'CONVERSATION_CREATE'>,
): Promise<Conversation> {
  // Empty ids and duplicates go before counting: ['a', 'a', ''] leaves one id and makes a single
  // chat, not a group.
  const roleIds = [...new Set(list(members).map((member) => text(member)))].filter(Boolean);
  const [roleId = GENERAL_ASSISTANT] = roleIds;
  // Where createGroup is missing, several members still give a single chat, with the first of
  // them.
  if (roleIds.length > 1 && createGroup) {
    const names = roleIds.map((id) => resolveRoleById?.(id).name ?? id);
    // An id stands in for the name when no resolver was given.
    const groupId = await createGroup(cleanTitle(title) || names.join(t('、')), roleIds);
    // The group is made elsewhere and only its id comes back, so this update also serves to get
    // the conversation itself. With no purpose to store, the change is empty.
    return existing(await conversations.update(groupId, purpose === 'prompt' ? { purpose } : {}));
  }
  const { id } = await conversations.create({
    kind: 'single',
    members: [roleId],
    title: cleanTitle(title) || t('新对话'),
  });
  // The id is known only once the chat has been created, so pointing sessionRef at it takes a
  // second write.
  return existing(await conversations.update(id, { sessionRef: id }));
}

export async function openConversation(
  needs: ConversationNeeds & { readonly tasksAtWork: () => Pick<TasksAtWork, 'withRealData'> | undefined },
  payload: Sent<'CONVERSATION_OPEN'>,
): Promise<OpenedConversation> {
  const { conversations, events, transcripts, tasksAtWork, toolCalls, orchestrator, steering } = needs;
  const conversationId = text(payload.conversationId);
  const conversation = existing(await conversations.get(conversationId));
  // The default comes first and is overwritten by a limit from the page. This relies on present
  // dropping undefined fields: a spread limit of undefined would wipe out PAGE_SIZE.
  const request = { limit: PAGE_SIZE, ...pageRequest(record(payload.page)) };
  const liveOutput = (toolUseId: string) => toolCalls.liveToolOutput(conversationId, toolUseId);
  // A request with a limit is always answered with a page.
  const page = (await transcripts.readPage(transcriptRefOf(conversation), request, { liveOutput })) as TranscriptPage;
  // Without task runs the utterances stay as they were read.
  const utterances = (await tasksAtWork()?.withRealData(page.utterances)) ?? page.utterances;
  const busy = await orchestrator.isBusy(conversationId);
  const { forms = [] } = events.track(conversationId);
  // utterances has to come after the spread of page, which holds a field of the same name, or the
  // replaced lines would be lost.
  return { conversation, busy, waiting: steering.waitingLines(conversationId), forms, ...page, utterances };
}

/**
 * An empty id counts as not given, and a limit that is not a number is ignored rather than
 * converted.
 */
const pageRequest = ({ beforeId, limit, toolUseId }: Loose): TranscriptPageRequest =>
  present({
    beforeId: text(beforeId) || undefined,
    toolUseId: text(toolUseId) || undefined,
    limit: typeof limit === 'number' ? limit : undefined,
  });

export async function renameConversation(
  { conversations }: ConversationNeeds,
  { conversationId, title: wanted }: Sent<'CONVERSATION_RENAME'>,
): Promise<Conversation> {
  // Both checks look at the cleaned title, so blanks alone count as empty, and exactly 200
  // characters still pass.
  const title = cleanTitle(wanted);
  if (title === '') throw new CodedError('INVALID_TITLE', t('标题不能为空'));
  if (title.length > MAX_TITLE) {
    throw new CodedError('INVALID_TITLE', t('标题太长（最多 {max} 字）', { max: MAX_TITLE }));
  }
  // renamed is stored with the title, which keeps a name the user chose apart from one that was
  // given automatically.
  return existing(await conversations.update(text(conversationId), { title, renamed: true }));
}

export async function markConversationRead(
  { catchUpOnEnter, conversations }: ConversationNeeds,
  { conversationId }: Sent<'CONVERSATION_MARK_READ'>,
) {
  const conversation = await conversations.get(text(conversationId));
  // Only a chat with something unread is written and caught up on, so marking it again does
  // nothing. An unknown id is no error either: the answer is ok in any case.
  if (conversation && conversation.unreadCount > 0) {
    await conversations.update(conversation.id, { unreadCount: 0 });
    // Gets the conversation as fetched before the count was reset.
    catchUpOnEnter?.(conversation);
  }
  return { ok: true } as const;
}

/** Together with its messages, here and in the agent's memory, and with its task. */
export async function deleteConversation(needs: ConversationNeeds, { conversationId }: Sent<'CONVERSATION_DELETE'>) {
  const { conversations, deleteTask } = needs;
  // For an unknown id all three fields are undefined, both steps below are skipped and the answer
  // is still ok, so deleting twice does no harm.
  const { id, kind, taskId } = (await conversations.get(text(conversationId))) ?? {};
  if (kind === 'task' && taskId) await deleteTask?.(taskId);
  // Deleting the task may have removed its chat already. deleteChat looks the chat up afresh and
  // returns false in that case, which is ignored here.
  if (id) await deleteChat(needs, id);
  return { ok: true } as const;
}

/** The conversation alone. False when there is none. */
export async function deleteChat(needs: ConversationNeeds, conversationId: string): Promise<boolean> {
  const { conversations } = needs;
  const conversation = await conversations.get(conversationId);
  if (!conversation) return false;
  // The chat leaves the store first, then its turn is stopped, and the traces go last, so that a
  // turn still at work is told to stop before they are removed. removeTraces gets the object
  // loaded above, because the store can no longer supply it.
  await conversations.delete(conversation.id);
  await stopTurn(needs, conversation.id);
  await removeTraces(conversation, needs);
  return true;
}

/** Of a conversation that leaves the list. Never fails. */
async function stopTurn({ orchestrator, log }: ConversationNeeds, conversationId: string): Promise<void> {
  // The error is logged and swallowed, because deleteChat still has to remove the traces after
  // this.
  try {
    const { stoppedTurn } = await orchestrator.stop(conversationId);
    if (stoppedTurn) log.info('conversation', '[archive] 归档对话时已终止在飞回合', { conversationId });
  } catch (error) {
    log.warn('conversation', '[archive] 归档后停回合失败（可能本来就没在跑）', { error: messageOf(error) });
  }
}

/**
 * A run of tabs and line breaks becomes one space, so 'a\r\n\tb' gives 'a b'. Several plain spaces
 * in the middle stay as they are.
 */
const cleanTitle = (title: unknown): string =>
  text(title)
    .replace(/[\t\r\n]+/g, ' ')
    .trim();

/**
 * Turns a lookup that found nothing into CONVERSATION_NOT_FOUND, for callers that cannot go on
 * without the conversation. Marking as read and deleting do not use it, since a missing chat is
 * fine there.
 */
export function existing(conversation: Conversation | undefined): Conversation {
  if (conversation) return conversation;
  throw new CodedError('CONVERSATION_NOT_FOUND', t('对话不存在或已删除'));
}
