/*
 * Feeds answers to parseRespondDecision and compares what it reads from them, or checks that it
 * refuses them.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { parseRespondDecision } from './decisions.ts';

// A null decision counts as none, so approved decides; approved: true contradicts deny_abort and
// is refused. A reason comes back only with a denial, a prefix only with allow_prefix.
for (const [answer, expected] of [
  [{ approved: true }, { requested: 'allow_once' }],
  [{ approved: true, rememberForSession: true, reason: 'fine' }, { requested: 'allow_session' }],
  [
    { approved: false, reason: ' not\0 now ' },
    { requested: 'deny_continue', reason: 'not now' },
  ],
  [{ decision: null, approved: false }, { requested: 'deny_continue' }],
  [{ decision: 'deny_abort', approved: 'yes' }, { requested: 'deny_abort' }],
  [
    { decision: 'allow_prefix', prefix: ['git'] },
    { requested: 'allow_prefix', prefix: ['git'] },
  ],
  [{ decision: 'allow_once', prefix: ['git'] }, { requested: 'allow_once' }],
  [{ decision: 'deny_abort', approved: true }, undefined],
  [{ decision: 'maybe' }, undefined],
  [{}, undefined],
] as const) {
  test(`${JSON.stringify(answer)} is ${expected ? `"${expected.requested}"` : 'refused'}`, () => {
    const parsed = parseRespondDecision(answer);
    // Strict equality also fails on surplus keys, such as a reason kept with an approval.
    if (expected) assert.deepEqual(parsed, { ok: true, ...expected });
    else assert.equal(parsed.ok, false);
  });
}
