// One account's list of conversations in its file. Changes show at once and are written together a moment later. A damaged
// file is set aside; one that can't be read now is never written over: what is new is merged with it once it can be read.
// What was deleted stays in the file's margin until its traces are gone as well, whatever happens in between.

import { readdirSync, readFileSync, rmSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { BoundedMap } from '../../base/boundedMap.ts';
import { messageOf } from '../../base/errors/messageOf.ts';
import { writeFileCoalesced } from '../../base/files/coalescedWrite.ts';
import { parseJsonFile, quarantineCorruptFile } from '../../base/files/jsonFile.ts';
import { newRetryBudget, retryOnLock } from '../../base/files/lockRetry.ts';
import { TextBuffer } from '../../base/files/textBuffer.ts';
import type { Log } from '../../base/log/log.ts';
import { type Loose, list, number, record, text } from '../../base/loose.ts';
import { t } from '../../base/texts/translate.ts';
import { type Conversation, isConversationId, transcriptRefOf } from './conversation.ts';
import { conversationUnreadCount } from './unreadBadge.ts';

const SOURCE = 'conversationStore';
const MAX_PURGED = 500;

/** A conversation that is gone from the list. */
export type PurgedConversation = Pick<Conversation, 'id' | 'sessionRef' | 'ephemeral'>;

export interface Damage {
  readonly content: string;
  /** The name under which the file was set aside. */
  readonly copy: string;
}

export class ConversationFile {
  readonly path: string;
  readonly #log: Log;
  readonly #budget = newRetryBudget();
  /** In stored order. */
  readonly #conversations = new Map<string, Conversation>();
  /** Records never change, so each is put into words once. */
  readonly #texts = new WeakMap<Conversation, string>();
  readonly #buffer = new TextBuffer();
  #state: 'new' | 'read' | 'unreadable' = 'new';
  /** By id; their traces may still be there. */
  readonly #purged = new BoundedMap<string, PurgedConversation>(MAX_PURGED);
  /** Those that an earlier run left. */
  #leftovers: readonly PurgedConversation[] = [];
  #unread = 0;
  #damage: Damage | undefined;
  seededDefault = false;

  constructor(path: string, log: Log) {
    this.path = path;
    this.#log = log;
  }

  /** False while the file can't be read. Each call tries again. */
  read(): boolean {
    if (this.#state === 'read') return true;
    const before = this.#state;
    try {
      const content = retryOnLock(() => readFileSync(this.path, 'utf8'), { budget: this.#budget });
      this.#state = this.#take(content) ? 'read' : 'unreadable';
    } catch (error) {
      this.#state = (error as NodeJS.ErrnoException).code === 'ENOENT' ? 'read' : 'unreadable';
      if (this.#state === 'unreadable' && before !== 'unreadable') {
        const data = { path: this.path, error: messageOf(error) };
        this.#log.warn(SOURCE, 'read failed, will not overwrite this file in this session:', data);
      }
    }
    return this.#state === 'read';
  }

  /**
   * Whose traces an earlier run left behind: its temporary conversations, and deleted ones if it ended too early. Told
   * once. What a conversation of the list still reads is none of them.
   */
  drainPurged(): readonly PurgedConversation[] {
    const inUse = new Set(this.all().flatMap((conversation) => [conversation.id, transcriptRefOf(conversation)]));
    const leftovers = this.#leftovers.filter(({ id }) => !inUse.has(id));
    this.#leftovers = [];
    return leftovers;
  }

  /** What was wrong with the file when it was read. Told once. */
  drainDamage(): Damage | undefined {
    const damage = this.#damage;
    this.#damage = undefined;
    return damage;
  }

  /** Its traces are gone too. */
  forgetPurged(id: string): void {
    if (this.#purged.delete(id)) void this.save();
  }

  /** Every unread message of the list. */
  get unread(): number {
    return this.#unread;
  }

  all(): readonly Conversation[] {
    return [...this.#conversations.values()];
  }

  get(id: string): Conversation | undefined {
    return this.#conversations.get(id);
  }

  find(matches: (conversation: Conversation) => boolean): Conversation | undefined {
    return this.#conversations.values().find(matches);
  }

  put(conversation: Conversation): void {
    const previous = this.#conversations.get(conversation.id);
    this.#unread += conversationUnreadCount(conversation) - (previous ? conversationUnreadCount(previous) : 0);
    this.#conversations.set(conversation.id, conversation);
    this.#purged.delete(conversation.id);
  }

  remove(id: string): void {
    const removed = this.#conversations.get(id);
    if (removed) this.#unread -= conversationUnreadCount(removed);
    this.#conversations.delete(id);
  }

  /** Its traces are to go as well. */
  purge({ id, sessionRef, ephemeral }: PurgedConversation): void {
    this.#purged.set(id, { id, sessionRef, ...(ephemeral && { ephemeral }) });
  }

  /** Copies of a damaged list go when something of this conversation was deleted that they may tell. */
  removeCopies(id: string): void {
    const folder = dirname(this.path);
    try {
      const copies = readdirSync(folder).filter((name) => name.startsWith(`${basename(this.path)}.corrupt-`));
      for (const copy of copies.map((name) => join(folder, name))) {
        if (readFileSync(copy, 'utf8').includes(id)) rmSync(copy, { force: true });
      }
    } catch (error) {
      this.#log.warn(SOURCE, 'a copy of the damaged list could not be removed:', { error: messageOf(error) });
    }
  }

  /** Settles after the write, also when it failed: what could not be written waits for the next one. */
  async save(): Promise<void> {
    const onError = (error: Error) => {
      const message =
        this.#state === 'read'
          ? 'persist failed:'
          : 'persist skipped: file exists but could not be read, not overwriting';
      this.#log.error(SOURCE, message, { path: this.path, error: error.message });
    };
    await writeFileCoalesced(this.path, () => this.#content(), { onError });
  }

  #content(): Uint8Array {
    if (!this.read()) throw new Error('unreadable');
    const texts = this.all().map((conversation) => this.#textOf(conversation));
    const purged = this.#purged.size > 0 ? `,\n  "purged": ${JSON.stringify([...this.#purged.values()])}` : '';
    return this.#buffer.join([
      '{\n  "version": 1,\n  "conversations": [',
      ...texts.flatMap((text, index) => (index > 0 ? [',', text] : text)),
      `\n  ],\n  "seededDefault": ${this.seededDefault}${purged}\n}`,
    ]);
  }

  #textOf(conversation: Conversation): string {
    const known = this.#texts.get(conversation);
    if (known !== undefined) return known;
    const written = `\n${JSON.stringify(conversation, null, 2)}`.replaceAll('\n', '\n    ');
    this.#texts.set(conversation, written);
    return written;
  }

  /** Adds the stored list in front of what is new. */
  #take(content: string): boolean {
    let stored: Loose;
    try {
      stored = record(parseJsonFile(content));
    } catch (error) {
      return this.#setAside(content, messageOf(error));
    }
    if (!Array.isArray(stored.conversations)) return this.#setAside(content, t('缺少 conversations 列表'));
    const added = this.all();
    for (const { id } of added) this.remove(id);
    for (const purged of list(stored.purged).map(record).flatMap(purgedOf)) this.purge(purged);
    for (const conversation of stored.conversations.map(record).flatMap(conversationOf)) {
      if (conversation.ephemeral) this.purge(conversation);
      else this.put(conversation);
    }
    for (const conversation of added) this.put(conversation);
    this.seededDefault ||= stored.seededDefault === true;
    this.#leftovers = [...this.#purged.values()];
    return true;
  }

  /** False when the file had to stay. */
  #setAside(content: string, reason: string): boolean {
    const copy = quarantineCorruptFile(this.path, reason, (message) => this.#log.warn(SOURCE, message));
    if (copy !== undefined) this.#damage = { content, copy: basename(copy) };
    return copy !== undefined;
  }
}

const purgedOf = ({ id, sessionRef, ephemeral }: Loose): PurgedConversation[] =>
  isConversationId(id) ? [{ id, sessionRef: text(sessionRef), ...(ephemeral === true && { ephemeral }) }] : [];

/** Fields that other components add stay; an entry without an id can't be opened by anybody. */
export function conversationOf(stored: Loose): Conversation[] {
  if (text(stored.id) === '') return [];
  return [
    {
      ...stored,
      id: text(stored.id),
      kind: text(stored.kind) as Conversation['kind'],
      members: list(stored.members).filter((member) => typeof member === 'string'),
      sessionRef: text(stored.sessionRef),
      title: text(stored.title),
      status: text(stored.status, 'cooling') as Conversation['status'],
      unreadCount: Math.max(0, number(stored.unreadCount)),
      lastMessageAt: text(stored.lastMessageAt),
      lastMessagePreview: text(stored.lastMessagePreview),
      createdAt: text(stored.createdAt),
    },
  ];
}
