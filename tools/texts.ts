// `npm run texts` lists every Chinese source text in the code that lacks a translation. The dictionaries are plain files,
// `texts/<locale>.json`, in the folder that owns the texts; here any of them counts.

import { globSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { readSources } from './floors.ts';

const locales = ['en-US', 'ar', 'vi', 'ms'];
const called =
  /\b(?:t|i18nKey|i18nMsg|tIn\([^,()]*,|translateIn\([^,()]*,)\s*\(?\s*(?:'((?:[^'\\\n]|\\.)*)'|"((?:[^"\\\n]|\\.)*)")/g;
const han = /\p{Script=Han}/u;

export interface Missing {
  readonly file: string;
  readonly key: string;
  readonly locales: string;
}

export function missingTranslations(root: string): Missing[] {
  const known = new Map(
    locales.map((locale) => {
      const files = globSync(`{src,pages}/**/texts/${locale}.json`, { cwd: root });
      return [
        locale,
        new Set(files.flatMap((file) => Object.keys(JSON.parse(readFileSync(join(root, file), 'utf8'))))),
      ];
    }),
  );
  const sources = readSources(root).filter(({ path }) => /^(src|pages)\//.test(path) && !path.endsWith('.test.ts'));
  return sources.flatMap(({ path, text }) => {
    const keys = new Set([...text.matchAll(called)].map((match) => plainText(match[1] ?? match[2] ?? '')));
    return [...keys]
      .filter((key) => han.test(key))
      .map((key) => ({ file: path, key, locales: locales.filter((locale) => !known.get(locale)?.has(key)).join(' ') }))
      .filter((missing) => missing.locales !== '');
  });
}

/** The text behind a quoted literal. */
function plainText(literal: string): string {
  return literal.replace(
    /\\(u\{([0-9a-f]+)\}|u([0-9a-f]{4})|.)/gi,
    (_, char: string, braced?: string, four?: string) => {
      if (braced ?? four) return String.fromCodePoint(Number.parseInt(braced ?? four ?? '', 16));
      return { n: '\n', t: '\t', r: '\r' }[char] ?? char;
    },
  );
}

if (import.meta.main) {
  const missing = missingTranslations(dirname(import.meta.dirname));
  const chosen = process.argv.slice(2);
  for (const { file, key, locales } of missing) {
    if (chosen.length === 0 || chosen.some((path) => file.startsWith(path)))
      console.log(`${file}  ${key}  (${locales})`);
  }
}
