// The active account's list of conversations and the only way to change it. A change shows at once and goes to every
// window. Adding, replacing and deleting settle after the write; a new status or last message doesn't hold up its turn.

import { randomUUID } from 'node:crypto';
import { CodedError } from '../../base/codedError.ts';
import { hasPendingWrite } from '../../base/files/coalescedWrite.ts';
import type { Log } from '../../base/log/log.ts';
import { t } from '../../base/texts/translate.ts';
import { broadcast } from '../../bridge/pushes.ts';
import type { AccountScope } from '../../core/accounts/accountScope.ts';
import {
  type Conversation,
  type ConversationOrigin,
  type ConversationStatus,
  previewOf,
  transcriptRefOf,
} from './conversation.ts';
import { ConversationFile, type PurgedConversation } from './conversationFile.ts';
import { greeting, greetingTranslator, isDefaultChat, isGreetingOnly, newDefaultChat } from './defaultChat.ts';
import { rescueChats } from './rescuedChats.ts';
import { taskNavigator, type WorkspaceTasks } from './taskConversations.ts';
import { deriveTitle, isDefaultTitle } from './titles.ts';
import type { TranscriptStore } from './transcripts/transcriptStore.ts';
import type { UnreadBadge } from './unreadBadge.ts';

/** So long a creator may take to complete its record, or somebody to begin to write. */
const ORPHAN_AGE_MS = 5 * 60_000;
const MAX_EPHEMERAL_PURPOSE = 64;

export interface NewConversation {
  readonly kind: Conversation['kind'];
  readonly members: readonly string[];
  readonly title?: string;
  readonly taskId?: string;
  readonly connectorIds?: readonly string[];
  readonly initialMessage?: string;
  readonly navigateTo?: string;
  readonly purpose?: string;
  readonly ephemeral?: boolean;
  readonly ephemeralPurpose?: string;
  readonly origin?: ConversationOrigin;
  /** Empty or null means none; absent means the active one. */
  readonly workFolderId?: string | null;
}

export interface ConversationStoreNeeds {
  readonly scope: Pick<AccountScope, 'accountPath'>;
  readonly transcripts: Pick<TranscriptStore, 'appendUtterance' | 'chatIds' | 'getNewest' | 'getTranscript'>;
  readonly badge: UnreadBadge;
  readonly log: Log;
  readonly now?: () => number;
  readonly workFolders?: {
    get(id: string): Promise<{ readonly id: string } | undefined>;
    getActive(): Promise<{ readonly id: string } | undefined>;
  };
  readonly tasks?: Pick<WorkspaceTasks, 'listWorkspaces' | 'isDynamicWorkflowTask' | 'superTaskLocation'>;
}

export class ConversationStore {
  readonly #needs: ConversationStoreNeeds;
  readonly #now: () => number;
  /** By path: that of the active account, and others that still wait to be written. */
  readonly #files = new Map<string, ConversationFile>();

  constructor(needs: ConversationStoreNeeds) {
    this.#needs = needs;
    this.#now = needs.now ?? Date.now;
  }

  /** Newest first. */
  async list({ includeEphemeral = false } = {}): Promise<readonly Conversation[]> {
    const file = this.#current();
    const orphans = file.all().filter((conversation) => isOrphan(conversation, this.#now()));
    if (orphans.length > 0) await this.#remove(file, orphans);
    return file
      .all()
      .filter(({ ephemeral }) => includeEphemeral || !ephemeral)
      .sort(byNewest)
      .map(greetingTranslator())
      .map(taskNavigator(this.#needs.tasks));
  }

  async get(id: string | undefined): Promise<Conversation | undefined> {
    return id ? this.#current().get(id) : undefined;
  }

  /** Milliseconds since 1970. */
  beganAt(id: string): number | undefined {
    const conversation = this.#current().get(id);
    return Date.parse(conversation?.createdAt ?? '') || undefined;
  }

  async findByTaskId(taskId: string): Promise<Conversation | undefined> {
    return this.#current().find((conversation) => conversation.taskId === taskId);
  }

  async findByGatewaySession(gatewaySessionId: string): Promise<Conversation | undefined> {
    return this.#current().find(({ origin }) => origin?.gatewaySessionId === gatewaySessionId);
  }

  /** The creator completes the record, `sessionRef` for one, and hands it to `upsert`, which waits for the write. */
  async create(wanted: NewConversation): Promise<Conversation> {
    const workFolderId = await this.#workFolderFor(wanted.workFolderId);
    const { kind, members, taskId, connectorIds, navigateTo, purpose, ephemeral, ephemeralPurpose, origin } = wanted;
    const isTemporary = ephemeral === true;
    const time = this.#time();
    const conversation: Conversation = {
      id: `conv-${randomUUID()}`,
      kind,
      members: [...members],
      ...(connectorIds && { connectorIds: [...connectorIds] }),
      sessionRef: '',
      ...(taskId && { taskId }),
      title: wanted.title ?? (kind === 'single' ? (members[0] ?? t('单聊')) : t('新任务群')),
      status: 'active',
      unreadCount: 0,
      lastMessageAt: time,
      lastMessagePreview: previewOf(wanted.initialMessage ?? ''),
      createdAt: time,
      ...(navigateTo && { navigateTo }),
      ...(purpose && { purpose }),
      ...(isTemporary && { ephemeral: true }),
      ...(isTemporary && ephemeralPurpose && { ephemeralPurpose: ephemeralPurpose.slice(0, MAX_EPHEMERAL_PURPOSE) }),
      ...(origin && { origin: { ...origin } }),
      ...(workFolderId && { workFolderId }),
    };
    void this.#put(this.#current(), conversation);
    return conversation;
  }

  /** For the start: chats that were only opened, and in which nobody ever wrote, go. */
  async removeUnused(): Promise<void> {
    const { transcripts } = this.#needs;
    const file = this.#current();
    const linesOf = (conversation: Conversation) => transcripts.getNewest(transcriptRefOf(conversation)).length;
    const unused = file
      .all()
      .filter((conversation) => isUnused(conversation, this.#now()) && linesOf(conversation) === 0);
    // Data from another computer brings a second greeting along.
    const greetings = file.all().filter((conversation) => isGreetingOnly(conversation) && linesOf(conversation) <= 1);
    for (const conversation of greetings.slice(1)) file.purge(conversation);
    const gone = [...unused, ...greetings.slice(1)];
    if (gone.length > 0) await this.#remove(file, gone);
  }

  /** A list without a chat with the general assistant gets one that says hello. */
  async seedDefaultIfNeeded(): Promise<Conversation | undefined> {
    const file = this.#current();
    // In a list that can't be read now it may be there.
    if (!file.read()) return undefined;
    const wasSeeded = file.seededDefault;
    file.seededDefault = true;
    if (file.find(isDefaultChat)) {
      if (!wasSeeded) await file.save();
      return undefined;
    }
    const conversation = newDefaultChat(this.#time());
    try {
      this.#needs.transcripts.appendUtterance(conversation.sessionRef, greeting());
    } catch {
      // The chat works without its greeting.
    }
    await this.#put(file, conversation);
    return conversation;
  }

  /** The list shows this message as the last one. The first real message names the chat. */
  async appendMessage(id: string, message: string, incrementUnread = true): Promise<void> {
    const file = this.#current();
    const conversation = file.get(id);
    if (!conversation) return;
    const { title, renamed, members, ephemeral, origin, unreadCount } = conversation;
    const isUnread = incrementUnread && !ephemeral && !origin;
    void this.#put(file, {
      ...conversation,
      lastMessageAt: this.#time(),
      lastMessagePreview: previewOf(message),
      title: (!renamed && isDefaultTitle(title, members[0]) && deriveTitle(message).title) || title,
      unreadCount: unreadCount + (isUnread ? 1 : 0),
    });
  }

  /** Replaces the record with this id, or adds it. */
  async upsert(conversation: Conversation): Promise<void> {
    await this.#put(this.#current(), conversation);
  }

  /** Changes these fields of the record as it stands now. Nothing for an unknown id. */
  async update(id: string, fields: Partial<Omit<Conversation, 'id'>>): Promise<Conversation | undefined> {
    const file = this.#current();
    const conversation = file.get(id);
    if (!conversation) return undefined;
    const updated = { ...conversation, ...fields };
    await this.#put(file, updated);
    return updated;
  }

  /** For a message that is about to be deleted: nothing but the list itself may still tell of it. */
  forgetCopies(id: string): void {
    this.#current().removeCopies(id);
  }

  async setStatus(id: string, status: ConversationStatus): Promise<void> {
    const file = this.#current();
    const conversation = file.get(id);
    if (conversation) void this.#put(file, { ...conversation, status });
  }

  /** Brings an archived conversation back. */
  async restore(id: string): Promise<void> {
    if (this.#current().get(id)?.status === 'archived') await this.setStatus(id, 'cooling');
  }

  /** What was removed tells whether its task goes too. */
  async delete(id: string): Promise<Pick<Conversation, 'kind' | 'taskId'> | undefined> {
    const file = this.#current();
    const conversation = file.get(id);
    if (!conversation) return undefined;
    if (isDefaultChat(conversation) && !file.find((other) => other.id !== id && isDefaultChat(other))) {
      throw new CodedError('LAST_DEFAULT_CHAT', t('这是你和通用助手的唯一一个对话，不能删除。请先和它另开一个对话'));
    }
    file.purge(conversation);
    await this.#remove(file, [conversation]);
    file.removeCopies(id);
    const { kind, taskId } = conversation;
    return { kind, taskId };
  }

  /** Conversations that are gone from the list since an earlier run, each told once: their traces may still be there. */
  drainPurged(): readonly PurgedConversation[] {
    return this.#current().drainPurged();
  }

  /** To be called once the traces of a deleted conversation are gone; until then the next start asks for it again. */
  forgetPurged(id: string): void {
    this.#current().forgetPurged(id);
  }

  /** The active account's list; after an `await` it may be another one. */
  #current(): ConversationFile {
    const path = this.#needs.scope.accountPath('conversations.json');
    const known = this.#files.get(path);
    if (known) return this.#read(known);
    for (const other of this.#files.keys()) if (!hasPendingWrite(other)) this.#files.delete(other);
    const file = new ConversationFile(path, this.#needs.log);
    this.#files.set(path, file);
    this.#read(file);
    this.#needs.badge.update(file.unread);
    return file;
  }

  /** A damaged list is put together again as well as it can be. */
  #read(file: ConversationFile): ConversationFile {
    file.read();
    const damage = file.drainDamage();
    if (!damage) return file;
    const isListed = (id: string) => file.get(id) !== undefined;
    const chats = rescueChats(damage, { transcripts: this.#needs.transcripts, isListed, time: this.#time() });
    for (const chat of chats) void this.#put(file, chat);
    return file;
  }

  async #put(file: ConversationFile, conversation: Conversation): Promise<void> {
    const isNew = !file.get(conversation.id);
    file.put(conversation);
    const written = file.save();
    const channel = isNew ? 'CONVERSATION_CREATED' : 'CONVERSATION_UPDATED';
    if (!conversation.ephemeral) broadcast(channel, conversation);
    this.#needs.badge.update(file.unread);
    await written;
  }

  async #remove(file: ConversationFile, conversations: readonly Conversation[]): Promise<void> {
    for (const { id } of conversations) file.remove(id);
    const written = file.save();
    for (const { id } of conversations) broadcast('CONVERSATION_UPDATED', { id, deleted: true });
    this.#needs.badge.update(file.unread);
    await written;
  }

  async #workFolderFor(wanted: string | null | undefined): Promise<string | undefined> {
    const { workFolders } = this.#needs;
    if (wanted === undefined) return (await workFolders?.getActive().catch(() => undefined))?.id;
    if (!wanted) return undefined;
    const folder = await workFolders?.get(wanted);
    if (!folder) throw new CodedError('WORK_FOLDER_NOT_FOUND', t('工作空间不存在'));
    return folder.id;
  }

  #time(): string {
    return new Date(this.#now()).toISOString();
  }
}

const byNewest = (one: Conversation, other: Conversation) =>
  Number(one.lastMessageAt < other.lastMessageAt) - Number(one.lastMessageAt > other.lastMessageAt);

const isUnused = ({ kind, createdAt, lastMessagePreview, origin, renamed }: Conversation, now: number): boolean =>
  kind === 'single' && lastMessagePreview === '' && !origin && !renamed && now - Date.parse(createdAt) > ORPHAN_AGE_MS;

function isOrphan({ kind, createdAt, lastMessagePreview, taskId, workflowId }: Conversation, now: number): boolean {
  if (kind === 'single' || now - Date.parse(createdAt) < ORPHAN_AGE_MS) return false;
  return kind !== 'task' || (lastMessagePreview.trim() === '' && !taskId && !workflowId);
}
