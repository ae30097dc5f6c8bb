// Files in which other assistants keep their sessions, most of them with one JSON record a line. They may be huge, damaged or
// being written just now: what can't be read counts as absent.

import { closeSync, fstatSync, lstatSync, openSync, readdirSync, readSync } from 'node:fs';
import { isAbsolute, join } from 'node:path';
import { isRecord, jsonIn, type Loose, text } from '../../../base/loose.ts';
import type { SessionRef } from './session.ts';

/** A session names its folder in its first records. */
const HEAD_BYTES = 256 * 1024;
const FIRST_LOOK_BYTES = 16 * 1024;

/** The start of a file. What is `clipped` ends with its last whole line. */
export function readHead(path: string, limit: number): { readonly text: string; readonly clipped: boolean } {
  let file: number | undefined;
  try {
    file = openSync(path, 'r');
    const { size } = fstatSync(file);
    const bytes = Buffer.alloc(Math.min(size, limit));
    let length = 0;
    while (length < bytes.length) {
      const count = readSync(file, bytes, length, bytes.length - length, length);
      if (count === 0) break;
      length += count;
    }
    const content = bytes.toString('utf8', 0, length);
    if (size <= length) return { text: content, clipped: false };
    return { text: content.slice(0, content.lastIndexOf('\n') + 1), clipped: true };
  } catch {
    return { text: '', clipped: false };
  } finally {
    if (file !== undefined) closeSync(file);
  }
}

/** The records in order; lines that are none are passed over. */
export function* recordsIn(content: string): Generator<Loose> {
  for (let start = 0; start < content.length; ) {
    const found = content.indexOf('\n', start);
    const end = found < 0 ? content.length : found;
    const row = jsonIn(content.slice(start, end).trim());
    if (isRecord(row)) yield row;
    start = end + 1;
  }
}

/** The folder that a session first names; empty when it names none. */
export function sessionCwd(path: string, headBytes = HEAD_BYTES): string {
  const looks = headBytes > FIRST_LOOK_BYTES ? [FIRST_LOOK_BYTES, headBytes] : [headBytes];
  for (const bytes of looks) {
    const lines = readHead(path, bytes)
      .text.split('\n')
      .filter((line) => line.includes('"cwd"'));
    const folder = lines
      .flatMap((line) => [...recordsIn(line)])
      .map(({ cwd }) => text(cwd))
      .find((cwd) => isAbsolute(cwd));
    if (folder) return folder;
  }
  return '';
}

export function namesIn(folder: string): readonly string[] {
  try {
    return readdirSync(folder);
  } catch {
    return []; // it isn't there, or nobody may look
  }
}

/** Those that hold something, by the ids that `idOf` reads from their names. Links aren't followed. */
export function sessionFilesIn(folder: string, idOf: (name: string) => string | undefined): readonly SessionRef[] {
  return namesIn(folder).flatMap((name): SessionRef[] => {
    const id = idOf(name);
    const path = join(folder, name);
    if (!id) return [];
    try {
      const file = lstatSync(path);
      return file.isFile() && file.size > 0 ? [{ id, path, mtimeMs: file.mtimeMs, size: file.size }] : [];
    } catch {
      return []; // it has just gone
    }
  });
}

export const newestFirst = (refs: readonly SessionRef[]): readonly SessionRef[] =>
  refs.toSorted((one, other) => other.mtimeMs - one.mtimeMs);
