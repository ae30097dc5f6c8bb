// The calls of one account, in a file: the newest 50,000, oldest first. They are read when somebody first needs them and
// written at most every half minute, since the whole file takes a tenth of a second; what waits is written at quit.

import { writeFileCoalesced } from '../../../base/files/coalescedWrite.ts';
import { StateFile } from '../../../base/files/stateFile.ts';
import { list, number, present, record, text } from '../../../base/loose.ts';
import type { TokenUsageEntry } from '../../../bridge/requests/usage.ts';

export const MAX_RECORDS = 50_000;
const SAVE_EVERY_MS = 30_000;

export class UsageRecords {
  readonly #path: string;
  readonly #onError: (error: Error) => void;
  #stored: StateFile<readonly TokenUsageEntry[]> | undefined;
  #entries: TokenUsageEntry[] = [];
  #timer: NodeJS.Timeout | undefined;

  constructor(path: string, onError: (error: Error) => void) {
    this.#path = path;
    this.#onError = onError;
    this.#stored = new StateFile(path, parseRecords);
  }

  all(): readonly TokenUsageEntry[] {
    this.#load();
    return this.#entries;
  }

  add(entry: TokenUsageEntry): void {
    this.#entries.push(entry);
    if (this.#entries.length > MAX_RECORDS) this.#entries.shift();
    this.#saveLater();
  }

  /** `change` gives a record as it is from now on. How many are others than before. */
  change(change: (entry: TokenUsageEntry) => TokenUsageEntry): number {
    const before = this.all();
    this.#entries = before.map(change);
    const changed = this.#entries.filter((entry, index) => entry !== before[index]).length;
    if (changed > 0) this.#saveLater();
    return changed;
  }

  /** Hands over what isn't on disk yet. Whoever needs it there at once flushes the coalesced writes. */
  save(): void {
    if (!this.#timer) return;
    clearTimeout(this.#timer);
    this.#timer = undefined;
    if (!this.#load()) {
      this.#saveLater();
      return;
    }
    const content = () => JSON.stringify(this.#entries);
    void writeFileCoalesced(this.#path, content, { onError: this.#onError });
  }

  #saveLater(): void {
    this.#timer ??= setTimeout(() => this.save(), SAVE_EVERY_MS).unref();
  }

  /** False while the file can't be read: then nothing may be written over it. */
  #load(): boolean {
    if (!this.#stored) return true;
    const stored = this.#stored.read();
    if (!this.#stored.isReadable()) return false;
    this.#stored = undefined;
    this.#entries = [...stored, ...this.#entries].slice(-MAX_RECORDS);
    return true;
  }
}

const parseRecords = (stored: unknown): readonly TokenUsageEntry[] => list(stored).map(parseRecord);

function parseRecord(stored: unknown): TokenUsageEntry {
  const entry = record(stored);
  const optional = (value: unknown) => text(value) || undefined;
  return present({
    id: text(entry.id),
    timestamp: number(entry.timestamp),
    model: text(entry.model),
    tokensIn: number(entry.tokensIn),
    tokensOut: number(entry.tokensOut),
    cachedTokens: number(entry.cachedTokens) || undefined,
    roleId: text(entry.roleId),
    sessionId: text(entry.sessionId),
    conversationId: optional(entry.conversationId),
    runId: optional(entry.runId),
    nodeId: optional(entry.nodeId),
    workspaceId: optional(entry.workspaceId),
    durationMs: number(entry.durationMs),
    costUSD: number(entry.costUSD),
  });
}
