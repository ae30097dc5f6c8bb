/*
 * Checks what a person's answer becomes on its way to the agent's process and to the runtime
 * service. Each row pairs a yes or no with optional details and gives the fields expected for an
 * agent that takes detailed decisions. The later tests cover an agent that doesn't, and the body
 * for the service, which is built from the same normalized decision.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { buildApprovalResolveBody, buildControlResponseFrame } from './permissions.ts';

// When the yes or no contradicts the decision, "deny_continue" results, whichever of them said no.
// An unusable prefix falls back to "allow_once": the tab inside a word survives trimming, and 17
// words are one too many. "Fine" disappears because a reason goes only with a denial.
for (const [approved, detail, answer] of [
  [true, undefined, { behavior: 'allow', decision: 'allow_once' }],
  [false, undefined, { behavior: 'deny', decision: 'deny_continue' }],
  [true, { decision: 'deny_always' }, { behavior: 'deny', decision: 'deny_continue' }],
  [false, { decision: 'allow_always' }, { behavior: 'deny', decision: 'deny_continue' }],
  [true, { decision: 'allow_session' }, { behavior: 'allow', decision: 'allow_session', remember_for_session: true }],
  [
    true,
    { decision: 'allow_prefix', prefix: [' git ', 'status'] },
    { behavior: 'allow', decision: 'allow_prefix', prefix: ['git', 'status'] },
  ],
  [true, { decision: 'allow_prefix', prefix: ['git', 'a\tb'] }, { behavior: 'allow', decision: 'allow_once' }],
  [true, { decision: 'allow_prefix', prefix: Array(17).fill('x') }, { behavior: 'allow', decision: 'allow_once' }],
  [true, { reason: 'Fine' }, { behavior: 'allow', decision: 'allow_once' }],
  [
    false,
    { decision: 'deny_abort', reason: ' Not\u2028 here\nnor there\0 ' },
    { behavior: 'deny', decision: 'deny_abort', reason: 'Not here\nnor there' },
  ],
] as const) {
  test(`${approved ? 'yes' : 'no'} with ${JSON.stringify(detail)} reads as "${answer.decision}"`, () => {
    // Takes off the two fields that are the same in each row, so the rows list just what the
    // answer decides.
    const { type, request_id, ...given } = buildControlResponseFrame('r1', approved, detail, true);
    assert.deepEqual(given, answer);
  });
}

test('an agent that knows only yes and no is told no more', () => {
  const always = buildControlResponseFrame('r1', true, { decision: 'allow_always' }, false);
  assert.deepEqual(always, { type: 'control_response', request_id: 'r1', behavior: 'allow' });
  const prefix = buildControlResponseFrame('r1', true, { decision: 'allow_prefix', prefix: ['git'] }, false);
  // Both the decision and its prefix are held back, which leaves a plain yes.
  assert.deepEqual(prefix, always);
});

test('the runtime service gets the same answer under both of its session names', () => {
  // `remember_for_session` is sent even though the last argument is false; that argument holds
  // back only `decision` and `prefix`.
  assert.deepEqual(buildApprovalResolveBody('s1', 'r1', true, { decision: 'allow_session' }, false), {
    session_key: 's1',
    session_id: 's1',
    request_id: 'r1',
    choice: 'allow',
    remember_for_session: true,
  });
});
