// Paragraphs of a request, and how one that is too long for a prompt is cut at its sentences. Every piece keeps the number
// of its line.

import type { AnnotatedLine } from './annotatedLines.ts';
import { splitSentences } from './sentences.ts';

/** From one line to another, both included, counted from 0. */
export interface Paragraph {
  readonly from: number;
  readonly to: number;
  /** A code block that stands alone. */
  readonly atomicFence?: true;
}

/** What a chunk has of one line. */
export interface Piece {
  /** Counted from 1 in the whole text. */
  readonly line: number;
  readonly text: string;
}

export function paragraphsOf(lines: readonly AnnotatedLine[], from: number, to: number): Paragraph[] {
  const found: Paragraph[] = [];
  let start: number | undefined;
  const closeBefore = (end: number) => {
    if (start === undefined) return;
    const isCode = lines.slice(start, end).every(({ fence }) => fence);
    found.push({ from: start, to: end - 1, ...(isCode && { atomicFence: true }) });
    start = undefined;
  };
  for (let at = from; at <= to; at++) {
    const line = lines[at];
    if (!line || line.wrapper || (!line.fence && line.text.trim() === '')) closeBefore(at);
    else start ??= at;
  }
  closeBefore(to + 1);
  return found;
}

/** Chunks of at most `max` characters, cut at the ends of sentences; a longer sentence is cut anywhere. */
export function splitLong(texts: readonly string[], block: Paragraph, max: number): Piece[][] {
  const lines = texts.slice(block.from, block.to + 1);
  const text = lines.join('\n');
  const chunks: Piece[][] = [];
  /** The first line that the next chunk may touch, and where it begins. */
  let first = 0;
  let firstStart = 0;
  const close = (from: number, to: number) => {
    const pieces: Piece[] = [];
    for (let at = first, start = firstStart; at < lines.length && start < to; at++) {
      const line = lines[at] ?? '';
      const end = start + line.length;
      if (end >= from) {
        pieces.push({ line: block.from + at + 1, text: line.slice(Math.max(0, from - start), to - start) });
      }
      if (end < to) [first, firstStart] = [at + 1, end + 1];
      start = end + 1;
    }
    // A chunk that begins or ends with a line break has nothing of the line there.
    while (pieces.length > 0 && pieces[0]?.text === '') pieces.shift();
    while (pieces.length > 0 && pieces.at(-1)?.text === '') pieces.pop();
    if (pieces.length > 0 && pieces.some((piece) => piece.text.trim() !== '')) chunks.push(pieces);
  };
  let groupFrom = 0;
  let groupTo = 0;
  for (const sentence of splitSentences(text)) {
    const from = text.indexOf(sentence, groupTo);
    const to = from + sentence.length;
    if (sentence.length > max) {
      close(groupFrom, groupTo);
      for (let at = from; at < to; at += max) close(at, Math.min(at + max, to));
      groupFrom = to;
    } else if (to - groupFrom > max) {
      close(groupFrom, groupTo);
      groupFrom = groupTo;
    }
    groupTo = to;
  }
  close(groupFrom, text.length);
  return chunks;
}
