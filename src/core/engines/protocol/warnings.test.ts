/*
 * Runs warning frames through `mapReceiptWarning` and checks the normal form of steer texts. The
 * mapper has three kinds of answer: a receipt, "ignore" for a receipt with nothing to tell, and
 * `undefined` for a warning that the user should see.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { mapReceiptWarning, normalizeSteerText } from './warnings.ts';

// A receipt without its text or request id becomes "ignore", while a bad `url` costs only that
// field. "constructor" exists on every plain object, so it guards the lookup by own keys.
for (const [frame, receipt] of [
  [{ code: 'history_restore_empty' }, { kind: 'history-restore-empty' }],
  [
    { code: 'steer_not_applied', text: ' a\r\nb ' },
    { kind: 'steer-not-applied', text: 'a\nb', code: 'steer_not_applied' },
  ],
  [{ code: 'steer_no_active_turn', text: ' ' }, 'ignore'],
  [{ code: 'approval_pending' }, 'ignore'],
  [
    { code: 'approval_timeout', request_id: 'r' },
    { kind: 'approval-timeout', requestId: 'r' },
  ],
  [{ code: 'approval_timeout' }, 'ignore'],
  [
    { code: 'clarify_timeout', request_id: 'r' },
    { kind: 'request-timeout', requestId: 'r', requestKind: 'clarify' },
  ],
  [
    { code: 'network_wait_exhausted', waited_seconds: '30' },
    { kind: 'network-wait-exhausted', waitedSeconds: 30 },
  ],
  [
    { code: 'browser_approval_revoke', url: 'file:///etc', context_id: 'c:1' },
    { kind: 'browser-approval-revoke', contextId: 'c:1' },
  ],
  [{ code: 'moa_unavailable', message: 'x' }, undefined],
  [{ code: 'constructor' }, undefined],
] as const) {
  test(`the warning ${JSON.stringify(frame)} ${receipt ? 'is a receipt' : 'is shown to the user'}`, () => {
    assert.deepEqual(mapReceiptWarning(frame), receipt);
  });
}

test('a steer text has one form, however often it is brought into it', () => {
  // The é, the line break and 7997 x make 7999 characters. The cut falls before the y, and the
  // second trim removes any space left at the end.
  const once = normalizeSteerText(` e\u0301\r${'x'.repeat(7997)}  y `);
  assert.equal(once, `é\n${'x'.repeat(7997)}`);
  assert.equal(normalizeSteerText(once), once);
});
