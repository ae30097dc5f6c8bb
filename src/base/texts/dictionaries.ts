// Joins the dictionaries that lie beside the code, `texts/<locale>.json` in any folder, and hands them to the translation
// layer. A language is read when the first text in it is asked for; the language of the source texts costs nothing.

import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { type Dictionary, registerDictionary, SOLUTION_DICT_LOCALES } from './translate.ts';

export function openDictionaries(folders: readonly string[]): void {
  let found: readonly string[] | undefined;
  for (const locale of SOLUTION_DICT_LOCALES) {
    registerDictionary(locale, () => {
      found ??= folders.flatMap(textFoldersIn);
      return Object.assign({}, ...found.map((folder) => readDictionary(join(folder, `${locale}.json`))));
    });
  }
}

/** Names with a dot are files; asking the file system what each one is would take longer than all the reading. */
function textFoldersIn(folder: string): string[] {
  const inside = orElse([], () => readdirSync(folder)).filter((name) => !name.includes('.'));
  return inside.flatMap((name) => (name === 'texts' ? [join(folder, name)] : textFoldersIn(join(folder, name))));
}

const readDictionary = (path: string): Dictionary => orElse({}, () => JSON.parse(readFileSync(path, 'utf8')));

/** What is missing or damaged only leaves its texts untranslated. */
function orElse<Answer>(otherwise: Answer, read: () => Answer): Answer {
  try {
    return read();
  } catch {
    return otherwise;
  }
}
