// Tells at a glance that a text doesn't hold a word: most of thousands of texts needn't be searched. Each pair of neighbouring
// letters marks one of some places; a text that lacks a pair of the word lacks the word.

const PLACES = 2048;

/** A multiplier that spreads neighbouring numbers. */
const placeOf = (one: number, next: number): number => (Math.imul((one << 16) ^ next, 0x9e3779b1) >>> 16) % PLACES;

export const placesOf = (word: string): readonly number[] =>
  Array.from({ length: Math.max(0, word.length - 1) }, (_, at) =>
    placeOf(word.charCodeAt(at), word.charCodeAt(at + 1)),
  );

export function pairsIn(text: string): Uint32Array {
  const pairs = new Uint32Array(PLACES / 32);
  let one = text.charCodeAt(0);
  for (let at = 1; at < text.length; at++) {
    const next = text.charCodeAt(at);
    const place = placeOf(one, next);
    pairs[place >> 5] = (pairs[place >> 5] ?? 0) | (1 << (place & 31));
    one = next;
  }
  return pairs;
}

export function mayHold(pairs: Uint32Array, places: readonly number[]): boolean {
  for (const place of places) if (((pairs[place >> 5] ?? 0) & (1 << (place & 31))) === 0) return false;
  return true;
}
