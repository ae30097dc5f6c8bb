// Opens a long conversation at once: its last page comes from the end of the file, what lies before only as a count.
// Gives nothing when the file's end doesn't tell enough; then the whole transcript has to be read.

import { closeSync, fstatSync, openSync, readSync } from 'node:fs';
import { number } from '../../../base/loose.ts';
import type { TranscriptPage } from './pages.ts';
import { isUtterance, parseObject } from './transcriptFile.ts';
import { startsUserTurn, type Utterance } from './utterance.ts';

const FIRST_READ = 256 * 1024;
const LONGEST_READ = 64 * FIRST_READ;

export function readLastPage(path: string, size: number): TranscriptPage | undefined {
  let file: number | undefined;
  try {
    file = openSync(path, 'r');
    const { size: bytes } = fstatSync(file);
    for (let length = FIRST_READ; length <= LONGEST_READ; length *= 4) {
      const end = Buffer.allocUnsafe(Math.min(length, bytes));
      readSync(file, end, 0, end.length, bytes - end.length);
      const lines = end.toString().split('\n');
      if (lines.pop() !== '') return undefined;
      // The first line was probably cut.
      const page = lastPageOf(length < bytes ? lines.slice(1) : lines, size);
      if (page || length >= bytes) return page;
    }
  } catch {
    // Whoever reads the whole file finds out why.
  } finally {
    if (file !== undefined) closeSync(file);
  }
  return undefined;
}

function lastPageOf(lines: readonly string[], size: number): TranscriptPage | undefined {
  const page: Utterance[] = [];
  const deleted = new Set<unknown>();
  let isCounted = false;
  let total = 0;
  let userTurns = 0;
  for (const line of lines.toReversed()) {
    const entry = parseObject(line);
    if (!entry) return undefined;
    if (entry.$op === 'del') {
      if (!isCounted) return undefined;
      deleted.add(entry.id);
    } else if ('$v' in entry) {
      if (!isCounted) {
        total += number(entry.utterances);
        userTurns += number(entry.userTurns);
        isCounted = true;
      }
    } else if (!isUtterance(entry)) {
      return undefined;
    } else if (!deleted.has(entry.id)) {
      if (!isCounted) total += 1;
      if (!isCounted && startsUserTurn(entry)) userTurns += 1;
      if (page.length < size) page.push(entry);
    }
    if (isCounted && page.length === Math.min(size, total)) return pageWith(page.reverse(), total, userTurns);
  }
  return undefined;
}

function pageWith(utterances: readonly Utterance[], total: number, userTurns: number): TranscriptPage {
  if (utterances.length === total) return { utterances, hasMore: false };
  return { utterances, hasMore: true, userTurnsBefore: userTurns - utterances.filter(startsUserTurn).length };
}
