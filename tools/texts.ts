// `npm run texts` lists every Chinese source text in the code that lacks a translation, or whose translation has other
// placeholders. The dictionaries are plain files, `texts/<locale>.json`, in the folder that owns the texts; here any of
// them counts, but pages bring only their own and that of the shared words.

import { globSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { containsHanText } from '../src/base/texts/hanText.ts';
import { SOLUTION_DICT_LOCALES } from '../src/base/texts/translate.ts';
import { readSources } from './floors.ts';

/** Functions that take a source text, the last two behind a locale. */
const call = /\b(?:(?:t|i18nKey|i18nMsg|localeForms|notBuilt)|(tIn|translateIn))\(/g;
const token =
  /'((?:[^'\\\n]|\\.)*)'|"((?:[^"\\\n]|\\.)*)"|`((?:[^`\\]|\\[\s\S])*)`|\/\/.*|\/\*[\s\S]*?\*\/|[([{]|[)\]}]|[,+]|[^'"`/()[\]{},+\s]+|\s+|\//gy;

export interface Missing {
  readonly file: string;
  readonly key: string;
  readonly locales: string;
}

export function missingTranslations(root: string): Missing[] {
  const dictionaries = SOLUTION_DICT_LOCALES.map((locale) => {
    const files = globSync(`{src,pages,agent}/**/texts/${locale}.json`, { cwd: root });
    const read = (file: string) => Object.entries<string>(JSON.parse(readFileSync(join(root, file), 'utf8')));
    const ofPages = files.filter((file) => /^(?:pages|src\/bridge\/vocabulary)\//.test(file.replaceAll('\\', '/')));
    return { locale, all: new Map(files.flatMap(read)), ofPages: new Map(ofPages.flatMap(read)) };
  });
  const sources = readSources(root).filter(
    ({ path }) => /^(src|pages|agent)\//.test(path) && !path.endsWith('.test.ts'),
  );
  return sources.flatMap(({ path, text }) =>
    sourceTextsIn(text).flatMap((key) => {
      const faults = dictionaries.flatMap(({ locale, all, ofPages }) => {
        const translation = (path.startsWith('pages/') ? ofPages : all).get(key);
        if (translation === undefined) return [locale];
        return hasPlaceholdersOf(key, translation) ? [] : [`${locale} has other placeholders`];
      });
      return faults.length > 0 ? [{ file: path, key, locales: faults.join(', ') }] : [];
    }),
  );
}

/** The Chinese texts that code hands to the translation layer, however the call is written. */
export function sourceTextsIn(code: string): string[] {
  const texts = Array.from(code.matchAll(call), (match) =>
    argumentTexts(code, match.index + match[0].length, match[1] ? 1 : 0),
  );
  return [...new Set(texts.flat())].filter(containsHanText);
}

/** The quoted texts of one argument: both sides of a choice, and pieces joined by "+" as one. */
function argumentTexts(code: string, start: number, wanted: number): string[] {
  const texts: string[] = [];
  let depth = 0;
  let argument = 0;
  let joins = false;
  token.lastIndex = start;
  for (let match = token.exec(code); match && depth >= 0 && argument <= wanted; match = token.exec(code)) {
    const [whole, ...quoted] = match;
    const literal = quoted.find((text) => text !== undefined);
    if (/^(\s|\/[/*])/.test(whole)) continue;
    if (literal !== undefined && depth === 0 && argument === wanted) {
      texts.push((joins ? (texts.pop() ?? '') : '') + plainText(literal));
    } else if (/^[([{]$/.test(whole)) depth++;
    else if (/^[)\]}]$/.test(whole)) depth--;
    else if (whole === ',' && depth === 0) argument++;
    joins = whole === '+';
  }
  return texts;
}

/** The text behind a quoted literal. */
function plainText(literal: string): string {
  return literal.replace(
    /\\(u\{([0-9a-f]+)\}|u([0-9a-f]{4})|[\s\S])/gi,
    (_, char: string, braced?: string, four?: string) => {
      if (braced ?? four) return String.fromCodePoint(Number.parseInt(braced ?? four ?? '', 16));
      return { n: '\n', t: '\t', r: '\r', '\n': '' }[char] ?? char;
    },
  );
}

/** A plural form may leave the count out. */
function hasPlaceholdersOf(key: string, translation: string): boolean {
  const namesIn = (text: string) => new Set(text.match(/\{[\w.]+\}/g));
  const wanted = namesIn(key);
  // Only the last plural form has to say everything: "one file" needs no number.
  const last = translation.replaceAll("{'|'}", '').split('|').at(-1) ?? '';
  return namesIn(last).size === wanted.size && namesIn(translation).isSubsetOf(wanted);
}

if (import.meta.main) {
  const missing = missingTranslations(dirname(import.meta.dirname));
  const chosen = process.argv.slice(2);
  for (const { file, key, locales } of missing) {
    if (chosen.length === 0 || chosen.some((path) => file.startsWith(path)))
      console.log(`${file}  ${key}  (${locales})`);
  }
}
