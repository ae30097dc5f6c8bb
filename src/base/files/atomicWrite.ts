// Whole files, old or new: a crash or a power cut at any moment leaves either the old content or the new one.

import { closeSync, fsyncSync, mkdirSync, openSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { mkdir, open, rm } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { sha256Hex } from '../digest.ts';
import { fsRetryPolicy } from './lockRetry.ts';

export interface WriteOptions {
  /** Owner only, unless given. */
  readonly mode?: number;
  /** Must lie on the same volume as the file itself. */
  readonly tmpPath?: string;
  /** False skips the flushes: the file stays whole, but a power cut may bring the old one back. */
  readonly fsync?: boolean;
  /** False allows a single attempt to put the new file in place. */
  readonly retry?: boolean;
}

export interface RenameOptions {
  readonly attempts?: number;
  readonly rename?: (from: string, to: string) => void | Promise<void>;
}

const DEFAULT_MODE = 0o600;
const RENAME_ATTEMPTS = 10;
const FIRST_WAIT_MS = 10;
const LONGEST_WAIT_MS = 500;
/** On Windows another program may hold the target for a moment. */
const transientCodes = new Set(['EPERM', 'EACCES', 'EBUSY']);
const waitAfter = (attempt: number) => Math.min(FIRST_WAIT_MS * 2 ** (attempt - 1), LONGEST_WAIT_MS);

/** In bytes: systems allow 255 for a name, and the mark needs room. */
const LONGEST_NAME = 200;

let asyncWrites = 0;

/** A name for what is still being written, in the same folder. Long ones are replaced, since they leave no room. */
export function temporaryBeside(path: string, mark: string): string {
  const name = basename(path);
  const isLong = Buffer.byteLength(name) > LONGEST_NAME;
  return join(dirname(path), `${isLong ? sha256Hex(name).slice(0, 32) : name}${mark}`);
}

export function renameWithRetrySync(
  from: string,
  to: string,
  { attempts = RENAME_ATTEMPTS, rename = renameSync }: RenameOptions = {},
): void {
  for (let attempt = 1; ; attempt++) {
    try {
      rename(from, to);
      return;
    } catch (error) {
      if (attempt >= attempts || !isTransient(error)) throw error;
      if (fsRetryPolicy.active) fsRetryPolicy.sleep(waitAfter(attempt));
    }
  }
}

export async function renameWithRetry(
  from: string,
  to: string,
  { attempts = RENAME_ATTEMPTS, rename = renameSync }: RenameOptions = {},
): Promise<void> {
  for (let attempt = 1; ; attempt++) {
    try {
      await rename(from, to);
      return;
    } catch (error) {
      if (attempt >= attempts || !isTransient(error)) throw error;
      await wait(waitAfter(attempt));
    }
  }
}

export interface SyncWriteOptions extends WriteOptions {
  /** Gets the new file right before that takes its place; when it throws, the old one stays. */
  readonly beforeCommit?: (temporary: string) => void;
}

/** A number as third argument is the file's mode. */
export function writeFileAtomicSync(
  path: string,
  content: string | Uint8Array,
  modeOrOptions: number | SyncWriteOptions = DEFAULT_MODE,
  tmpPath = temporaryBeside(path, '.tmp'),
): void {
  const options: SyncWriteOptions = typeof modeOrOptions === 'number' ? { mode: modeOrOptions } : modeOrOptions;
  const { mode = DEFAULT_MODE, fsync = true, retry = true } = options;
  const temporary = options.tmpPath ?? tmpPath;
  const folder = dirname(path);
  try {
    mkdirSync(folder, { recursive: true });
  } catch {
    // Opening the file tells what is wrong.
  }
  try {
    const file = openSync(temporary, 'w', mode);
    try {
      writeFileSync(file, content);
      if (fsync) fsyncSync(file);
    } finally {
      closeSync(file);
    }
    options.beforeCommit?.(temporary);
    renameWithRetrySync(temporary, path, retry ? {} : { attempts: 1 });
  } catch (error) {
    try {
      rmSync(temporary, { force: true });
    } catch {
      // The first error is the one that explains.
    }
    throw error;
  }
  if (fsync) flushFolderSync(folder);
}

/**
 * Like the synchronous writer, without blocking. `commit` is asked right before the new file takes its place: when it
 * answers false, the write is dropped without an error.
 */
export async function writeFileAtomic(
  path: string,
  content: string | Uint8Array,
  { mode = DEFAULT_MODE, fsync = true, retry = true, tmpPath }: WriteOptions = {},
  commit: () => boolean = () => true,
): Promise<void> {
  asyncWrites += 1;
  const temporary = tmpPath ?? temporaryBeside(path, `.tmp-${process.pid}-${asyncWrites}`);
  const folder = dirname(path);
  // Asking and renaming happen in one step of the event loop, so nothing newer can slip in between.
  const rename = () => {
    if (!commit()) throw Object.assign(new Error('superseded'), { code: 'ESUPERSEDED' });
    renameSync(temporary, path);
  };
  // Opening the file tells what is wrong.
  await mkdir(folder, { recursive: true }).catch(() => {});
  try {
    const file = await open(temporary, 'w', mode);
    try {
      await file.writeFile(content);
      if (fsync) await file.sync();
    } finally {
      await file.close();
    }
    await renameWithRetry(temporary, path, retry ? { rename } : { rename, attempts: 1 });
  } catch (error) {
    await rm(temporary, { force: true }).catch(() => {});
    if (codeOf(error) === 'ESUPERSEDED') return;
    throw error;
  }
  if (fsync) await flushFolder(folder);
}

/** Compact JSON. */
export function writeJsonAtomic(path: string, value: unknown, mode = DEFAULT_MODE): void {
  writeFileAtomicSync(path, JSON.stringify(value), mode);
}

const codeOf = (error: unknown) => (error as NodeJS.ErrnoException | undefined)?.code;
const isTransient = (error: unknown) => transientCodes.has(codeOf(error) ?? '');

// The new file is in place by now: a folder that can't be flushed (Windows has no such flush) is no failed write.

function flushFolderSync(folder: string): void {
  if (process.platform === 'win32') return;
  try {
    const handle = openSync(folder, 'r');
    try {
      fsyncSync(handle);
    } finally {
      closeSync(handle);
    }
  } catch {}
}

async function flushFolder(folder: string): Promise<void> {
  if (process.platform === 'win32') return;
  try {
    await using handle = await open(folder, 'r');
    await handle.sync();
  } catch {}
}
