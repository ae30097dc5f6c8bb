// Finds where in its segment an item was said. Models cite lines, but not always the right ones.

import { bigramsOf, shareFound } from '../../../base/textSimilarity.ts';
import type { RequirementSegment } from './segment.ts';

/** Cited lines must have this much of the item's wording. */
const GROUNDED = 0.3;
const MAX_CITED_LINES = 200;
/** Two lines must fit that much better than one. */
const PAIR_ADVANTAGE = 0.15;

export interface GroundedLines {
  /** Counted from 1 in the whole text; both included. */
  readonly lineFrom: number;
  readonly lineTo: number;
  /** How much of the item's wording they have, from 0 to 1. */
  readonly score: number;
}

type Bigrams = ReadonlySet<string>;

/** What a segment's lines say. */
interface SaidLines {
  readonly texts: ReadonlyMap<number, string>;
  readonly singles: readonly (readonly [line: number, said: Bigrams])[];
  readonly pairs: readonly (readonly [from: number, to: number, said: Bigrams])[];
}

/** Up to some hundred items are looked up in the same segment. */
const saidIn = new WeakMap<RequirementSegment, SaidLines>();

function linesOf(segment: RequirementSegment): SaidLines {
  const known = saidIn.get(segment);
  if (known) return known;
  const texts = new Map<number, string>();
  for (const { line, text } of segment.pieces) texts.set(line, (texts.get(line) ?? '') + text);
  const all = [...texts];
  const said = {
    texts,
    singles: all.map(([line, text]) => [line, bigramsOf(text)] as const),
    pairs: all.slice(1).map(([line, text], at) => {
      const [before = 0, textBefore = ''] = all[at] ?? [];
      return [before, line, bigramsOf(`${textBefore}\n${text}`)] as const;
    }),
  };
  saidIn.set(segment, said);
  return said;
}

/** The cited lines when they fit; otherwise those of the segment that fit best, however badly. */
export function groundSource(
  text: string,
  citedFrom: unknown,
  citedTo: unknown,
  segment: RequirementSegment,
): GroundedLines {
  const wanted = bigramsOf(text);
  const { singles, pairs } = linesOf(segment);
  const isHere = (line: unknown): line is number =>
    Number.isInteger(line) && Number(line) >= segment.lineFrom && Number(line) <= segment.lineTo;
  const from = isHere(citedFrom) ? citedFrom : undefined;
  const to = isHere(citedTo) ? citedTo : from;
  if (from !== undefined && to !== undefined && to >= from && to - from < MAX_CITED_LINES) {
    const score = shareFound(wanted, bigramsOf(textOfLines(segment, from, to)));
    if (score >= GROUNDED) return { lineFrom: from, lineTo: to, score };
  }
  const start = from ?? segment.lineFrom;
  let best: GroundedLines = {
    lineFrom: start,
    lineTo: Math.max(start, from === undefined ? start : (to ?? start)),
    score: 0,
  };
  for (const [line, said] of singles) {
    const score = shareFound(wanted, said);
    if (score > best.score) best = { lineFrom: line, lineTo: line, score };
  }
  const needed = best.score + PAIR_ADVANTAGE;
  for (const [lineFrom, lineTo, said] of pairs) {
    const score = shareFound(wanted, said);
    if (score > needed && score > best.score) best = { lineFrom, lineTo, score };
  }
  return best;
}

/** What the segment has of these lines. */
export function textOfLines(segment: RequirementSegment, from: number, to: number): string {
  const { texts } = linesOf(segment);
  return [...texts].flatMap(([line, text]) => (line >= from && line <= to ? [`${text}\n`] : [])).join('');
}
