// Cuts a request of any length into segments that fit a prompt. They follow each other, leave out nothing but blank lines,
// and know where in the text each line stands, so that whatever a model finds can be traced back to it.

import { headOf } from '../../../base/texts/clip.ts';
import { t } from '../../../base/texts/translate.ts';
import { type AnnotatedText, annotateLines } from './annotatedLines.ts';
import { type Piece, paragraphsOf, splitLong } from './paragraphs.ts';

/** In characters. */
const SECTION_PATH_MAX = 200;
const BETWEEN_HEADINGS = ' / ';

export interface RequirementSegment {
  /** From 0. */
  readonly index: number;
  readonly pieces: readonly Piece[];
  /** Its first and last line, counted from 1. */
  readonly lineFrom: number;
  readonly lineTo: number;
  readonly text: string;
  /** The headings above it. */
  readonly section?: string;
}

export interface SegmentedRequirement {
  readonly segments: readonly RequirementSegment[];
  /** What stands on later lines comes from attached files; 0 when there are none. */
  readonly attachmentFromLine: number;
  /** The headings above each line, "" for none. By line number, counted from 1, as the next. */
  readonly sectionOfLine: readonly string[];
  readonly hasHeadings: boolean;
  readonly paragraphOfLine: readonly number[];
}

export function segmentRequirement(text: string, maxChars: number): SegmentedRequirement {
  const annotated = annotateLines(text);
  const { raw, lines, wrappers } = annotated;
  const sectionOfLine = sectionsOf(annotated);
  const paragraphs = paragraphsOf(lines, 0, lines.length - 1);
  const paragraphOfLine = raw.map(() => 0);
  paragraphOfLine.push(0);
  for (const [index, { from, to }] of paragraphs.entries()) paragraphOfLine.fill(index + 1, from + 1, to + 2);

  const packed: Piece[][] = [];
  let size = 0;
  for (const paragraph of paragraphs) {
    const whole = raw
      .slice(paragraph.from, paragraph.to + 1)
      .map((line, at) => ({ line: paragraph.from + at + 1, text: line }));
    const chunks = lengthOf(whole) > maxChars ? splitLong(raw, paragraph, maxChars) : [whole];
    for (const chunk of chunks) {
      const length = lengthOf(chunk) + 1;
      const last = packed.at(-1);
      // A new section rather begins a segment than ends one.
      const room = lines[paragraph.from]?.heading ? maxChars / 2 : maxChars;
      if (last && size + length <= maxChars + 1 && size <= room) {
        last.push(...chunk);
        size += length;
      } else {
        packed.push([...chunk]);
        size = length;
      }
    }
  }
  const segments = packed.map((pieces, index) =>
    segmentOf(pieces, { index, section: sectionOfLine[pieces[0]?.line ?? 0] }),
  );
  return {
    segments,
    attachmentFromLine: wrappers[0] === undefined ? 0 : wrappers[0] + 1,
    sectionOfLine,
    hasHeadings: lines.some(({ heading }) => heading !== undefined),
    paragraphOfLine,
  };
}

/** Names its place for people. */
export const segmentLabel = ({ index, section }: RequirementSegment): string =>
  section || t('需求第 {p0} 段', { p0: index + 1 });

/** A segment in two halves; nothing when it has only one piece. */
export function halves({
  pieces,
  index,
  section,
}: RequirementSegment): [RequirementSegment, RequirementSegment] | undefined {
  if (pieces.length < 2) return undefined;
  const middle = Math.floor(pieces.length / 2);
  const place = { index, section };
  return [segmentOf(pieces.slice(0, middle), place), segmentOf(pieces.slice(middle), place)];
}

const lengthOf = (pieces: readonly Piece[]) => pieces.reduce((sum, piece) => sum + piece.text.length + 1, -1);

function segmentOf(
  pieces: readonly Piece[],
  { index, section }: { readonly index: number; readonly section: string | undefined },
): RequirementSegment {
  return {
    index,
    pieces,
    lineFrom: pieces[0]?.line ?? 0,
    lineTo: pieces.at(-1)?.line ?? 0,
    text: pieces.map((piece) => piece.text).join('\n'),
    ...(section && { section }),
  };
}

function sectionsOf({ lines }: AnnotatedText): string[] {
  let above: { readonly level: number; readonly text: string }[] = [];
  let label = '';
  const labels = lines.map(({ heading }) => {
    if (heading) {
      above = [...above.filter(({ level }) => level < heading.level), heading];
      label = headOf(above.map((one) => one.text).join(BETWEEN_HEADINGS), SECTION_PATH_MAX);
    }
    return label;
  });
  return ['', ...labels];
}
