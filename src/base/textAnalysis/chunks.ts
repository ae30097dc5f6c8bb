// Cuts a long text into pieces that can be searched one by one: whole sentences, a little of each also in the next piece.

const SENTENCE_RE = /[^。！？!?；;\n]*(?:[。！？!?；;]+|\n+|$)/g;

export interface Span {
  readonly start: number;
  /** Exclusive. */
  readonly end: number;
}

export interface Chunk extends Span {
  readonly index: number;
  /** What stands from `start` to `end`, without blanks around it. */
  readonly text: string;
}

/** Together they cover the text. A full stop ends none, since it also stands in numbers and names. */
export function sentenceSpans(text: string, longest: number): readonly Span[] {
  const spans: Span[] = [];
  for (const { index, 0: sentence } of text.matchAll(SENTENCE_RE)) {
    const end = index + sentence.length;
    for (let start = index; start < end; start += longest) spans.push({ start, end: Math.min(end, start + longest) });
  }
  return spans;
}

/** Lengths count characters. A chunk is at most `size` long, not counting blank lines inside. */
export function chunkText(text: string, options: { readonly size?: number; readonly overlap?: number } = {}): Chunk[] {
  const size = Math.max(100, options.size ?? 600);
  const overlap = Math.min(size / 2, Math.max(0, options.overlap ?? 80));
  const sentences = sentenceSpans(text, size).filter(({ start, end }) => text.slice(start, end).trim() !== '');
  const lengthOf = (at: number): number => {
    const span = sentences[at];
    return span ? span.end - span.start : 0;
  };
  const chunks: Chunk[] = [];
  let first = 0;
  while (first < sentences.length) {
    let next = first;
    for (let length = 0; next < sentences.length; next++) {
      length += lengthOf(next);
      if (next > first && length > size) break;
    }
    const start = sentences[first]?.start ?? 0;
    const end = sentences[next - 1]?.end ?? start;
    // A sentence longer than a chunk may be cut within an emoji; half of one is refused by services.
    chunks.push({ index: chunks.length, text: text.slice(start, end).trim().toWellFormed(), start, end });
    if (next >= sentences.length) break;
    // Something new must fit behind what is repeated.
    let room = Math.min(overlap, size - lengthOf(next));
    let repeated = next;
    while (repeated - 1 > first && lengthOf(repeated - 1) <= room) {
      repeated--;
      room -= lengthOf(repeated);
    }
    first = repeated;
  }
  return chunks;
}
