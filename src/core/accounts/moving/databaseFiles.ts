// An SQLite database is its ".db" file together with the "-wal" and "-shm" files beside it: recent changes may live only
// there. They travel as one entry; beside another database they would destroy it.

import { lstatSync, readdirSync } from 'node:fs';
import { messageOf } from '../../../base/errors/messageOf.ts';
import { quarantineCorruptFile } from '../../../base/files/jsonFile.ts';
import { number, record } from '../../../base/loose.ts';

/** SQLite's codes for a damaged file, and for one that is no database. */
const DAMAGED = [11, 26];
const SIDE_SUFFIXES = ['-shm', '-wal'];
const sideFile = /\.db-(shm|wal)$/i;

const isDatabaseSideFile = (name: string): boolean => sideFile.test(name);

/** What to append to an entry's path for each of its files, the main one last; just '' for whatever is no database. */
export function suffixesOf(path: string): readonly string[] {
  if (!/\.db$/i.test(path)) return [''];
  return [...SIDE_SUFFIXES.filter((suffix) => lstatSync(path + suffix, { throwIfNoEntry: false })), ''];
}

/** After a failure to open it. False when something else was wrong, or when it couldn't be moved. */
export function setAsideIfDamaged(path: string, error: unknown): boolean {
  if (!DAMAGED.includes(number(record(error).errcode))) return false;
  return suffixesOf(path).every((suffix) => quarantineCorruptFile(path + suffix, messageOf(error)) !== undefined);
}

/** The names in a folder; a database's side files are part of its entry. */
export const entriesOf = (folder: string): string[] => readdirSync(folder).filter((name) => !isDatabaseSideFile(name));
