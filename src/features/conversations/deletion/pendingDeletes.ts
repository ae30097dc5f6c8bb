// Files of deleted conversations that couldn't be removed at once, for example because another program held them open. They
// are tried again before the next deletion.

import { rm } from 'node:fs/promises';
import { posix, relative, sep } from 'node:path';
import { messageOf } from '../../../base/errors/messageOf.ts';
import { resolveWithinRoot } from '../../../base/files/insideRoot.ts';
import type { Log } from '../../../base/log/log.ts';
import { list, text } from '../../../base/loose.ts';
import { AccountFile } from '../../../core/accounts/accountFile.ts';
import type { AccountScope } from '../../../core/accounts/accountScope.ts';

export const QUEUE_FILE = 'pending-deletes.json';
/** Nothing else is ever removed, whatever the file says. */
const FOLDERS: readonly string[] = ['transcripts', 'attachments/_input'];

export interface PendingDeletesNeeds {
  readonly scope: Pick<AccountScope, 'accountPath' | 'privateRoot'>;
  readonly log: Pick<Log, 'warn'>;
}

export class PendingDeletes {
  readonly #needs: PendingDeletesNeeds;
  /** Paths within the account's home, with slashes. */
  readonly #queue: AccountFile<readonly string[]>;

  constructor(needs: PendingDeletesNeeds) {
    this.#needs = needs;
    this.#queue = new AccountFile(needs.scope, QUEUE_FILE, (stored) => list(stored).map((path) => text(path)));
  }

  queuePendingDeletes(paths: readonly string[]): void {
    const root = this.#needs.scope.privateRoot();
    const queued = paths.map((path) => relative(root, path).split(sep).join('/')).filter((path) => this.#fileAt(path));
    if (queued.length > 0) this.#write([...new Set([...this.#queue.read(), ...queued])]);
  }

  /** The number of entries that left the queue. */
  async retryPendingDeletes(): Promise<number> {
    const queued = this.#queue.read();
    const removed = await Promise.all(
      queued.map(async (entry) => {
        const path = this.#fileAt(entry);
        return !path || (await removes(path));
      }),
    );
    const gone = new Set(queued.filter((_, index) => removed[index]));
    // Others may have joined the queue meanwhile.
    if (gone.size > 0) this.#write(this.#queue.read().filter((entry) => !gone.has(entry)));
    return gone.size;
  }

  /** Nothing for what doesn't lie directly in one of the folders. */
  #fileAt(entry: string): string | undefined {
    const folder = FOLDERS.find((one) => posix.dirname(posix.normalize(entry)) === one);
    if (!folder) return undefined;
    const place = resolveWithinRoot(this.#needs.scope.accountPath(folder), posix.basename(entry));
    return place.ok ? place.path : undefined;
  }

  #write(entries: readonly string[]): void {
    try {
      this.#queue.write(entries);
    } catch (error) {
      this.#needs.log.warn('conversation', '[delete] 待清理记录写不进去', { error: messageOf(error) });
    }
  }
}

/** A path that is already gone counts as removed. */
export const removes = (path: string): Promise<boolean> =>
  rm(path, { recursive: true, force: true }).then(
    () => true,
    () => false,
  );
