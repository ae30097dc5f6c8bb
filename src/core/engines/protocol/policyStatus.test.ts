/*
 * Hands hand-written agent records to the two mappers and compares what comes back. The comparison
 * is strict, so a field that should be left out fails the test even when its value is undefined.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { mapAgentPolicyStatus, mapSandboxCapability } from './policyStatus.ts';

test('reads what an agent says of its policy, bounded and on single lines', () => {
  // The number and the blank text clean to nothing and take up no room, so the fifty kept are the
  // first two and 48 times "more".
  const issues = [{ code: 1 }, 'two\nlines', 5, ' ', ...Array(60).fill('more')];
  // The version becomes text, -2.5 floors to -3 and is raised to 0, and "yes" is dropped because
  // only real booleans count.
  const exec_policy = { version: 3, rules: -2.5, fail_closed: 'yes' };
  const status = mapAgentPolicyStatus({
    policy_status: { issues, network_enabled: false, preauthorized: 1, exec_policy },
  });
  assert.equal(status?.issues.length, 50);
  assert.deepEqual(
    { ...status, issues: status?.issues.slice(0, 3) },
    {
      sources: [],
      issues: ['{"code":1}', 'two lines', 'more'],
      networkEnabled: false,
      execPolicy: { version: '3', rules: 0 },
    },
  );
  assert.equal(mapAgentPolicyStatus({ policy_status: [] }), undefined);
});

// Naming a backend, even a blank one, is enough to get a record; other capabilities alone give
// undefined.
for (const [caps, sandbox] of [
  [{ steer: true }, undefined],
  [{ sandbox_backend: ' ' }, { backend: 'none', guarantees: {}, degraded: [] }],
  [
    { sandbox_backend: 'seatbelt', sandbox_guarantees: { write_confined: true, network_isolation: 'yes' } },
    { backend: 'seatbelt', guarantees: { writeConfined: true }, degraded: [] },
  ],
] as const) {
  test(`${JSON.stringify(caps)} ${sandbox ? 'describes' : 'says nothing of'} a sandbox`, () => {
    assert.deepEqual(mapSandboxCapability({ caps }), sandbox);
  });
}
