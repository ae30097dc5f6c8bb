/*
 * Covers the reading of calls and results, and the digests and fingerprints built from them to
 * recognise repetition. It ends with the texts by which a tool's output asks for a person's
 * approval.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ToolUseFrame } from '../../../../agent/contract.ts';
import {
  detectApprovalRequiredText,
  mapToolResultPayload,
  mapToolUsePayload,
  sha,
  toolInputDigest,
  toolLoopFingerprint,
} from './toolCalls.ts';

test('reads a call as the agent sends it', () => {
  const frame = {
    type: 'toolUse',
    turn_id: 't1',
    tool_use_id: 'u1',
    tool_name: 'write_file',
    tool_input: { path: 'a.txt' },
    consequence: 'local_write',
    toolset: 'files',
  } as const satisfies ToolUseFrame;
  assert.deepEqual(mapToolUsePayload({ ...frame }), {
    toolUseId: 'u1',
    toolName: 'write_file',
    toolInput: { path: 'a.txt' },
    turnId: 't1',
    consequence: 'local_write',
    toolset: 'files',
  });
});

// Text is parsed only to look for a failure; the output keeps its exact form, leading space
// included. An empty error is no failure, a list is not searched for one, and broken JSON counts
// as plain text.
for (const [what, output, text, isError] of [
  ['no output', null, '', false],
  ['plain text', 'done', 'done', false],
  ['a record that tells of failure', { success: false }, '{"success":false}', true],
  ['text that parses as one', ' {"error":"no such file"}', ' {"error":"no such file"}', true],
  ['a record without a failure', '{"error":""}', '{"error":""}', false],
  ['a list', '[{"success":false}]', '[{"success":false}]', false],
  ['text that only begins like a record', '{success', '{success', false],
] as const) {
  test(`${what} ${isError ? 'counts as a failed' : 'is no failed'} result`, () => {
    assert.deepEqual(mapToolResultPayload({ tool_use_id: 'u', output }), { toolUseId: 'u', output: text, isError });
  });
}

test('the digest follows what an input says, not how its fields are ordered', () => {
  // Pins the algorithm's exact output. For the empty text the loop never runs, so the digest is
  // just the two starting values, 2166136261 and 16777619, in hex.
  assert.deepEqual([sha('abc'), sha('')], ['1a47e90b30b7f3cf', '811c9dc501000193']);
  // The fields are swapped at both levels, so sorting only the outer record would fail here.
  assert.equal(toolInputDigest({ a: [1, { b: 2, c: 3 }], d: 4 }), toolInputDigest({ d: 4, a: [1, { c: 3, b: 2 }] }));
  assert.notEqual(toolInputDigest([1, 2]), toolInputDigest([2, 1]));
  assert.equal(toolInputDigest(undefined), sha(''));
});

test('a failed result repeats whatever its input was, a successful one only with the same input', () => {
  // Holds the output equal and varies the input digest: both failures give "failed:" plus the
  // output's digest, while successes begin with "1:" and "2:".
  const same = (isError: boolean) => {
    const result = { toolUseId: 'u', output: 'x', isError };
    return toolLoopFingerprint('1', result) === toolLoopFingerprint('2', result);
  };
  assert.deepEqual([same(true), same(false)], [true, false]);
});

// The third row needs line starts to match inside a text. The fifth contains an asking phrase, but
// the explicit false overrules it. The long run of line breaks would take very long if the leading
// blanks in the pattern could cross lines.
for (const [output, isRequired] of [
  ['{"approval_required": true}', true],
  [{ status: 'approval_required' }, true],
  ['ok\n  Approval required: rm -rf build', true],
  ['I am asking the user for approval now', true],
  ['{"approval_required": false, "note": "not asking the user for approval"}', false],
  ['no approval_required here', false],
  ['\n'.repeat(200_000), false],
] as const) {
  // The cut keeps the name of the row with 200,000 line breaks readable.
  test(`${JSON.stringify(output).slice(0, 60)} ${isRequired ? 'asks' : 'does not ask'} for a person`, () => {
    assert.equal(detectApprovalRequiredText(output), isRequired);
  });
}
