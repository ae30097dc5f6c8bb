// How well something fits a few words, by its name and what it says of itself: for lists too long to read.

/** Shorter ones, such as "to", stand within any other word. */
const SHORTEST = 3;
const CHINESE = /\p{Script=Han}+/gu;

/** In lower case. Chinese doesn't part its words: there every two characters count as one. */
export function wordsOf(text: string): readonly string[] {
  const pairs = [...text.matchAll(CHINESE)].flatMap(([run]) =>
    run.length < 2 ? [run] : Array.from({ length: run.length - 1 }, (_, at) => run.slice(at, at + 2)),
  );
  const words = text
    .toLowerCase()
    .replace(CHINESE, ' ')
    .split(/[^\p{L}\p{N}]+/u);
  return [...new Set([...words.filter(({ length }) => length >= SHORTEST), ...pairs])];
}

export interface Described {
  readonly name: string;
  readonly description: string;
}

/** The best first; what fits no word is left out. Without words all of them. */
export function fitting<Entry extends Described>(
  entries: readonly Entry[],
  words: readonly string[],
): readonly Entry[] {
  if (words.length === 0) return entries;
  return entries
    .map((entry) => ({ entry, score: scoreOf(entry, words) }))
    .filter(({ score }) => score > 0)
    .sort((one, other) => other.score - one.score)
    .map(({ entry }) => entry);
}

function scoreOf({ name, description }: Described, words: readonly string[]): number {
  const inName = wordsOf(name);
  const about = description.toLowerCase();
  const sum = words.reduce(
    (score, word) => score + (inName.includes(word) ? 4 : 0) + (about.includes(word) ? 1 : 0),
    0,
  );
  return inName.length > 0 && inName.every((word) => words.includes(word)) ? sum + 4 : sum;
}

const SHORT = 200;

/** A line of a list. */
export function lineOf({ name, description }: Described): string {
  const line = description.replace(/\s+/g, ' ').trim();
  return `${name}: ${line.length > SHORT ? `${line.slice(0, SHORT)}…` : line}`;
}
