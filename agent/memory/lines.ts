// The file of a session: one JSON line for each entry. Tells what a killed process may leave behind from lost history.

import { closeSync, openSync, writeSync } from 'node:fs';
import { join } from 'node:path';
import { sha256Hex } from '../../src/base/digest.ts';
import { jsonIn, number, record, text } from '../../src/base/loose.ts';
import { SINGLE_QUESTIONS } from '../contract.ts';
import type { Message } from '../model/message.ts';

export function sessionFile(home: string, id: string): string {
  const folder = id.startsWith(SINGLE_QUESTIONS.idPrefix) ? SINGLE_QUESTIONS.folder : 'conversations';
  return join(home, folder, `${sha256Hex(id)}.jsonl`);
}

interface Numbered {
  /** Rises along the file. */
  readonly number: number;
}

export type Said = Message & Numbered;

/** Stands for everything up to a message's number. */
export interface Summary extends Numbered {
  readonly role: 'summary';
  readonly content: string;
  readonly through: number;
  /** The only model for which it does; absent: for all. */
  readonly by?: string;
}

/** A model refused the content of the messages between these numbers. */
export interface Withheld extends Numbered {
  readonly role: 'withheld';
  readonly content: '';
  readonly from: number;
  readonly through: number;
  readonly by: string;
}

export type Entry = Said | Summary | Withheld;
export type NewEntry = Message | Omit<Summary, 'number'> | Omit<Withheld, 'number'>;

export interface Place {
  readonly start: number;
  readonly length: number;
}

export interface Line extends Place {
  readonly entry: Entry;
}

export interface Content {
  readonly lines: readonly Line[];
  /** A last line that a killed process left half written. It costs only itself. */
  readonly torn?: Place;
  /** Lost history: after a power failure, the end of a file may be zeros. */
  readonly damaged: readonly Place[];
}

export function contentOf(bytes: Buffer): Content {
  const lines: Line[] = [];
  const damaged: Place[] = [];
  let torn: Place | undefined;
  for (let start = 0; start < bytes.length; ) {
    const end = bytes.indexOf('\n', start);
    const length = (end < 0 ? bytes.length : end) - start;
    const line = bytes.toString('utf8', start, start + length);
    const entry = entryIn(line);
    if (entry) lines.push({ entry, start, length });
    else if (end < 0 && line.startsWith('{') && !line.includes('\0')) torn = { start, length };
    else if (line.trim() !== '') damaged.push({ start, length });
    start += length + 1;
  }
  return { lines, ...(torn && { torn }), damaged };
}

function entryIn(line: string): Entry | undefined {
  const entry = record(jsonIn(line));
  const isEntry = text(entry.role) !== '' && typeof entry.content === 'string' && number(entry.number) > 0;
  return isEntry ? (entry as unknown as Entry) : undefined;
}

/** What counts only while a turn runs is never stored. */
const unstored = new Set(['original', 'signature']);

export const lineOf = (entry: Entry): string =>
  JSON.stringify(entry, (name, value) => (unstored.has(name) ? undefined : value));

export const beginsTurn = (entry: Entry): boolean => entry.role === 'user' && !entry.steer;

/** Whether this message began the turn with this id. */
export const isTurn = (entry: Entry | undefined, id: unknown): boolean => entry?.role === 'user' && entry.turn === id;

/** Puts shorter texts in the place of lines, or blanks them: others may have the file open. */
export function rewriteLines(path: string, changes: readonly (readonly [place: Place, text: string])[]): void {
  const file = openSync(path, 'r+');
  try {
    for (const [{ start, length }, text] of changes) {
      const bytes = Buffer.alloc(length, ' ');
      if (Buffer.byteLength(text) <= length) bytes.write(text);
      writeSync(file, bytes, 0, length, start);
    }
  } finally {
    closeSync(file);
  }
}
