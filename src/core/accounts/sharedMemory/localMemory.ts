// Shared memory that ends with the process, for when the file can't be opened.

import { randomUUID } from 'node:crypto';
import { present } from '../../../base/loose.ts';
import type { MemoryEntry, MemoryRepository, MemoryScope, MemorySummary, NewMemoryEntry } from './memoryEntry.ts';

export const newEntryId = (): string => `mem_${randomUUID().slice(0, 12)}`;

/** How many entries a list may have; anything but a positive number is no limit. */
export const highestCount = (limit: number | undefined): number | undefined =>
  typeof limit === 'number' && limit > 0 ? Math.floor(limit) : undefined;

const groupOf = ({ type, namespace, roleId, sessionId }: MemoryScope): string =>
  JSON.stringify([type, namespace, roleId || '', sessionId || '']);

export class LocalMemoryRepository implements MemoryRepository {
  /** By scope, then by key, in the order of their writes. */
  readonly #groups = new Map<string, Map<string, MemoryEntry>>();

  async read(scope: MemoryScope, key: string): Promise<MemoryEntry | null> {
    return this.#groups.get(groupOf(scope))?.get(key) ?? null;
  }

  async write(entry: NewMemoryEntry): Promise<MemoryEntry> {
    // The caller may go on changing what it handed over.
    const value = JSON.parse(JSON.stringify(entry.value));
    const now = Date.now();
    const written = { ...entry, id: newEntryId(), createdAt: now, updatedAt: now };
    const name = groupOf({ ...entry, type: entry.scope });
    const group = this.#groups.get(name) ?? new Map<string, MemoryEntry>();
    this.#groups.set(name, group);
    group.delete(entry.key);
    group.set(entry.key, { ...written, value });
    return written;
  }

  async list(scope: MemoryScope, limit?: number): Promise<readonly MemoryEntry[]> {
    return [...(this.#groups.get(groupOf(scope))?.values() ?? [])].reverse().slice(0, highestCount(limit));
  }

  async listSummaries(scope: MemoryScope, limit?: number): Promise<readonly MemorySummary[]> {
    return (await this.list(scope, limit)).map(({ key, metadata, updatedAt }) => present({ key, metadata, updatedAt }));
  }

  async delete(scope: MemoryScope, key: string): Promise<void> {
    this.#groups.get(groupOf(scope))?.delete(key);
  }
}
