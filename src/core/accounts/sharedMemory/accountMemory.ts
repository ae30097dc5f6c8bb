// The shared memory of whoever is signed in. It is opened when somebody first needs it and closed at an account switch.

import { mkdirSync } from 'node:fs';
import { dirname } from 'node:path';
import type { MemoryDegraded } from '../../../bridge/requests/sharedMemory.ts';
import type { AccountScope } from '../accountScope.ts';
import type { MemoryRepository } from './memoryEntry.ts';
import { SqliteMemoryRepository } from './sqliteMemory.ts';

export const SHARED_MEMORY_FILE = 'shared-memory.db';

export interface AccountMemoryNeeds {
  readonly scope: Pick<AccountScope, 'accountPath' | 'onAccountKeyChange'>;
  /** Once for each store that couldn't be opened: what is written to it ends with the process. */
  readonly onDegraded: (why: MemoryDegraded) => void;
}

export interface AccountMemory extends MemoryRepository {
  /** False as long as nothing is open. */
  readonly degraded: boolean;
  /** The next operation opens it again. */
  close(): void;
}

export function accountScopedMemoryRepository({ scope, onDegraded }: AccountMemoryNeeds): AccountMemory {
  let store: SqliteMemoryRepository | undefined;
  function opened(): SqliteMemoryRepository {
    if (store) return store;
    const path = scope.accountPath(SHARED_MEMORY_FILE);
    try {
      mkdirSync(dirname(path), { recursive: true });
    } catch {
      // Then the file can't be opened either, and that is told.
    }
    store = new SqliteMemoryRepository(path);
    if (store.degradedInfo) onDegraded(store.degradedInfo);
    return store;
  }
  function close(): void {
    const last = store;
    store = undefined;
    last?.close();
  }
  scope.onAccountKeyChange(close);
  return {
    get degraded() {
      return store?.degraded ?? false;
    },
    close,
    read: async (group, key) => opened().read(group, key),
    write: async (entry) => opened().write(entry),
    list: async (group, limit) => opened().list(group, limit),
    listSummaries: async (group, limit) => opened().listSummaries(group, limit),
    delete: async (group, key) => opened().delete(group, key),
  };
}
