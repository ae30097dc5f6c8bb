// Puts the lines of a PDF page together. Files hold pieces of text with their places, often single letters: these become words
// again, Arabic is read from the right, and Chinese that is written downwards stays one line.

export interface PlacedText {
  readonly text: string;
  /** From the page's lower left corner. */
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly height: number;
  readonly isRightToLeft: boolean;
  readonly endsLine: boolean;
}

const CJK = /[\u3000-\u9fff\uf900-\ufaff\uff00-\uffef]/;
/** Of the height of the letters. */
const WORD_GAP = 0.1;
/** Chinese has no blanks, but tables do. */
const COLUMN_GAP = 1.5;

export function linesText(pieces: readonly PlacedText[]): string {
  const parts: string[] = [];
  let line: PlacedText[] = [];
  let breaks = 0;
  const endLine = () => {
    parts.push(joined(inReadingOrder(line)), '\n'.repeat(breaks));
    line = [];
  };
  for (const piece of pieces) {
    if (piece.text.trim()) {
      const last = line.at(-1);
      if (breaks > 0 && !(last && goesOnBelow(last, piece))) endLine();
      breaks = 0;
      line.push(piece);
    }
    if (piece.endsLine) breaks += 1;
  }
  endLine();
  return (
    parts
      .join('')
      // These two letters are one sign, which is taken for two words. Alone the second one is none.
      .replace(/\u0644 \u0627(?!\p{L})/gu, '\u0644\u0627')
      .replace(/(?<=\p{L}) (?=\p{M})/gu, '')
      .replace(/(?<![ \t])[ \t]+\n/g, '\n')
      .replace(/\n{3,}/g, '\n\n')
      .trim()
  );
}

const isOneCharacter = (text: string) => text.length === 1 && CJK.test(text);

const goesOnBelow = (last: PlacedText, next: PlacedText) =>
  isOneCharacter(last.text) &&
  isOneCharacter(next.text) &&
  Math.abs(last.x - next.x) < last.height / 4 &&
  Math.abs(last.y - next.y - last.height) < last.height / 2;

function joined(line: readonly PlacedText[]): string {
  return line
    .map((piece, index) => {
      const last = line[index - 1];
      return last && isApart(last, piece) ? ` ${piece.text}` : piece.text;
    })
    .join('');
}

function isApart(a: PlacedText, b: PlacedText): boolean {
  const ends = [a.text.slice(-1), b.text.charAt(0)];
  const gap = Math.max(b.x - a.x - a.width, a.x - b.x - b.width);
  if (ends.some((end) => CJK.test(end))) return gap >= a.height * COLUMN_GAP;
  // The blank between a number and an Arabic word belongs to neither.
  if (a.isRightToLeft !== b.isRightToLeft && ends.every((end) => /[\p{L}\p{N}]/u.test(end))) return true;
  return gap >= a.height * WORD_GAP || Math.abs(a.y - b.y) >= a.height / 2;
}

/** Some programs write a line as it looks, from left to right, whatever it says. */
function inReadingOrder(line: readonly PlacedText[]): readonly PlacedText[] {
  const fromRight = line.filter(({ isRightToLeft }) => isRightToLeft);
  const steps = fromRight.map(({ x }, index) => Math.sign(x - (fromRight[index - 1]?.x ?? x)));
  if (steps.reduce((sum, step) => sum + step, 0) <= 0) return line;
  const lettersIn = (pieces: readonly PlacedText[]) => pieces.reduce((sum, { text }) => sum + text.length, 0);
  const isArabic = lettersIn(fromRight) * 2 > lettersIn(line);
  const runs: PlacedText[][] = [];
  let runIsRight: boolean | undefined;
  for (const piece of line) {
    const isRight = piece.isRightToLeft || (!/[\p{L}\p{N}]/u.test(piece.text) && isArabic);
    if (isRight === runIsRight) runs.at(-1)?.push(piece);
    else runs.push([piece]);
    runIsRight = isRight;
  }
  const turned = runs.map((run) => (run.some(({ isRightToLeft }) => isRightToLeft) ? run.toReversed() : run));
  return (isArabic ? turned.toReversed() : turned).flat();
}
