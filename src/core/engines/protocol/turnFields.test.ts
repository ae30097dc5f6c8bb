/*
 * Checks which fields of a turn's options reach the agent, given the capabilities that it
 * declared. One set of options goes through `turnFrameFields` with different capability sets, so
 * each difference in the result comes from the gating alone. `turnToolConfig` is then tried on its
 * own, because its field names and its rule for restoring history depend on who reads them.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { TurnFrame } from '../../../../agent/contract.ts';
import { buildContextSections, type TurnOptions, turnFrameFields, turnToolConfig } from './turnFields.ts';

const contextSections = buildContextSections({ environment: ' Today is Monday. ' });

test('all five sections come in one order, and equal contents have equal versions', () => {
  assert.deepEqual(
    contextSections.map(({ id, content }) => [id, content]),
    [
      ['environment', 'Today is Monday.'],
      ['permissions', ''],
      ['project_instructions', ''],
      ['hook_context', ''],
      ['enterprise_instructions', ''],
    ],
  );
  // The version is a hash of the content alone, without the section's id, so two empty sections
  // share one.
  const [environment, permissions, instructions] = contextSections.map(({ version }) => version);
  assert.equal(permissions, instructions);
  assert.notEqual(environment, permissions);
});

/**
 * Some values are there to be dropped even when the agent declares their capability: 2.5 is no
 * whole number of calls, and an empty list of preferred tools is not sent.
 */
const options: TurnOptions = {
  contextSections,
  approvalPolicy: { mode: 'read_only' },
  blockedCapabilities: ['write', 'exec'],
  sandboxMode: 'off',
  writableRoots: ['/w'],
  preferredTools: [],
  maxToolCalls: 2.5,
  clientCapabilities: ['clarify', 'goal_turns'],
  review: { target: { kind: 'uncommitted' } },
  reasoningEffort: 'high',
  disabledTools: ['cronjob'],
  hostTools: [{ name: 'show' }],
  automatic: true,
  lightTurn: true,
};

test('an agent that declares nothing gets only what every agent understands', () => {
  // `turn_kind` needs no capability, unlike `light_turn`. The sections stay out although the
  // caller wants them sent.
  assert.deepEqual(turnFrameFields(options, new Set(), true), {
    reasoning_effort: 'high',
    disabled_tools: ['cronjob'],
    host_tools: [{ name: 'show' }],
    turn_kind: 'automatic',
  });
});

test('an agent gets what it declared, in the names that it reads', () => {
  // "approval_policy" alone also opens the way for the blocked capabilities, the sandbox mode and
  // the writable roots. "clarify" does double duty: it is looked up as a capability to filter what
  // the user's window can answer, which is why "goal_turns" falls away.
  const capabilities = ['approval_policy', 'context_sections', 'clarify', 'max_tool_calls', 'preferred_tools'];
  const expected: Omit<TurnFrame, 'type' | 'message'> = {
    reasoning_effort: 'high',
    disabled_tools: ['cronjob'],
    host_tools: [{ name: 'show' }],
    context_sections: contextSections,
    approval_policy: { mode: 'read_only' },
    blocked_capabilities: ['write', 'exec'],
    sandbox_mode: 'off',
    writable_roots: ['/w'],
  };
  assert.deepEqual(turnFrameFields(options, new Set(capabilities), true), {
    ...expected,
    client_capabilities: ['clarify'],
    turn_kind: 'automatic',
  });
  // Declaring the capability isn't enough: the caller can still hold the sections back, and then
  // the key itself must be missing.
  assert.ok(!('context_sections' in turnFrameFields(options, new Set(capabilities), false)));
});

const tools = { presentFiles: true, presentRoots: ['/w'], submitResult: true, restoreHistory: true };
const outputSchema = { type: 'object' };
for (const [what, given, declared, wire, fields] of [
  ['roots need files to present', tools, { present_roots: true }, 'engine', {}],
  ['files can be presented without roots', tools, { present_files: true }, 'engine', { present_files: true }],
  ['a result needs its form', tools, { submit_result: true }, 'engine', {}],
  [
    'a result is submitted in its form',
    { submitResult: true, outputSchema },
    { submit_result: true },
    'engine',
    { submit_result: true, output_schema: outputSchema },
  ],
  ['the service restores history unless it says that it cannot', tools, {}, 'worker', { restoreHistory: true }],
  ['a service that cannot restore history is not asked to', tools, { mid_turn_persist: false }, 'worker', {}],
] as const) {
  test(what, () => {
    // A capability that the row doesn't name gives `undefined`, not `false`. The last two rows
    // depend on that: history is restored while "mid_turn_persist" is unknown and left out only on
    // a clear `false`.
    const supports = (capability: string) => (declared as Readonly<Record<string, boolean>>)[capability];
    assert.deepEqual(turnToolConfig(given, supports, wire), fields);
  });
}
