/*
 * Checks which steps go back to work when a result is sent back or a run starts again from one of
 * its steps, and which options are read out of a reply. The revision tests share one small
 * workflow and only ask pure questions of it, so their order doesn't matter. The reply tests need
 * no workflow.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { workedTime } from '../../../base/testing/workedTime.ts';
import { extractBrainstormOptions } from './offeredOptions.ts';
import {
  findRevisionTarget,
  revisableAncestors,
  revisionTargetsFor,
  targetsOfNamedChecks,
  variablesForRerun,
} from './revisions.ts';
import { workflowOf } from './testing/scripted.ts';

/**
 * After start the path a, b, choose, check runs beside other, and both meet in join.
 */
const workflow = workflowOf({
  start: [['a', 'other'], 'start'],
  a: [['b'], 'llm_call', { outputKey: 'draft' }],
  b: [['choose']],
  choose: [['check', ''], 'branch'],
  other: [['join']],
  check: [['join'], 'human_confirm'],
  join: [['end']],
});
const check = workflow.nodes.find(({ id }) => id === 'check') ?? assert.fail();
const idsOf = (nodes: readonly { id: string }[]) => nodes.map(({ id }) => id);

test('a confirmation sends back what leads to it, never a neighbour', () => {
  const completed = ['start', 'a', 'b', 'choose', 'other'];
  assert.deepEqual(idsOf(revisableAncestors(workflow, 'check')), ['b', 'a']);
  // The nearest step, choose, is a branch and can't be sent back, so the search goes one level
  // further, to b.
  assert.equal(findRevisionTarget(workflow, check, completed)?.id, 'b');
  assert.equal(findRevisionTarget(workflow, check, ['start', 'other']), undefined);
  // The order is that of finishing, not of choosing. 7, other, gone and the second b drop out.
  assert.deepEqual(idsOf(revisionTargetsFor(workflow, check, completed, ['b', 7, 'other', 'a', 'b', 'gone'])), [
    'a',
    'b',
  ]);
});

test('who names a check of a milestone sends back the step that sees to it', () => {
  const reworkTargets = [
    { check: 'Prices', nodeId: 'a' },
    { check: 'Photos', nodeId: 'b' },
  ];
  const milestone = { ...check, config: { reworkTargets } };
  // The words must contain the name of the check, in the same case.
  assert.deepEqual(targetsOfNamedChecks(milestone, 'Photos are blurred'), ['b']);
  assert.deepEqual(targetsOfNamedChecks(milestone, 'No'), []);
});

test('a run from one of its steps keeps what came before, and nothing behind it', () => {
  const variables = {
    ...{ city: 'Rome', node_a_result: 'x', draft: 'x', node_b_result: 'y', __branch_choose_next: 'check' },
    ...{ node_other_result: 'z', __choice_gate: { b: { output: '1 or 2' }, other: { output: '3 or 4' } } },
  };
  const completedNodes = ['start', 'other', 'a', 'b', 'choose'];
  // other stays finished: it leads to join but doesn't lie behind b.
  const fromB = variablesForRerun(workflow, { variables, completedNodes }, 'b');
  assert.deepEqual(fromB.downstream, ['b', 'choose', 'check', 'join', 'end']);
  assert.deepEqual(fromB.completedNodes, ['start', 'other', 'a']);
  assert.deepEqual(fromB.variables, {
    ...{ city: 'Rome', node_a_result: 'x', draft: 'x', node_other_result: 'z' },
    __choice_gate: { other: { output: '3 or 4' } },
  });
  // draft is the outputKey of a, so it goes only when a itself runs again.
  assert.equal(variablesForRerun(workflow, { variables, completedNodes }, 'a').variables.draft, undefined);
});

// 161 characters exceed the limit of 160, so 157 and the ellipsis remain. Of Sea and sea the first
// spelling stays.
for (const [reply, options] of [
  ['We could go two ways.\n\n可选方案：\n1. 红色\n2、 蓝色\n(3) Green\n\nTell me.', ['红色', '蓝色', 'Green']],
  ['**Options**\n- A) Sea\n* B. Hills\n• sea\n', ['Sea', 'Hills']],
  [`## Ideas\n- ${'x'.repeat(161)}`, [`${'x'.repeat(157)}…`]],
  ['Options are good.\nNothing else.', undefined],
  [undefined, undefined],
] as const) {
  test(`options in ${JSON.stringify(reply)?.slice(0, 30)}`, () => {
    assert.deepEqual(extractBrainstormOptions(reply), options);
  });
}

test('a long reply without options is read at once', () => {
  const began = workedTime();
  // At most 40 characters may precede the option word in a heading, so this line is none.
  assert.equal(extractBrainstormOptions(`${'选项 '.repeat(50_000)}\n${'- \n'.repeat(50_000)}x`)?.length, undefined);
  assert.ok(workedTime() - began < 1000);
});
