/*
 * Drives the session store through two replacements in a temporary account folder, then reads the
 * ids back through a second store.
 */
import assert from 'node:assert/strict';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { AccountScope } from '../../../../core/accounts/accountScope.ts';
import { GroupSessionStore } from './memberSessions.ts';

test('a session that keeps failing makes room, and is forgotten with the group all the same', () => {
  const scope = new AccountScope(mkdtempSync(join(tmpdir(), 'members-')));
  const store = new GroupSessionStore(scope);
  // Three failures reach the threshold, so the getOrCreate that follows gives a new session.
  const replaced = () => {
    const { sessionId } = store.getOrCreate('task', 'writer');
    for (let turn = 0; turn < 3; turn++) store.markFailure('task', 'writer');
    return sessionId;
  };
  const sessions = [replaced(), replaced(), store.getOrCreate('task', 'writer').sessionId];
  store.markReceived('task', 'writer', 'line');
  assert.equal(new Set(sessions).size, 3);
  // A fresh store has only the file to go by; earlier ids come first, oldest to newest.
  assert.deepEqual(new GroupSessionStore(scope).forget('task'), sessions);
});
