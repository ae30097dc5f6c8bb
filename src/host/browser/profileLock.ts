// Lets one process at a time use a profile folder. The system drops the lock when its holder ends, however that ends.
// Whoever comes second leaves a note for the holder.

import { randomUUID } from 'node:crypto';
import { mkdirSync, readdirSync, readFileSync, renameSync, rmSync, watch, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { LOCK_FOLDER } from './profile.ts';

const NOTE = '.note.json';
const SQLITE_BUSY = 5;
/** Where the system has no watcher left. */
const LOOK_EVERY_MS = 1000;

export interface ProfileLock {
  /** From now on notes wait for the release. */
  stopListening(): void;
  /** Gives the arguments of a start that nobody has heard of. */
  release(): readonly string[] | undefined;
}

/** Undefined when another process holds the lock; that one then hears `args`. */
export function lockProfile(
  profile: string,
  args: readonly string[],
  heard: (args: readonly string[]) => void,
): ProfileLock | undefined {
  const folder = join(profile, LOCK_FOLDER);
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const lock = takeLock(folder) ?? leaveNote(folder, args);
  if (!lock) return undefined;
  takeNotes(folder);
  const stopListening = onChange(folder, () => takeNotes(folder).forEach(heard));
  return {
    stopListening,
    release: () => {
      stopListening();
      const [missed] = takeNotes(folder);
      lock.close();
      return missed;
    },
  };
}

function takeLock(folder: string): DatabaseSync | undefined {
  const lock = new DatabaseSync(join(folder, 'lock.db'));
  try {
    lock.exec('BEGIN EXCLUSIVE');
    return lock;
  } catch (error) {
    lock.close();
    if ((error as { errcode?: number }).errcode !== SQLITE_BUSY) throw error;
    return undefined;
  }
}

/** The holder may have gone just before it could read the note: then the lock is free. */
function leaveNote(folder: string, args: readonly string[]): DatabaseSync | undefined {
  const note = join(folder, randomUUID());
  writeFileSync(note, JSON.stringify(args));
  renameSync(note, note + NOTE);
  return takeLock(folder);
}

function takeNotes(folder: string): readonly (readonly string[])[] {
  const notes = readdirSync(folder).filter((name) => name.endsWith(NOTE));
  return notes.map((name) => {
    const text = readFileSync(join(folder, name), 'utf8');
    rmSync(join(folder, name), { force: true });
    return JSON.parse(text);
  });
}

/** Watchers are few, and any program can use them up. */
function onChange(folder: string, changed: () => void): () => void {
  let timer: NodeJS.Timeout | undefined;
  const lookNowAndThen = () => {
    timer ??= setInterval(changed, LOOK_EVERY_MS).unref();
  };
  try {
    const watcher = watch(folder, changed).on('error', lookNowAndThen);
    return () => {
      watcher.close();
      clearInterval(timer);
    };
  } catch {
    lookNowAndThen();
    return () => clearInterval(timer);
  }
}
