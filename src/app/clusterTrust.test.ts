/*
 * Checks the two helpers on their own, with stubs in place of the account service and the host.
 * The first stub reads a variable that the test changes between calls, which shows at what moment
 * the session and the token are looked up.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AuthSession } from '../core/accounts/service/sessionFile.ts';
import { clusterBlockedNotices, trustRequestFactory } from './clusterTrust.ts';

test('requests carry the token of the moment, and there are none without a user', async () => {
  let accessToken = '';
  const requestOf = trustRequestFactory({
    readSession: () => (accessToken ? ({ accessToken } as AuthSession) : null),
    requireBearer: () => accessToken,
    apiRequest: async (method, path, options) => ({ method, path, ...options }),
  });
  assert.equal(requestOf(), undefined);
  accessToken = 'old';
  const request = requestOf();
  // Changed after the request function was handed out: the call below must carry this token, not
  // "old".
  accessToken = 'renewed';
  assert.deepEqual(await request?.('POST', '/cluster/trust', { anchor: '138' }), {
    method: 'POST',
    path: '/api/cluster/trust',
    bearer: 'renewed',
    body: { anchor: '138' },
  });
});

test('the same message is shown once', () => {
  const shown: unknown[] = [];
  const notify = clusterBlockedNotices({ notify: async ({ body }) => void shown.push(body) });
  // The stub records the body before its promise settles, so nothing needs awaiting. The empty
  // message and the second "full" are dropped.
  for (const message of ['full', '', 'full', 'removed']) notify(message);
  assert.deepEqual(shown, ['full', 'removed']);
});
