// Lets one process at a time use a profile folder. The system drops the lock when its holder ends, however that ends.
// Whoever comes second leaves a note for the holder.

import { randomUUID } from 'node:crypto';
import { mkdirSync, readdirSync, readFileSync, renameSync, rmSync, watch, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import type { Off } from './index.ts';

const NOTE = '.note.json';
const SQLITE_BUSY = 5;

/** Undefined when another process holds the lock; that one then hears `args`. */
export function lockProfile(
  profile: string,
  args: readonly string[],
  heard: (args: readonly string[]) => void,
): Off | undefined {
  const folder = join(profile, 'running');
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const lock = new DatabaseSync(join(folder, 'lock.db'));
  try {
    lock.exec('BEGIN EXCLUSIVE');
  } catch (error) {
    lock.close();
    if ((error as { errcode?: number }).errcode !== SQLITE_BUSY) throw error;
    const note = join(folder, randomUUID());
    writeFileSync(note, JSON.stringify(args));
    renameSync(note, note + NOTE);
    return undefined;
  }
  const notes = () => readdirSync(folder).filter((name) => name.endsWith(NOTE));
  for (const stale of notes()) rmSync(join(folder, stale));
  const watcher = watch(folder, () => {
    for (const name of notes()) {
      const text = readFileSync(join(folder, name), 'utf8');
      rmSync(join(folder, name), { force: true });
      heard(JSON.parse(text));
    }
  });
  return () => {
    watcher.close();
    lock.close();
  };
}
