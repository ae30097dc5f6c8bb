import assert from 'node:assert/strict';
import { test } from 'node:test';
import { nextTick, shallowRef } from 'vue';
import type { TranslationItem } from '../../src/bridge/requests/translations.ts';
import type { Utterance } from '../bridge.ts';

const MOST_ITEMS = 300;

test('of a long chat every reply can be translated, also when its tools have cut the replies into many pieces', async () => {
  const taken = (items: readonly TranslationItem[]) => items.slice(0, MOST_ITEMS).map(({ id }) => id);
  const contentTranslate = {
    state: async (_id: string, _locale: string, items: readonly TranslationItem[]) => ({
      cached: {},
      foreign: taken(items),
    }),
    setConsent: async () => ({ ok: true }),
    run: async (_id: string, _locale: string, items: readonly TranslationItem[]) => ({
      ok: true,
      translations: Object.fromEntries(taken(items).map((id) => [id, 'x'])),
      failed: [],
    }),
  };
  Object.assign(globalThis, { quorvane: { contentTranslate } });
  const { ChatTranslations } = await import('./translations.ts');
  const segments = Array.from({ length: 20 }, () => ({ type: 'text', text: 'Done.' }));
  const replies = Array.from({ length: 40 }, (_, id) => ({ id: `${id}`, speakerId: 'a', meta: { segments } }));
  const utterances = shallowRef<readonly Utterance[]>([]);
  const translations = new ChatTranslations('a', utterances);
  const kinds = () => new Set(utterances.value.map((reply) => translations.kindOf(reply)));
  utterances.value = replies as unknown as readonly Utterance[];
  await nextTick();
  await new Promise(setImmediate);
  assert.deepEqual([...kinds()], ['foreign']);
  await translations.follow(true, utterances.value);
  assert.deepEqual([...kinds()], ['translated']);
  translations.stop();
});
