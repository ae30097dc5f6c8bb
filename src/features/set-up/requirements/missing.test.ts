/*
 * Feeds outputs of tools to the detection of missing things and compares the keys of the needs
 * that come out. The first tests look at single calls, the last at a whole turn, where later calls
 * and the final reply decide whether a need still counts.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { missingFromToolCall, type ToolOutput, unresolvedMissing } from './missing.ts';
import { requirementKey } from './requirement.ts';

// An empty `wanted` means that no need may be found. The same shell message counts from the
// terminal but not from `read_file`, and "build.sh" is a script of the work rather than a program
// to install. "yaml.nodes" is reduced to its top module.
for (const [toolName, output, wanted] of [
  ['terminal', '/bin/bash: line 1: jq: command not found', 'command:jq'],
  ['terminal', '/bin/sh: 1: ffmpeg: not found', 'command:ffmpeg'],
  ['terminal', '{"output":"zsh: command not found: rg"}', 'command:rg'],
  ['terminal', "'pandoc' is not recognized as an internal or external command", 'command:pandoc'],
  ['terminal', "ModuleNotFoundError: No module named 'yaml.nodes'", 'python:yaml'],
  ['terminal', '/bin/bash: line 1: build.sh: command not found', ''],
  ['read_file', '/bin/bash: line 1: jq: command not found', ''],
  ['mcp_crm_list', '401 Unauthorized', 'connector:crm'],
  ['email_send', '{"error":"smtp_auth_failed"}', 'mail'],
  ['mcp_crm_list', 'No such customer', ''],
] as const) {
  test(`${toolName} says "${output}": ${wanted || 'nothing is missing'}`, () => {
    assert.equal(
      missingFromToolCall({ toolName, output, status: 'error', isError: true }).map(requirementKey).join(),
      wanted,
    );
  });
}

test('what a person or a rule has refused lacked nothing', () => {
  const call = { toolName: 'mcp_crm_send', status: 'error', isError: true, output: 'This is forbidden here' } as const;
  // Shows that the text alone would give a need, so the empty result below is due to `denied`.
  assert.equal(missingFromToolCall(call).length, 1);
  assert.deepEqual(missingFromToolCall({ ...call, denied: true }), []);
});

test('an employee who found another way lacked nothing', () => {
  const failed = { toolName: 'terminal', output: '/bin/bash: line 1: jq: command not found', status: 'error' } as const;
  const worked = { toolName: 'terminal', output: '3 rows', status: 'success' } as const;
  const missing = (calls: readonly ToolOutput[], reply: string) =>
    unresolvedMissing(calls, { failed: false, reply }).map(requirementKey);
  // The reply names jq, so the need stays. In the next case it doesn't, and in the last a later
  // terminal call worked, which outweighs the mention.
  assert.deepEqual(missing([failed], 'This needs jq.'), ['command:jq']);
  assert.deepEqual(missing([failed], 'There are 3 rows.'), []);
  assert.deepEqual(missing([failed, worked], 'This needs jq.'), []);
});
