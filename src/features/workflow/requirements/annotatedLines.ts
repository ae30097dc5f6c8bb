// The lines of a request, with what Markdown says of them: headings and code. The marks around attached texts and the heading
// above later additions are no part of the text.

import { attachmentHeadingTest } from '../../../base/documents/attachedText.ts';
import { supplementHeadingTest } from './supplementedGoal.ts';

export interface AnnotatedLine {
  readonly text: string;
  /** In a code block, its first and last line included. */
  readonly fence: boolean;
  /** Opens or closes an attached text, or begins the later additions: nobody reads it. */
  readonly wrapper: boolean;
  readonly heading?: Heading;
}

export interface Heading {
  /** From 1, the highest. */
  readonly level: number;
  readonly text: string;
}

export interface AnnotatedText {
  readonly raw: readonly string[];
  /** One for each of `raw`. */
  readonly lines: readonly AnnotatedLine[];
  /** Where the headings of attached texts stand, counted from 0. */
  readonly wrappers: readonly number[];
}

const FENCE = '```';

export function annotateLines(text = ''): AnnotatedText {
  const raw = text.split(/\r?\n/);
  const isAttachment = attachmentHeadingTest();
  const isSupplementHeading = supplementHeadingTest();
  const isMark = (at: number) => raw[at]?.trim() === FENCE;
  const wrappers = raw.flatMap((line, at) => (isMark(at + 1) && isAttachment(line) ? [at] : []));
  const marks = new Set(wrappers.map((at) => at + 1));
  for (const [index, at] of wrappers.entries()) {
    // Attached texts may hold code blocks: the last mark before the next attachment closes this one.
    let last = (wrappers[index + 1] ?? raw.length) - 1;
    while (last > at + 1 && !isMark(last)) last--;
    if (last > at + 1) marks.add(last);
  }
  let isCode = false;
  const lines = raw.map((line, at): AnnotatedLine => {
    if (marks.has(at) || (!isCode && isSupplementHeading(line))) return { text: line, fence: false, wrapper: true };
    const isFence = /^\s*(?:```|~~~)/.test(line);
    if (isFence) isCode = !isCode;
    const heading = isCode || isFence ? undefined : headingIn(line);
    return { text: line, fence: isCode || isFence, wrapper: false, ...(heading && { heading }) };
  });
  return { raw, lines, wrappers };
}

function headingIn(line: string): Heading | undefined {
  const [, marks, words = ''] = /^ {0,3}(#{1,6})[ \t]+(\S.*)$/.exec(line) ?? [];
  if (marks === undefined) return undefined;
  return { level: marks.length, text: words.replaceAll(/[*`]/g, '').trim() };
}
