import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { SOLUTION_DICT_LOCALES } from '../src/base/texts/translate.ts';
import { readSources } from '../tools/floors.ts';
import { sourceTextsIn } from '../tools/texts.ts';

const root = dirname(import.meta.dirname);
// What the agent's tools are called is said once, for the pages and the main process.
const isShown = (path: string) => path === 'agent/contract.ts' || /^pages\/.*(?<!\.test\.ts)$/.test(path);
const sources = readSources(root).filter(({ path }) => isShown(path));
const shown = new Set(sources.flatMap(({ text }) => sourceTextsIn(text)));

// Of the dictionaries beside the main process's code only that of the shared words reaches the pages.
for (const locale of SOLUTION_DICT_LOCALES) {
  test(`the pages bring a translation of each of their own texts, and no others: ${locale}`, () => {
    const keysIn = (folder: string) =>
      Object.keys(JSON.parse(readFileSync(join(root, folder, 'texts', `${locale}.json`), 'utf8')));
    const shared = keysIn('src/bridge/vocabulary');
    assert.deepEqual(keysIn('pages').sort(), [...shown].filter((text) => !shared.includes(text)).sort());
  });
}
