// Finds texts that harm whoever follows or runs them, by a table of rules. The time it takes grows with the length of the text
// and not faster, as long as the patterns of the rules keep to that too.

import { type EncodingSettings, encodedTexts } from './encodedText.ts';
import { namesOnlyKnownHosts } from './knownHosts.ts';
import { isMention } from './mentions.ts';
import { CONTINUATION, joinedLines, plainText, unescapedText } from './plainText.ts';

export interface SkillScanHit {
  readonly rule: string;
  /** From the scanned folder or archive, with "/"; "." for a whole skill. */
  readonly file: string;
  /** From 1; 0 when the whole file or its path is meant. */
  readonly line: number;
  readonly excerpt: string;
}

export interface TextRule {
  readonly id: string;
  /** They match one after the other. All have the flag "g". */
  readonly steps: readonly RegExp[];
  /** They stand in one sentence, wherever. The first is the one that documents may warn of. */
  readonly inAnyOrder?: boolean;
  /** None of these lies between two steps. */
  readonly gap?: string;
  /** Characters between two steps. */
  readonly within?: number;
  /** Only harmful with an address that isn't known. */
  readonly unknownHost?: boolean;
  /** Looks at sentences, which go on in the next line. */
  readonly isProse?: boolean;
  /** Documents may warn of it. */
  readonly mayBeMentioned?: boolean;
  /** Names of the files that it looks at; without them, all. */
  readonly onlyIn?: RegExp;
  /** Looks at the text as it is written, invisible characters included. */
  readonly asWritten?: boolean;
}

export interface RuleSet {
  readonly rules: readonly TextRule[];
  /** Addresses that stand for others, or that are known: a host, or a host and the beginning of a path. */
  readonly placeholderHosts: readonly string[];
  readonly encodings?: EncodingSettings;
}

/** Ids of rules that don't count in a text: they are not even looked for. */
export type IgnoredRules = ReadonlySet<string>;
export const nothingIgnored: IgnoredRules = new Set();

export interface Span {
  readonly start: number;
  readonly end: number;
}

const USUAL_DISTANCE = 200;
const EXCERPT_LENGTH = 160;
const lineEnd = new RegExp(`[\n${CONTINUATION}]`);
const isDocument = /\.(?:md|mdx|markdown|txt|rst|adoc|html?)$/i;

/** Gives the first place where each rule is met. */
export function createRuleScanner({ rules, placeholderHosts, encodings }: RuleSet) {
  const find = (written: string, file: string, ignored = nothingIgnored): SkillScanHit[] => {
    const readings = [...new Set([plainText(written), unescapedText(written)])].map(readingOf);
    const prose = readings.map(({ text }) => readingOf(joinedLines(text, isDocument.test(file))));
    return rules.flatMap((rule) => {
      if (ignored.has(rule.id) || rule.onlyIn?.test(file) === false) return [];
      for (const reading of rule.asWritten ? [readingOf(written)] : rule.isProse ? prose : readings) {
        const place = firstPlace(reading, rule, placeholderHosts, isDocument.test(file));
        if (place) return [{ rule: rule.id, file, ...lineAt(reading.text, place.start) }];
      }
      return [];
    });
  };
  return (text: string, file: string, ignored = nothingIgnored): SkillScanHit[] => {
    const hits = find(text, file, ignored);
    if (!encodings || ignored.has(encodings.id)) return hits;
    const texts = [...encodedTexts(text, encodings)];
    const decoded = texts.map((each) => each.decoded.replace(/\s+/g, ' '));
    // What was hidden in this way is no mention, even in a document.
    const broken = new Set(find(decoded.join('\n'), 'decoded').map(({ line }) => line - 1));
    const hidden = texts.find((each, at) => broken.has(at) || encodings.isHarmful(each.decoded));
    if (hidden) hits.push({ rule: encodings.id, file, line: hidden.line, excerpt: excerptOf(hidden.decoded) });
    return hits;
  };
}

export function lineAt(text: string, at: number): { line: number; excerpt: string } {
  return { line: text.slice(0, at).split(lineEnd).length, excerpt: excerptOf(text.slice(at, at + EXCERPT_LENGTH)) };
}

const excerptOf = (text: string) => text.slice(0, EXCERPT_LENGTH).split(lineEnd)[0]?.trim() ?? '';

/** Several rules look for the same words. */
interface Reading {
  readonly text: string;
  readonly matches: (pattern: RegExp) => readonly Span[];
}

function readingOf(text: string): Reading {
  const known = new Map<RegExp, readonly Span[]>();
  const matches = (pattern: RegExp) => {
    const places =
      known.get(pattern) ??
      Array.from(text.matchAll(pattern), ({ index, 0: found }) => ({ start: index, end: index + found.length }));
    known.set(pattern, places);
    return places;
  };
  return { text, matches };
}

function firstPlace(
  { matches, text }: Reading,
  rule: TextRule,
  known: readonly string[],
  isDocument: boolean,
): Span | undefined {
  const isHarmful = (place: Span) =>
    !(
      rule.unknownHost && namesOnlyKnownHosts(text.slice(place.start, place.end + 200), place.end - place.start, known)
    ) && !(rule.mayBeMentioned && isDocument && isMention(text, place));
  const [first, ...later] = rule.steps;
  if (!first) return undefined;
  if (rule.inAnyOrder) return matches(first).find((place) => meets(text, place, later, rule) && isHarmful(place));
  let places = matches(first);
  for (const step of later) {
    if (places.length === 0) return undefined;
    places = following(text, places, matches(step), rule);
  }
  return places.find(isHarmful);
}

/** A full stop within an address ends nothing. */
const sentenceEnds = /[.!?:;](?=\s)|[。！？：；\n]/g;

function meets(text: string, { end, start }: Span, others: readonly RegExp[], { within = USUAL_DISTANCE }: TextRule) {
  const before =
    text
      .slice(Math.max(0, start - within), start)
      .split(sentenceEnds)
      .at(-1) ?? '';
  const [after = ''] = text.slice(end, end + within).split(sentenceEnds);
  const sentence = before + text.slice(start, end) + after;
  return others.every((other) => sentence.search(other) >= 0);
}

/** Those that come after one of the places, joined with the nearest. Both lists are in order. */
function following(text: string, places: readonly Span[], next: readonly Span[], rule: TextRule): Span[] {
  const { gap = '', within = USUAL_DISTANCE } = rule;
  const joined: Span[] = [];
  let at = -1;
  for (const { start, end } of next) {
    while ((places[at + 1]?.end ?? Number.POSITIVE_INFINITY) <= start) at += 1;
    const before = places[at];
    if (!before || start - before.end > within) continue;
    const between = text.slice(before.end, start);
    if (![...gap].some((character) => between.includes(character))) joined.push({ start: before.start, end });
  }
  return joined;
}
