/*
 * Checks that what a page sends is reduced to bounded items, and that a run answers with a result
 * even when it is blocked or its translator throws. The second test goes through ask, so the
 * registered handler runs as a whole, with fake services behind it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { silentLog } from '../../../base/log/log.ts';
import { openRegistry } from '../../../bridge/testing/askAsPage.ts';
import { itemsOf, registerContentTranslateHandlers } from './translation.ts';

test('what a page sends is taken item by item, and cut to size', () => {
  const sent = [
    { id: 'i'.repeat(400), text: 'a', owner: 'o'.repeat(300), batch: 1, user: true },
    { id: '', text: 'b' },
    7,
  ];
  const [item, ...others] = itemsOf(sent);
  // A flag counts only when it is exactly true, so batch: 1 is dropped while user: true stays.
  assert.deepEqual(item, { id: 'i'.repeat(300), text: 'a', owner: 'o'.repeat(200), user: true });
  // An empty text is still a string and is kept, so the 400 items are cut by number alone.
  assert.deepEqual([others, itemsOf(Array(400).fill({ id: 'a', text: '' })).length], [[], 300]);
});

test('a run that must not be, or goes wrong, lists every item as failed and throws nothing', async () => {
  for (const [isBlocked, reason] of [
    [true, 'residency'],
    [false, 'error'],
  ] as const) {
    const { registry, ask } = openRegistry();
    // In the blocked case this also proves the order: were it called, the reason would be 'error'
    // and not 'residency'.
    const translate = async () => {
      throw new Error('broken');
    };
    registerContentTranslateHandlers(registry, {
      translations: { translate, setConsent: () => true, state: () => ({ cached: {}, foreign: [] }) },
      translationBlockedByResidency: async () => isBlocked,
      log: silentLog,
    });
    const answer = await ask('CONTENT_TRANSLATE_RUN', {
      conversationId: 'a',
      locale: 'ar',
      items: [{ id: '1', text: 'x' }],
    });
    assert.deepEqual(answer, { ok: false, reason, translations: {}, failed: ['1'] });
  }
});
