// A board is where the helpers of one step tell each other what they found out. Several processes write on it: each note is a
// file of its own.

import { existsSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { sha256Hex } from '../../src/base/digest.ts';
import { writeJsonAtomic } from '../../src/base/files/atomicWrite.ts';
import { jsonIn, record, text } from '../../src/base/loose.ts';
import { LEAD_NOTE } from '../contract.ts';

const FOLDER = 'boards';
const MAX_NOTE = 8000;
const MAX_KEY = 200;

const folderOf = (home: string, board: string) => join(home, FOLDER, sha256Hex(board));

/** By topic. */
export function readBoard(home: string, board: string): Readonly<Record<string, string>> {
  const folder = folderOf(home, board);
  if (!existsSync(folder)) return {};
  const notes = readdirSync(folder)
    .filter((name) => name.endsWith('.json'))
    .map((name) => record(jsonIn(readFileSync(join(folder, name), 'utf8'))));
  return Object.fromEntries(notes.map(({ key, note }) => [text(key), text(note)]).toSorted());
}

/** A later note on the same topic takes the place of the earlier one. */
export function writeOnBoard(home: string, board: string, topic: string, note: string): void {
  const key = topic.trim().slice(0, MAX_KEY);
  const path = join(folderOf(home, board), `${sha256Hex(key)}.json`);
  writeJsonAtomic(path, { key, note: note.slice(0, MAX_NOTE) });
}

export function dropBoard(home: string, board: string): void {
  rmSync(folderOf(home, board), { recursive: true, force: true });
}

/** What whoever leads the helpers has said, by its key. */
export const leadNotes = (home: string, board: string): ReadonlyMap<string, string> =>
  new Map(Object.entries(readBoard(home, board)).filter(([key]) => key.startsWith(LEAD_NOTE)));
