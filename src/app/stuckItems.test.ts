/*
 * Sets up a device where `conversations.json` is recorded as pending for one account, and checks
 * that the notice appears once that account is active and not before.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { AccountScope } from '../core/accounts/accountScope.ts';
import { PENDING_FILE } from '../core/accounts/moving/pendingItems.ts';
import { emptyDevice, writeFiles } from '../core/accounts/testing/homes.ts';
import { tellOfStuckItems } from './stuckItems.ts';

const key = '0123456789abcdef';

test('people are told what a start could not bring into their account, and nothing else', async () => {
  const device = emptyDevice();
  const scope = new AccountScope(device);
  const shown: (string | undefined)[] = [];
  const tell = () => tellOfStuckItems({ notify: async ({ body }) => void shown.push(body) }, scope);
  // The owner is the key made active further down.
  const waiting = { owner: key, stage: 'pending', since: '', bootFailures: 1, lastError: 'EBUSY' };
  writeFiles(device, { 'conversations.json': '[]', [PENDING_FILE]: { items: { 'conversations.json': waiting } } });
  await tell(); // nobody is signed in
  assert.deepEqual(shown, []);
  scope.setActiveAccountKey(key);
  await tell();
  // The body speaks of chats in people's words, so the test looks for that and not for the file
  // name.
  assert.match(shown.join(), /对话记录/);
});
