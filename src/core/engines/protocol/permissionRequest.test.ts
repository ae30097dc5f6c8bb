/*
 * Checks how `mapPermissionRequestPayload` turns the agent's snake_case frame into the payload for
 * the user interface. One full request is compared as a whole, then small frames with few fields
 * test the risk levels and the limits on lists and texts.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { PermissionRequestFrame } from '../../../../agent/contract.ts';
import { mapPermissionRequestPayload } from './permissionRequest.ts';

test('shows a request as the agent sends it', () => {
  const frame = {
    type: 'permissionRequest',
    turn_id: 't1',
    request_id: 'r1',
    tool_name: 'write_file',
    tool_input: { path: '/w/a.txt' },
    reason: 'Outside the folder',
    consequence: 'local_write',
    cwd: '/w',
    file_changes: [{ path: '/w/a.txt', diff: '+a' }],
    available_decisions: ['allow_session', 'deny_abort'],
  } as const satisfies PermissionRequestFrame;
  // The frame has no `risk_level`, hence "medium". The strict comparison also proves that absent
  // optional fields leave no key with an undefined value.
  assert.deepEqual(mapPermissionRequestPayload({ ...frame }), {
    requestId: 'r1',
    toolName: 'write_file',
    description: 'Outside the folder',
    riskLevel: 'medium',
    toolInput: { path: '/w/a.txt' },
    cwd: '/w',
    fileChanges: [{ path: '/w/a.txt', diff: '+a' }],
    availableDecisions: ['allow_session', 'deny_abort'],
    turnId: 't1',
    consequence: 'local_write',
  });
});

// `riskLevel` replaces the exact text "extreme" alone, while `severity` ignores case. So "EXTREME"
// passes through unchanged as a level and still counts as extreme.
for (const [risk, level, severity] of [
  ['extreme', 'high', 'extreme'],
  ['EXTREME', 'EXTREME', 'extreme'],
  ['low', 'low', undefined],
] as const) {
  test(`the risk "${risk}" is shown as "${level}"`, () => {
    const { riskLevel, severity: shown } = mapPermissionRequestPayload({ risk_level: risk });
    assert.deepEqual([riskLevel, shown], [level, severity]);
  });
}

test('bounds its lists and leaves out entries that it cannot use', () => {
  const { suggestedPrefix, fileChanges, availableDecisions } = mapPermissionRequestPayload({
    suggested_prefix: ['x'.repeat(300), ...Array(40).fill('git'), 5],
    file_changes: [null, { path: ' ' }, { path: 'a', diff: 'd'.repeat(70_000) }],
    available_decisions: ['Allow', 7],
  });
  // The word of 300 characters and the number are dropped first; the 40 that remain are then cut
  // to 32.
  assert.equal(suggestedPrefix?.length, 32);
  assert.deepEqual(fileChanges, [{ path: 'a', diff: 'd'.repeat(65_536) }]);
  // "Allow" fails for its capital letter and 7 isn't text, which leaves an empty list, given as
  // undefined.
  assert.equal(availableDecisions, undefined);
});
