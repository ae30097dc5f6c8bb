// Opens a long conversation at once, and lets it go on at once: its newest utterances come from the end of the file, what
// lies before only as a count. Gives nothing when the file's end doesn't tell enough; then all of it has to be read.

import { closeSync, fstatSync, openSync, readSync } from 'node:fs';
import { number } from '../../../base/loose.ts';
import { isUtterance, parseObject } from './transcriptFile.ts';
import { startsUserTurn, type Utterance } from './utterance.ts';

const FIRST_READ = 256 * 1024;
const LONGEST_READ = 64 * FIRST_READ;

export interface Count {
  readonly utterances: number;
  readonly userTurns: number;
}

export interface TranscriptEnd {
  readonly utterances: Utterance[];
  readonly before: Count;
}

export const nothingBefore: Count = { utterances: 0, userTurns: 0 };

export const countOf = (utterances: readonly Utterance[], before = nothingBefore): Count => ({
  utterances: before.utterances + utterances.length,
  userTurns: before.userTurns + utterances.filter(startsUserTurn).length,
});

/** At least as many utterances as wanted, except where they are very long. */
export function readTranscriptEnd(path: string, wanted: number): TranscriptEnd | undefined {
  let file: number | undefined;
  try {
    file = openSync(path, 'r');
    const { size: bytes } = fstatSync(file);
    for (let length = FIRST_READ; ; length *= 4) {
      const content = Buffer.allocUnsafe(Math.min(length, bytes));
      readSync(file, content, 0, content.length, bytes - content.length);
      const lines = content.toString().split('\n');
      if (lines.pop() !== '') return undefined;
      const isAll = length >= bytes;
      // The first line was probably cut.
      const end = endIn(isAll ? lines : lines.slice(1), isAll);
      if (isAll || (end && end.utterances.length >= wanted)) return end;
      if (length >= LONGEST_READ) return end?.utterances.length ? end : undefined;
    }
  } catch {
    return undefined; // whoever reads the whole file finds out why
  } finally {
    if (file !== undefined) closeSync(file);
  }
}

function endIn(lines: readonly string[], isAll: boolean): TranscriptEnd | undefined {
  const all: Utterance[] = [];
  /** How many utterances stood before an id's deletion: it counts only for them. */
  const deletedBefore = new Map<unknown, number>();
  let counted: { readonly count: Count; readonly position: number } | undefined;
  for (const line of lines) {
    const entry = parseObject(line);
    if (!entry) return undefined;
    if (entry.$op === 'del') {
      deletedBefore.set(entry.id, all.length);
      counted = undefined;
    } else if ('$op' in entry) return undefined;
    else if ('$v' in entry) {
      if (!('utterances' in entry)) continue;
      const count = { utterances: number(entry.utterances), userTurns: number(entry.userTurns) };
      counted = { count, position: all.length };
    } else if (isUtterance(entry)) all.push(entry);
    else return undefined;
  }
  const isKept = ({ id }: Utterance, position: number) => position >= (deletedBefore.get(id) ?? 0);
  if (isAll) return { utterances: all.filter(isKept), before: nothingBefore };
  if (!counted) return undefined;
  const known = countOf(all.slice(0, counted.position).filter(isKept));
  const before = {
    utterances: counted.count.utterances - known.utterances,
    userTurns: counted.count.userTurns - known.userTurns,
  };
  // Whoever believes that nothing stands before would write the file anew without it.
  return before.utterances > 0 ? { utterances: all.filter(isKept), before } : undefined;
}
