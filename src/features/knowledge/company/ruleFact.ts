// A value that rules found in a paper, with the place where it stands.

export interface RuleFact {
  readonly field: string;
  readonly value: string;
  /** Where the value begins in the text. */
  readonly offset: number;
  /** The text around it. */
  readonly evidence: string;
  /** From 0 to 1. */
  readonly confidence: number;
}

const LONGEST_EVIDENCE = 240;
/** How much of a long line is shown before the value. */
const LEAD = 80;

/** The line in which something stands; of a long one the part around it. */
export function lineAround(text: string, offset: number): string {
  const before = text.slice(Math.max(0, offset - LEAD), offset);
  const start = offset - before.length + before.lastIndexOf('\n') + 1;
  return text
    .slice(start, start + LONGEST_EVIDENCE)
    .split('\n', 1)
    .join('')
    .trim();
}
