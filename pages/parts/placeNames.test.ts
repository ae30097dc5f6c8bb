/*
 * Checks that names of places in sentences are found and lead to the right addresses: first in
 * samples, then in sentences gathered from the sources, then in the dictionary of each locale. The
 * locale is shared by all tests and decides which pattern is used, so it has to be set before a
 * sentence is taken apart.
 */
import assert from 'node:assert/strict';
import { globSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { after, test } from 'node:test';
import {
  type Dictionary,
  registerDictionary,
  SOLUTION_DICT_LOCALES,
  setLocale,
} from '../../src/base/texts/translate.ts';
import { piecesOf } from './placeNames.ts';

const root = dirname(dirname(import.meta.dirname));
after(() => setLocale('zh-CN'));

const linksIn = (sentence: string) =>
  piecesOf(sentence).flatMap(({ text, address }) => (address ? [`${text}: ${address}`] : []));

// The addresses behind each sentence are gathered into `links`, so the last row expects none. A
// bare 设置 or 审批 outside quotation marks doesn't count.
for (const [sentence, ...links] of [
  ['请到「设置 → AI 模型」换一个模型。', '设置 → AI 模型: /settings?section=ai-models'],
  [
    '到设置›模型配置或设置>账号看看',
    '设置›模型配置: /settings?section=ai-models',
    '设置>账号: /settings?section=account',
  ],
  ['设置在「设置 → 连接器」里', '设置 → 连接器: /settings?section=connectors'],
  ['在「审批」里处理，审批后继续', '审批: /approvals'],
  ['请到「设置 → 没有的东西」看看'],
] as const) {
  test(`in "${sentence}" ${links.length} names lead somewhere`, () => {
    setLocale('zh-CN');
    assert.deepEqual(linksIn(sentence), links);
  });
}

test('every part of the settings that a sentence of ours leads to is there', () => {
  setLocale('zh-CN');
  // Windows has settings, too.
  const isOfWindows = (file: string) => file.endsWith('mainWindow/recovery.ts');
  // Tests are left out, as they may name places that don't exist on purpose, like 没有的东西 above.
  const files = globSync('{src,agent,pages}/**/*.{ts,vue}', { cwd: root }).filter(
    (file) => !file.includes('.test.') && !isOfWindows(file),
  );
  const named = files.flatMap((file) => readFileSync(join(root, file), 'utf8').match(/「设置 → [^」]+」/g) ?? []);
  // Without this, a search that finds no files or sentences would pass with an empty list.
  assert.ok(named.length > 0);
  assert.deepEqual(
    [...new Set(named)].filter((name) => linksIn(name).length === 0),
    [],
  );
});

for (const locale of SOLUTION_DICT_LOCALES) {
  test(`translated sentences name places as the places are called: ${locale}`, () => {
    const files = globSync(`{src,pages}/**/texts/${locale}.json`, { cwd: root });
    const dictionary: Dictionary = Object.assign(
      {},
      ...files.map((file) => JSON.parse(readFileSync(join(root, file), 'utf8'))),
    );
    // This has to come before the first sentence is read in this locale: the pattern is made from
    // the translated names once and then kept.
    registerDictionary(locale, dictionary);
    const addressesIn = (sentence: string) => piecesOf(sentence).flatMap(({ address }) => address ?? []);
    // Only entries whose source leads somewhere are compared, and the order of the addresses
    // counts, too.
    const wrong = Object.entries(dictionary).filter(([source, translation]) => {
      setLocale('zh-CN');
      const wanted = addressesIn(source);
      setLocale(locale);
      return wanted.length > 0 && addressesIn(translation).join() !== wanted.join();
    });
    assert.deepEqual(wrong, []);
  });
}
