// Code that people paste into a message is shown as code: what stands between fences, and lines that look like it.

export interface SaidPiece {
  readonly text: string;
  readonly isCode: boolean;
}

/**
 * The opening fence may name a language, which is left out of the code. The shortest match wins,
 * so a block ends at the first closing fence; a fence that isn't closed doesn't match and stays
 * text.
 */
const FENCED = /^```[^\n`]*\n([\s\S]*?)\n?^```[ \t]*$/gm;
const CODE_LINE =
  /^(?:\t| {2,})\S|[;{}]\s*$|^\s*(?:#include|import |from \S+ import|def |class |function |const |let |<\/?[a-z])/;

export function saidPieces(text: string): readonly SaidPiece[] {
  const pieces: SaidPiece[] = [];
  let end = 0;
  for (const { 0: fenced, 1: code = '', index } of text.matchAll(FENCED)) {
    pieces.push({ text: text.slice(end, index), isCode: false }, { text: code, isCode: true });
    end = index + fenced.length;
  }
  // A match has some length, so 0 means that no fence was found. Only then is the whole message
  // judged by its lines.
  if (end === 0) return [{ text, isCode: looksLikeCode(text) }];
  pieces.push({ text: text.slice(end), isCode: false });
  // Blanks matter in code, so only text is trimmed; pieces left empty, as between two adjacent
  // blocks, are dropped.
  return pieces
    .map((piece) => (piece.isCode ? piece : { ...piece, text: piece.text.trim() }))
    .filter((piece) => piece.text);
}

function looksLikeCode(text: string): boolean {
  const lines = text.split('\n').filter((line) => line.trim() !== '');
  // One line alone isn't enough, and exactly half isn't either: of three lines that aren't blank,
  // two have to match.
  return lines.length > 1 && lines.filter((line) => CODE_LINE.test(line)).length > lines.length / 2;
}
