/*
 * Checks when two workflows count as the same, and which ones may be saved as an expert team's or
 * a bid desk's own. One table compares a small flow with variants of itself, a second sends inputs
 * through the expert team check, and the last test takes a bid desk update through its conditions.
 * The tables share one flow of two steps, so a change to it touches their cases.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { WorkflowDefinition } from '../document/definition.ts';
import { assertExpertWorkflowSource, isTrustedBidWorkflowUpdate, sameWorkflowDefinition } from './provenance.ts';

/** Two steps, the second of which reads what the first gives. */
const flowOf = (first: string, second: string, more: Partial<WorkflowDefinition> = {}): WorkflowDefinition => ({
  id: 'wf',
  name: 'Team',
  version: 1,
  nodes: [
    { id: first, type: 'llm_call', next: [second], config: { goal: 'Collect' } },
    { id: second, type: 'llm_call', next: [], config: { goal: `Use \${node_${first}_result}` } },
  ],
  ...more,
});
const flow = flowOf('a', 'b');

// Ids are compared by place: in the first row "node_x_result" and "node_a_result" both become
// "node_#0_result". Reversing the steps moves those places, and two steps with one id give no
// comparable form at all.
for (const [what, other, expected] of [
  ['other ids of steps', flowOf('x', 'y_result'), true],
  ['another name and origin', { ...flow, id: 'other', name: 'Mine', origin: { kind: 'expert-team' } }, true],
  ['another order', { ...flow, nodes: flow.nodes.toReversed() }, false],
  ['another goal', { ...flow, nodes: flow.nodes.map((node) => ({ ...node, config: { goal: 'Send' } })) }, false],
  ['a step twice', flowOf('a', 'a'), false],
] as const) {
  test(`a workflow with ${what} does the same: ${expected}`, () => {
    assert.equal(sameWorkflowDefinition(flow, other), expected);
  });
}

const templates = [{ id: 'team', expertTeam: true, workflow: flow }];
const claimed = { origin: { kind: 'expert-team' } };

// The first row passes before anything is compared, as it has neither the origin nor a template's
// id. In the last row the templateId alone is enough to force the comparison, which "multi"
// against the default "single" fails.
for (const [what, source, passes] of [
  ['one that claims nothing', { input: flowOf('a', 'c', { agentMode: 'multi' }) }, true],
  ['a copy of the template', { input: { ...flow, ...claimed, templateId: 'team' } }, true],
  ['a copy of a stored one', { input: { ...flow, ...claimed }, stored: [{ ...flow, ...claimed }] }, true],
  ['one that only claims it', { input: { ...flow, ...claimed } }, false],
  ['a changed template', { input: { ...flow, templateId: 'team', agentMode: 'multi' as const } }, false],
] as const) {
  test(`as a workflow of an expert team, ${what} is ${passes ? 'taken' : 'refused'}`, () => {
    const save = () => assertExpertWorkflowSource({ templates, ...source });
    if (passes) save();
    else assert.throws(save, { code: 'INVALID_EXPERT_WORKFLOW_SOURCE' });
  });
}

test("only the bid desk's newest workflow replaces that of its case", () => {
  const made = (definitionVersion: number, more: Partial<WorkflowDefinition> = {}) =>
    flowOf('a', 'b', { origin: { kind: 'bid-desk', caseId: 'case', definitionVersion }, ...more });
  const bidDesk = { idFor: (caseId: string) => (caseId === 'case' ? 'wf' : ''), definition: () => made(3) };
  const trusts = (input: WorkflowDefinition, existing = made(2)) =>
    isTrustedBidWorkflowUpdate(existing, input, bidDesk);
  assert.ok(trusts(made(3)));
  // Its steps equal the standard ones, since the origin is not compared; version 2 against 3 is
  // what refuses it.
  assert.ok(!trusts(made(2)), 'an older one');
  assert.ok(!trusts(made(3, { agentMode: 'multi' })), 'an altered one');
  assert.ok(!trusts({ ...made(3), id: 'other' }), 'one for another case');
  // It differs from the standard by its agentMode, yet passes because version and content equal
  // what is stored.
  assert.ok(trusts(made(3, { agentMode: 'auto' }), made(3, { agentMode: 'auto' })), 'the stored one again');
});
