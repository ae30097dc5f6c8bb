/*
 * Tests the translating of chat replies against a stub of the bridge that handles a limited number
 * of items per request. The stub records which items each run asked for, and the tests decide
 * through a replaceable function which of them get translated. Both are shared by the tests in
 * this file, so their order matters.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { nextTick, shallowRef } from 'vue';
import type { TranslationItem } from '../../src/bridge/requests/translations.ts';
import type { Utterance } from '../bridge.ts';

/** What the main process takes at once. */
const MOST_ITEMS = 300;
const asked: (readonly string[])[] = [];
let canTranslate = (_id: string) => true;

/**
 * Whatever exceeds the limit is silently ignored, so a caller that sends too much at once ends up
 * with pieces lacking.
 */
const taken = (items: readonly TranslationItem[]) => items.slice(0, MOST_ITEMS).map(({ id }) => id);
const contentTranslate = {
  state: async (_id: string, _locale: string, items: readonly TranslationItem[]) => {
    return { cached: {}, foreign: taken(items) };
  },
  setConsent: async () => ({ ok: true }),
  run: async (_id: string, _locale: string, items: readonly TranslationItem[]) => {
    asked.push(items.map(({ id }) => id));
    // A piece that can't be translated is just absent from the result; the run still reports
    // success and no failures.
    const translated = taken(items).filter(canTranslate);
    return { ok: true, translations: Object.fromEntries(translated.map((id) => [id, 'x'])), failed: [] };
  },
};
Object.assign(globalThis, { quorvane: { contentTranslate } });
/**
 * Imported here and not at the top, since static imports are evaluated before the stub is in
 * place.
 */
const { ChatTranslations } = await import('./translations.ts');

/** A chat whose tools have cut each reply into pieces. */
async function openChat(replies: number, pieces: number) {
  const segments = Array.from({ length: pieces }, () => ({ type: 'text', text: 'Done.' }));
  const utterances = shallowRef<readonly Utterance[]>([]);
  const translations = new ChatTranslations('a', utterances);
  utterances.value = Array.from({ length: replies }, (_, id) => {
    return { id: `${id}`, speakerId: 'a', meta: { segments } } as unknown as Utterance;
  });
  await nextTick();
  // Lets Vue's watchers run and then the stub's promises settle, so that the state of the pieces
  // is known before a test looks.
  await new Promise(setImmediate);
  // A single entry means that all replies are of the same kind.
  const kinds = () => [...new Set(utterances.value.map((reply) => translations.kindOf(reply)))];
  return { translations, utterances: utterances.value, kinds };
}

test('of a long chat every reply can be translated', async () => {
  // 40 replies of 20 pieces make 800, which takes at least three requests of 300.
  const { translations, utterances, kinds } = await openChat(40, 20);
  assert.deepEqual(kinds(), ['foreign']);
  await translations.follow(true, utterances);
  assert.deepEqual(kinds(), ['translated']);
});

test('what is missing of a translation can be asked for again, alone', async () => {
  const { translations, utterances } = await openChat(1, 3);
  const [reply] = utterances as [Utterance];
  const shown = () => translations.partsOf(reply).map(({ text }) => text);
  // The id joins the reply's id and the position of the piece, so this holds back the second of
  // three.
  canTranslate = (id) => id !== '0/1';
  await translations.translate(reply);
  assert.deepEqual([shown(), translations.canTranslate(reply)], [['x', 'Done.', 'x'], true]);
  canTranslate = () => true;
  await translations.translate(reply);
  assert.deepEqual([shown(), translations.canTranslate(reply)], [['x', 'x', 'x'], false]);
  // The two pieces that were translated the first time aren't sent again.
  assert.deepEqual(asked.at(-1), ['0/1']);
});
