// State that changes many times a second reaches the disk once per pause, always as it is at that moment. What still
// waits when the application quits is written then, whatever was under way.

import { onAppWillQuit } from '../quitCleanups.ts';
import { removeAbandonedWrites } from './abandonedWrites.ts';
import { type WriteOptions, writeFileAtomic, writeFileAtomicSync } from './atomicWrite.ts';

export interface CoalescedWriteOptions extends WriteOptions {
  /** Called once the newest content is on disk. */
  readonly onWritten?: () => void;
  readonly onError?: (error: Error) => void;
}

type Settle = (error?: Error) => void;

interface Entry {
  produce: () => string | Uint8Array;
  options: CoalescedWriteOptions;
  timer: NodeJS.Timeout | undefined;
  /** The generation that a background write under way belongs to. */
  writing: number | undefined;
  /** Changed since the last write began. */
  dirty: boolean;
  /** Why the last write failed. */
  error: Error | undefined;
  /** Grows when a background write under way must no longer count. */
  generation: number;
  waiters: Settle[];
}

const COALESCE_MS = 100;
const FLUSH_PASSES = 10;

const entries = new Map<string, Entry>();
/** Paths that this process has written. */
const known = new Set<string>();
const failureListeners = new Set<() => void>();
let flushesAtQuit = false;

/**
 * Writes soon what `produce` gives then. The answer comes after the write, with its error or nothing, and never rejects.
 * After an error the content stays pending: the next change or flush tries again.
 */
export function writeFileCoalesced(
  path: string,
  produce: () => string | Uint8Array,
  options: CoalescedWriteOptions = {},
): Promise<Error | undefined> {
  flushAtQuit();
  const entry = entries.get(path) ?? newEntry(path);
  entry.produce = produce;
  entry.options = options;
  entry.dirty = true;
  const written = waitFor(entry);
  if (!isRunning(entry)) arm(path, entry);
  return written;
}

/** Writes this text soon and fails when that fails. Whoever then gives the change up calls `discardPendingWrite`. */
export async function writeFileQueued(path: string, text: string, options: CoalescedWriteOptions = {}): Promise<void> {
  const error = await writeFileCoalesced(path, () => text, options);
  if (error) throw error;
}

/** True while newer content than the disk's waits or is being written. */
export function hasPendingWrite(path: string): boolean {
  const entry = entries.get(path);
  return entry !== undefined && (entry.dirty || entry.writing === entry.generation);
}

/** Why content that still waits couldn't be written. */
export const writeFailures = (): readonly Error[] => [...entries.values()].flatMap(({ error }) => error ?? []);

/** Called when something can't be written, and when it is on disk after all. Gives the function that ends it. */
export function onWriteFailuresChanged(listener: () => void): () => void {
  failureListeners.add(listener);
  return () => failureListeners.delete(listener);
}

/** Call it before deleting a file, or the pending content would bring it back. Whoever waits for that write goes on. */
export function discardPendingWrite(path: string): void {
  const entry = entries.get(path);
  if (!entry) return;
  supersede(entry);
  settle(entry.waiters.splice(0));
  if (!isRunning(entry)) entries.delete(path);
}

export async function flushCoalescedWrites(): Promise<void> {
  for (let pass = 0; pass < FLUSH_PASSES; pass++) {
    // A write that failed is tried once a flush, in the first pass.
    const isDue = (entry: Entry) => isRunning(entry) || (entry.dirty && (entry.timer || pass === 0));
    const pending = [...entries].filter(([, entry]) => isDue(entry));
    if (pending.length === 0) return;
    await Promise.all(
      pending.map(([path, entry]) => {
        disarm(entry);
        const written = waitFor(entry);
        if (!isRunning(entry)) void writeInBackground(path, entry);
        return written;
      }),
    );
  }
}

export function flushCoalescedWritesSync(): void {
  for (const [path, entry] of [...entries]) {
    if (!entry.dirty && !isRunning(entry)) continue;
    supersede(entry);
    const error = writeNow(path, entry);
    settle(entry.waiters.splice(0), error);
    if (!isRunning(entry) && !entry.dirty) entries.delete(path);
  }
}

function writeNow(path: string, entry: Entry): Error | undefined {
  const { tmpPath: _, ...options } = entry.options;
  try {
    const content = entry.produce();
    // Whoever flushes may be about to drop what `produce` reads: after a failure the next try writes this.
    entry.produce = () => content;
    writeFileAtomicSync(path, content, options);
    noteError(entry, undefined);
    entry.options.onWritten?.();
    return undefined;
  } catch (thrown) {
    entry.dirty = true;
    return report(path, entry, thrown);
  }
}

async function writeInBackground(path: string, entry: Entry): Promise<void> {
  if (!entry.dirty) return;
  entry.dirty = false;
  const { generation, options } = entry;
  entry.writing = generation;
  const waiters = entry.waiters.splice(0);
  const isCurrent = () => entry.generation === generation;
  let error: Error | undefined;
  try {
    const tmpPath = options.tmpPath ?? `${path}.tmp-${process.pid}`;
    await writeFileAtomic(path, entry.produce(), { ...options, tmpPath }, isCurrent);
    if (isCurrent()) {
      noteError(entry, undefined);
      options.onWritten?.();
    }
  } catch (thrown) {
    // A write that no longer counts can't fail anybody.
    if (isCurrent()) {
      entry.dirty = true;
      error = report(path, entry, thrown);
    }
  }
  entry.writing = undefined;
  if (error || !entry.dirty) waiters.push(...entry.waiters.splice(0));
  settle(waiters, error);
  if (entry.dirty && !error) arm(path, entry);
  else if (!entry.dirty && !entry.timer && entries.get(path) === entry) entries.delete(path);
}

const isRunning = (entry: Entry) => entry.writing !== undefined;

function newEntry(path: string): Entry {
  if (!known.has(path)) removeAbandonedWrites(path);
  known.add(path);
  const entry: Entry = {
    produce: () => '',
    options: {},
    timer: undefined,
    writing: undefined,
    error: undefined,
    dirty: false,
    generation: 0,
    waiters: [],
  };
  entries.set(path, entry);
  return entry;
}

function arm(path: string, entry: Entry): void {
  entry.timer ??= setTimeout(() => {
    entry.timer = undefined;
    void writeInBackground(path, entry);
  }, COALESCE_MS);
}

function disarm(entry: Entry): void {
  clearTimeout(entry.timer);
  entry.timer = undefined;
}

/** From here on a write under way is refused at its last step. */
function supersede(entry: Entry): void {
  disarm(entry);
  entry.generation += 1;
  entry.dirty = false;
}

function waitFor(entry: Entry): Promise<Error | undefined> {
  return new Promise((resolve) => entry.waiters.push(resolve));
}

function settle(waiters: readonly Settle[], error?: Error): void {
  for (const done of waiters) done(error);
}

function report(path: string, entry: Entry, thrown: unknown): Error {
  const error = thrown instanceof Error ? thrown : new Error(String(thrown || 'write failed'));
  noteError(entry, error);
  const warn = () => process.emitWarning(`${path} could not be written: ${error.message}`, 'StateFileWarning');
  try {
    (entry.options.onError ?? warn)(error);
  } catch {
    // Were it to pass, the file would count as being written for ever.
  }
  return error;
}

function noteError(entry: Entry, error: Error | undefined): void {
  const changes = (entry.error === undefined) !== (error === undefined);
  entry.error = error;
  // Later, so that nothing that goes wrong there counts as a failed write.
  if (changes) for (const listener of failureListeners) queueMicrotask(listener);
}

function flushAtQuit(): void {
  if (flushesAtQuit) return;
  flushesAtQuit = true;
  onAppWillQuit('atomicJson.flushCoalescedWrites', flushCoalescedWritesSync);
  process.once('exit', flushCoalescedWritesSync);
}
