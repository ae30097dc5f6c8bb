// How alike two texts are. Case, blanks, punctuation and symbols don't count, so that it works for Chinese as well as for
// languages with words.

const SILENT = /[\s\p{P}\p{S}]+/gu;

/** What is left of a text when only its letters and digits count. */
export const lettersOf = (text: string): string => text.toLowerCase().replace(SILENT, '');

/** Each two characters beside each other, once; a single character stands for itself. */
export function bigramsOf(text: string): ReadonlySet<string> {
  const letters = lettersOf(text);
  if (letters.length < 2) return new Set(letters);
  const found = new Set<string>();
  for (let at = 1; at < letters.length; at++) found.add(letters.slice(at - 1, at + 1));
  return found;
}

/** From 0, nothing in common, to 1. */
export function dice(one: string, other: string): number {
  const [ofOne, ofOther] = [bigramsOf(one), bigramsOf(other)];
  const all = ofOne.size + ofOther.size;
  return all === 0 ? 0 : (2 * ofOne.intersection(ofOther).size) / all;
}

/** How much of the first text's wording the second one has, from 0 to 1. */
export const shareFound = (wanted: ReadonlySet<string>, within: ReadonlySet<string>): number =>
  wanted.size === 0 ? 0 : wanted.intersection(within).size / wanted.size;
