import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { SOLUTION_DICT_LOCALES } from '../src/base/texts/translate.ts';
import { readSources } from '../tools/floors.ts';
import { sourceTextsIn } from '../tools/texts.ts';

const root = dirname(import.meta.dirname);
const sources = readSources(root).filter(({ path }) => path.startsWith('pages/') && !path.endsWith('.test.ts'));
const shown = new Set(sources.flatMap(({ text }) => sourceTextsIn(text)));

// The dictionaries beside the main process's code don't reach the pages.
for (const locale of SOLUTION_DICT_LOCALES) {
  test(`the pages bring a translation of each of their own texts, and no others: ${locale}`, () => {
    const dictionary = JSON.parse(readFileSync(join(root, 'pages', 'texts', `${locale}.json`), 'utf8'));
    assert.deepEqual(Object.keys(dictionary).sort(), [...shown].sort());
  });
}
