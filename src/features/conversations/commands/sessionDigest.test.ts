/*
 * Takes one conversation through its states and asks for its digest after each change, over the
 * same requests a page would send. The stores and turns come from a shared test desk, while
 * sessions, use and progress are fixed answers.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openRegistry } from '../../../bridge/testing/askAsPage.ts';
import { openDesk } from '../turns/testing/desk.ts';
import { registerSessionDigestHandlers } from './sessionDigest.ts';

test('a chat tells at a glance whether somebody is at work in it, and what it took', async () => {
  const desk = await openDesk();
  const { id, turns } = desk;
  const usage = { tokensIn: 5, tokensOut: 2, totalTokens: 7, estimatedCostUSD: 0.1 };
  const { registry, ask } = openRegistry();
  registerSessionDigestHandlers(registry, {
    ...desk,
    sessionRegistry: { list: () => [] },
    usageOfConversations: () => ({ [id]: usage }),
    progressOfTask: () => undefined,
  });
  const state = async () => (await ask('SESSION_DIGEST_GET', id))?.state;
  assert.partialDeepStrictEqual(await ask('SESSION_DIGEST_GET', id), { conversationId: id, state: 'idle', usage });
  await desk.conversations.setStatus(id, 'wait_user');
  assert.equal(await state(), 'waiting');
  // The status is still wait_user here, so this shows that a running turn outweighs it.
  const release = turns.claim(id);
  assert.equal(await state(), 'working');
  release?.();
  assert.equal((await ask('SESSION_DIGEST_LIST')).length, 1);
  // An unknown id is answered with null, not with an error.
  assert.equal(await ask('SESSION_DIGEST_GET', 'gone'), null);
});
