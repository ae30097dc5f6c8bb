// A JSON document that only saves work: what can't be read counts as empty, and what can't be saved stays in memory. It is
// written a moment after it has changed.

import {
  discardPendingWrite,
  flushCoalescedWritesSync,
  hasPendingWrite,
  writeFileCoalesced,
} from '../../../base/files/coalescedWrite.ts';
import { StateFile } from '../../../base/files/stateFile.ts';
import { isRecord, type Loose, number, record } from '../../../base/loose.ts';

const VERSION = 1;

export class CachedDocument {
  readonly #path: string;
  readonly #file: StateFile<Loose>;

  constructor(path: string) {
    this.#path = path;
    this.#file = new StateFile(path, contentOf);
  }

  read(): Loose {
    // Somebody else had it open a moment ago.
    if (hasPendingWrite(this.#path)) flushCoalescedWritesSync();
    return this.#file.read();
  }

  /** As `content` gives it then. */
  save(content: () => Loose): void {
    // What a program holds at the moment may be read again later: it is never written over.
    if (!this.#file.isReadable()) return;
    const produce = () => JSON.stringify({ version: VERSION, ...content() });
    void writeFileCoalesced(this.#path, produce, { onError: () => {} }); // translations can be made again
  }

  /** Before its file is deleted. */
  discard(): void {
    discardPendingWrite(this.#path);
  }
}

/** Nothing of another version, or without entries. */
export function contentOf(stored: unknown): Loose {
  const content = record(stored);
  return content.version === VERSION && isRecord(content.entries) ? content : {};
}

/** The entries of a document by their keys; `read` gives nothing for what is damaged. */
export const entriesOf = <Entry>(stored: unknown, read: (entry: Loose) => Entry | undefined): Map<string, Entry> =>
  new Map(
    Object.entries(record(stored)).flatMap(([key, value]) => {
      const entry = read(record(value));
      return entry === undefined ? [] : [[key, entry]];
    }),
  );

/** Drops the oldest of too many. */
export function keepNewest(entries: Map<string, { readonly at: number }>, limit: number): void {
  if (entries.size <= limit) return;
  const oldestFirst = [...entries].sort(([, one], [, other]) => one.at - other.at);
  for (const [key] of oldestFirst.slice(0, entries.size - limit)) entries.delete(key);
}

export const timeOf = (entry: Loose): number => number(entry.at);
