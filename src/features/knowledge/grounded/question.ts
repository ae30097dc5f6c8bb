// What a question asks for, without the words with which it asks.

import { CJK_RUN_RE, segments } from '../../../base/textAnalysis/words.ts';
import { EN_STOP, ZH_STOP, ZH_STOP_CHARACTERS } from './stopWords.ts';

const ZH_STOP_RE = new RegExp(ZH_STOP.join('|'), 'g');
const LATIN_WORD_RE = /[a-z]{2,}/g;
const BRACKETS_RE = /[(（][^()（）]*[)）]/g;

export interface ParsedQuestion {
  /** Runs of Chinese characters. */
  readonly segs: readonly string[];
  /** Stems of Latin words. */
  readonly words: readonly string[];
}

export function parseQuery(question: string): ParsedQuestion {
  const asked = question.toLowerCase().replace(BRACKETS_RE, ' ').replace(ZH_STOP_RE, ' ');
  const said = segments(asked).map((word) => (ZH_STOP_CHARACTERS.has(word) ? ' ' : word));
  return {
    segs: said.join('').match(CJK_RUN_RE) ?? [],
    words: (asked.match(LATIN_WORD_RE) ?? []).filter((word) => !EN_STOP.has(word)).map(stem),
  };
}

/** What to look for on the pages, in the form that `termsOf` gives. */
export const queryTokens = ({ segs, words }: ParsedQuestion): readonly string[] => [
  ...new Set([...words.flatMap(formsOf), ...segs.flatMap(pairsIn)]),
];

/** Of a page: the stems of its Latin words, and each pair of neighbouring Chinese characters. */
export function termsOf(text: string): readonly string[] {
  const written = text.toLowerCase();
  return [...(written.match(LATIN_WORD_RE) ?? []).map(stem), ...(written.match(CJK_RUN_RE) ?? []).flatMap(pairsIn)];
}

function pairsIn(run: string): readonly string[] {
  const pairs: string[] = [];
  for (let at = 0; at < run.length - 1; at++) pairs.push(run.slice(at, at + 2));
  return pairs;
}

/** Of a word in lower case. */
export function stem(word: string): string {
  const shorter = word.slice(0, word.length - suffixLength(word));
  return shorter.length > 4 && shorter.endsWith('e') ? shorter.slice(0, -1) : shorter;
}

function suffixLength(word: string): number {
  const { length } = word;
  if (length > 5 && word.endsWith('ing')) return 3;
  if (length > 5 && word.endsWith('en')) return 2;
  if (length > 4 && /e[ds]$/.test(word)) return 2;
  return length > 3 && /[^s]s$/.test(word) ? 1 : 0;
}

/** The stems that a word has in its other forms: "rule" and "rul(es)", "policy" and "polici(es)", "ship" and "shipp(ing)". */
export function formsOf(stemmed: string): readonly string[] {
  const [rest, last] = [stemmed.slice(0, -1), stemmed.slice(-1)];
  if (last === 'y' || last === 'i') return [stemmed, `${rest}${last === 'y' ? 'i' : 'y'}`];
  return [stemmed, last === 'e' ? rest : `${stemmed}e`, rest.endsWith(last) ? rest : `${stemmed}${last}`];
}

const SCRIPTS = {
  ar: /[\u0600-\u06FF\u0750-\u077F\u08A0-\u08FF\uFB50-\uFDFF\uFE70-\uFEFF]/g,
  zh: /[\u3400-\u4DBF\u4E00-\u9FFF]/g,
  en: /[a-z]/gi,
};

export type QuestionLanguage = keyof typeof SCRIPTS;

/** By its letters, of which a Chinese one says twice as much; nothing when there are none. */
export function detectLang(text: string): QuestionLanguage | undefined {
  const count = (script: RegExp) => text.match(script)?.length ?? 0;
  const counts = [
    ['ar', count(SCRIPTS.ar)],
    ['zh', 2 * count(SCRIPTS.zh)],
    ['en', count(SCRIPTS.en)],
  ] as const;
  const most = Math.max(...counts.map(([, letters]) => letters));
  return most > 0 ? counts.find(([, letters]) => letters === most)?.[0] : undefined;
}
