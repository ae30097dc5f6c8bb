// One small record for each conversation, together in a file of the active account; the records changed longest ago make
// room for new ones. A change that can't be saved counts all the same and is saved with the next one, or at the end of the
// application. When damage has cost records, that stays known.

import { BoundedMap } from '../../base/boundedMap.ts';
import { messageOf } from '../../base/errors/messageOf.ts';
import type { Log } from '../../base/log/log.ts';
import { type Loose, number, record } from '../../base/loose.ts';
import { AccountFile } from '../../core/accounts/accountFile.ts';
import type { AccountScope } from '../../core/accounts/accountScope.ts';
import { isConversationId } from './conversation.ts';

const MAX_RECORDS = 5000;

export interface ConversationRecordsOptions<Kept> {
  readonly scope: Pick<AccountScope, 'accountPath'>;
  readonly fileName: string;
  /** Takes over only what is valid. */
  readonly parse: (stored: Loose) => Kept;
  readonly log: Log;
  readonly now?: () => number;
}

type Dated<Kept> = Kept & { readonly updatedAt: number };
type Change<Kept> = (records: Records<Kept>) => void;

export class ConversationRecords<Kept extends object> {
  readonly #options: ConversationRecordsOptions<Kept>;
  readonly #file: AccountFile<Records<Kept>>;
  /** Not on disk yet; of the account whose file this is. */
  #unsaved: { readonly path: string; readonly changes: readonly Change<Kept>[] } = { path: '', changes: [] };

  constructor(options: ConversationRecordsOptions<Kept>) {
    this.#options = options;
    this.#file = new AccountFile(options.scope, options.fileName, (stored) => parseRecords(stored, options.parse));
  }

  get(conversationId: string): Kept | undefined {
    return this.#records().get(conversationId);
  }

  /** The conversations whose record fits. */
  idsWhere(fits: (kept: Kept) => boolean): readonly string[] {
    return [...this.#records()].filter(([, kept]) => fits(kept)).map(([id]) => id);
  }

  /** False while there may be records that can't be read. */
  isReadable(): boolean {
    return this.#file.isReadable();
  }

  /** Until then there may have been records that damage to the file took away. */
  lostUntil(): number | undefined {
    return this.#records().lostUntil;
  }

  /**
   * Of one conversation or several. Fields set to undefined go. Nothing is kept under an id that can't be a conversation's.
   * Gives why it isn't saved.
   */
  update(conversationIds: string | readonly string[], change: (before: Partial<Kept>) => Kept): unknown {
    const ids = [conversationIds].flat().filter(isConversationId);
    if (ids.length === 0) return undefined;
    const updatedAt = this.#now();
    return this.#change((records) => {
      for (const id of ids) records.set(id, { ...change(records.get(id) ?? {}), updatedAt });
    });
  }

  /** Tries again what could not be saved. */
  save(): void {
    if (this.#unsavedChanges().length > 0) this.#change(() => {});
  }

  forget(conversationId: string): void {
    if (this.get(conversationId)) this.#change((records) => records.delete(conversationId));
  }

  #records(): Records<Kept> {
    const stored = this.#file.read();
    const changes = this.#unsavedChanges();
    const changed = changes.length === 0 ? stored : new Records(stored, stored.lostUntil);
    for (const change of changes) change(changed);
    if (changed.lostUntil !== undefined || !this.#file.wasDamaged()) return changed;
    const lostUntil = this.#now();
    this.#change((records) => {
      records.lostUntil = lostUntil;
    });
    return this.#records();
  }

  #now(): number {
    return (this.#options.now ?? Date.now)();
  }

  /** Gives why it isn't saved. */
  #change(change: Change<Kept>): unknown {
    const { scope, fileName, log } = this.#options;
    const path = scope.accountPath(fileName);
    this.#unsaved = { path, changes: [...this.#unsavedChanges(), change] };
    try {
      this.#file.write(this.#records());
      this.#unsaved = { path, changes: [] };
      return undefined;
    } catch (error) {
      log.warn('conversations', `${fileName} not saved: ${messageOf(error)}`);
      return error;
    }
  }

  #unsavedChanges(): readonly Change<Kept>[] {
    const { scope, fileName } = this.#options;
    return this.#unsaved.path === scope.accountPath(fileName) ? this.#unsaved.changes : [];
  }
}

/** Changed longest ago first, as the file holds them. */
class Records<Kept> extends BoundedMap<string, Dated<Kept>> {
  lostUntil: number | undefined;

  constructor(records: Iterable<readonly [string, Dated<Kept>]>, lostUntil?: number) {
    super(MAX_RECORDS);
    this.lostUntil = lostUntil;
    for (const [id, kept] of records) this.set(id, kept);
  }

  toJSON() {
    return { version: 1, conversations: Object.fromEntries(this), lostUntil: this.lostUntil };
  }
}

function parseRecords<Kept extends object>(stored: unknown, parse: (stored: Loose) => Kept): Records<Kept> {
  const entries = Object.entries(record(record(stored).conversations)).flatMap(([id, value]) => {
    const kept = record(value);
    const isValid = isConversationId(id) && kept === value;
    return isValid ? [[id, { ...parse(kept), updatedAt: number(kept.updatedAt) }] as const] : [];
  });
  const oldestFirst = entries.sort(([, one], [, other]) => one.updatedAt - other.updatedAt);
  return new Records(oldestFirst, number(record(stored).lostUntil) || undefined);
}
