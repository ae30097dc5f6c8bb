/*
 * Checks the choice of the interface language, from the pure rules up to the state that the main
 * process keeps. The first tests feed tags and signals into functions without memory. The last two
 * call functions that remember the current locale and a choice not yet delivered, so their steps
 * only make sense in the order written.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  flushPendingUserLocale,
  getMainLocaleState,
  initMainLocale,
  markLocaleFromConfig,
  markPendingUserLocale,
  readSystemLocaleSignals,
} from './mainLocale.ts';
import { regionOfLocale, resolveDefaultUiLocale } from './uiLocale.ts';

// The first readable language decides even if it is unsupported: fr-FR before zh-CN gives English.
// Regions count only when no language can be read, as with "und".
for (const [explicit, languages, regionLocales, locale, source] of [
  ['ar', ['zh-CN'], [], 'ar', 'explicit'],
  ['fr', ['vi-VN'], [], 'vi', 'system-language'],
  [undefined, ['zh-Hant-TW'], [], 'zh-CN', 'system-language'],
  [undefined, ['yue-HK', 'en'], [], 'zh-CN', 'system-language'],
  [undefined, ['fr-FR', 'zh-CN'], [], 'en-US', 'unsupported-language'],
  [undefined, [], ['zh_CN.UTF-8'], 'zh-CN', 'region'],
  [undefined, ['und'], ['en-HK'], 'en-US', 'region'],
  [undefined, [''], ['C', 'cn'], 'en-US', 'fallback'],
] as const) {
  test(`${explicit ?? 'no setting'}, languages [${languages}], regions [${regionLocales}]: ${locale}`, () => {
    assert.deepEqual(resolveDefaultUiLocale(explicit, { languages, regionLocales }), { locale, source });
  });
}

test('finds the region of a tag', () => {
  // A tag of one piece is a region only in capitals, since "cn" could be a language. After a
  // language, a four-letter script is skipped and case doesn't matter.
  const regions = {
    CN: 'CN',
    cn: undefined,
    'zh-Hans-cn': 'CN',
    'es-419': '419',
    'en-US-posix': 'US',
    'sr-Latn-x': undefined,
  };
  for (const [tag, region] of Object.entries(regions)) assert.equal(regionOfLocale(tag), region, tag);
});

test('a system query that fails changes only its own signal', () => {
  const fail = () => {
    throw new Error('not on this platform');
  };
  const { languages, regionLocales } = readSystemLocaleSignals({
    preferredLanguages: fail,
    systemLocale: () => 'ar-SA',
  });
  // The failed query leaves an empty list, and the system locale still arrives as the first region
  // signal.
  assert.deepEqual([languages, regionLocales?.[0]], [[], 'ar-SA']);
  assert.deepEqual(readSystemLocaleSignals({ applicationLocale: () => 'vi' }).languages, ['vi']);
});

test('the setting wins over the system and is known as such', () => {
  assert.deepEqual(initMainLocale(undefined, 'ms-MY'), { locale: 'ms', source: 'os' });
  assert.deepEqual(initMainLocale('vi', 'ms-MY'), { locale: 'vi', source: 'config' });
  // Sets the source back to "os", so that the next call has something to change.
  initMainLocale(undefined, 'ms-MY');
  markLocaleFromConfig('ar');
  assert.deepEqual(getMainLocaleState(), { locale: 'ar', source: 'config' });
});

test('a chosen language waits until it is delivered, also when a newer choice comes meanwhile', async () => {
  markPendingUserLocale('vi');
  // A delivery that yields null, like the rejected one below, leaves the choice waiting for the
  // next attempt.
  assert.equal(await flushPendingUserLocale(async () => null), undefined);
  await assert.rejects(flushPendingUserLocale(() => Promise.reject(new Error('offline'))));
  const first = await flushPendingUserLocale(async ({ locale }) => {
    // A newer choice made during delivery must outlive the end of the older one: "vi" is delivered
    // first, then "ar", then nothing is left.
    markPendingUserLocale('ar');
    return locale;
  });
  const second = await flushPendingUserLocale(async ({ locale }) => locale);
  const third = await flushPendingUserLocale(async ({ locale }) => locale);
  assert.deepEqual([first, second, third], ['vi', 'ar', undefined]);
});
