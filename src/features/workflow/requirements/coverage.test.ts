/*
 * Checks how checklist items are matched to the steps of a workflow, how steps are added for items
 * left over, and how steps are merged or reworded. Small factories build items, steps and
 * workflows, and a queue of scripted replies plays the model, so each test fixes what is answered
 * and in which order. Several of the tested functions change the workflow they are given, which is
 * why tests look at its nodes afterwards.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { RequirementItem } from '../../../bridge/requests/taskRequirements.ts';
import type { WorkflowDefinition, WorkflowNode } from '../document/definition.ts';
import { checkCoverage, settleChecks } from './coverage.ts';
import { keepRequesterDecisionNodes } from './decisionOwner.ts';
import { mergeAdjacentSameRoleNodes } from './sameRole.ts';
import { coverAndSupplement, type SupplementWorkflow } from './supplements.ts';

/**
 * Items given the same line share their source, which is how a test makes one vote for the steps
 * of another.
 */
const item = (id: string, line: number, text = id, kind: RequirementItem['kind'] = 'need'): RequirementItem => ({
  ...{ id, kind, text, priority: 'must', nodeIds: [] },
  source: [{ doc: 'trigger', lineFrom: line, lineTo: line }],
});
/**
 * The id serves as name, role and goal too, so two steps differ in role unless the config
 * overrides it.
 */
const step = (id: string, next: string, config: WorkflowNode['config'] = {}): WorkflowNode => ({
  ...{ id, type: 'llm_call', name: id, next: [next] },
  config: { roleId: id, goal: id, ...config },
});
/**
 * The start node takes index 0, so the first given step is found at nodes[1]. Without steps, start
 * leads straight to end.
 */
const workflowOf = (...nodes: WorkflowNode[]): WorkflowDefinition => ({
  ...{ id: 'wf', name: 'report', version: 1 },
  nodes: [
    { id: 'start', type: 'start', next: [nodes[0]?.id ?? 'end'] },
    ...nodes,
    { id: 'end', type: 'end', next: [] },
  ],
});
/**
 * Each call uses up one reply. An object is wrapped as the map that checkCoverage expects, while a
 * string is sent as it is and can play an unreadable answer. A call too many rejects, which
 * checkCoverage turns into an unchecked result.
 */
const replies =
  (...maps: (object | string)[]) =>
  async () => {
    const map = maps.shift() ?? assert.fail('asked too often');
    return typeof map === 'string' ? map : JSON.stringify({ map });
  };

test('only steps that exist cover an item, each once', async () => {
  const workflow = workflowOf(step('a', 'b'), step('b', 'end'));
  const items = [item('R001', 1), item('R002', 2)];
  // The repeated b counts once and x is no step. R002 names start, which can't cover anything, so
  // it ends up uncovered.
  const result = await checkCoverage(items, workflow, replies({ R001: ['b', 'b', 'x'], R002: ['start'] }));
  assert.deepEqual(result, { map: new Map([['R001', ['b']]]), uncovered: ['R002'], checked: true });
  // Nothing is listed as uncovered here, because an unreadable reply says nothing about either
  // item.
  const unknown = { map: new Map(), uncovered: [], checked: false };
  assert.deepEqual(await checkCoverage(items, workflow, replies('No idea.')), unknown);
});

test('a check goes to the steps of its lines, then to the most similar one, then to the last', () => {
  const workflow = workflowOf(step('a', 'b'), step('b', 'c', { goal: '画图表' }), step('c', 'end'));
  const items = [
    item('R001', 1),
    item('R002', 1, '？', 'acceptance'),
    item('R003', 8, '图表要清楚', 'constraint'),
    item('R004', 9, '？', 'acceptance'),
    item('R005', 9),
  ];
  const found = { map: new Map([['R001', ['a']]]), uncovered: ['R002', 'R003', 'R004', 'R005'], checked: true };
  const { map, uncovered } = settleChecks(found, items, workflow);
  assert.deepEqual(Object.fromEntries(map), { R001: ['a'], R002: ['a'], R003: ['b'], R004: ['c'] });
  assert.deepEqual(uncovered, ['R005']);
});

const addsStep: SupplementWorkflow = async (workflow, members, missing) => {
  // The count is taken before the push: start, a and end give extra3, and one more step gives
  // extra4.
  const id = `extra${workflow.nodes.length}`;
  workflow.nodes.push(step(id, 'end'));
  // The edge from a is just reported here; setting it in the workflow is left to
  // coverAndSupplement.
  const links = [{ id, from: ['a'], to: [id] }];
  return { added: [{ id, covers: missing.map((one) => one.id) }], members: [...members, id], links };
};

test('steps are added for what is missing, and count even when nobody can check them again', async () => {
  const workflow = workflowOf(step('a', 'end'));
  const items = [item('R001', 1), item('R002', 2)];
  // The second check gets prose, so R002 can owe its step to nothing but the covers that addsStep
  // reported.
  const llm = replies({ R001: ['a'] }, 'No idea.');
  const covered = await coverAndSupplement(workflow, ['a'], items, { llm, supplement: addsStep });
  assert.deepEqual(covered.added, ['extra3']);
  assert.deepEqual(
    covered.items.map(({ nodeIds }) => nodeIds),
    [['a'], ['extra3']],
  );
  assert.deepEqual(workflow.nodes[1]?.next, ['end', 'extra3']);
  assert.deepEqual([covered.uncovered, covered.rounds, covered.members], [[], 1, ['a', 'extra3']]);
});

test('edges with which the workflow wouldn’t run are taken back', async () => {
  const workflow = workflowOf(step('a', 'b'), step('b', 'end'));
  const supplement: SupplementWorkflow = async (...given) => {
    const { added, members } = await addsStep(...given);
    const id = added[0]?.id ?? '';
    // The edge from b to a closes a circle with the existing edge from a to b.
    return {
      added,
      members,
      links: [
        { id, from: ['a'], to: [id] },
        { id, from: ['b'], to: ['a'] },
      ],
    };
  };
  const llm = replies({}, { R001: ['extra4'] });
  const { rounds } = await coverAndSupplement(workflow, ['a'], [item('R001', 1)], { llm, supplement });
  assert.equal(rounds, 1);
  // The harmless edge from a to extra4 is gone as well, since a still leads to b alone. The added
  // step itself stays, last in the list.
  assert.deepEqual(
    workflow.nodes.map(({ next }) => next.join()),
    ['a', 'b', 'end', '', 'end'],
  );
});

// Each row holds the end of the test's name, extra config for the first and the second step, and
// the ids that should be left.
for (const [what, first, second, left] of [
  ['become one', {}, {}, ['start', 'b', 'end']],
  ['stay apart when the second reads the first', {}, { goal: '用 ${node_a_result}' }, ['start', 'a', 'b', 'end']],
  ['stay apart when one hands on data', { outputKey: 'sum' }, {}, ['start', 'a', 'b', 'end']],
  ['stay apart with other tools', { toolsets: ['web'] }, {}, ['start', 'a', 'b', 'end']],
] as const) {
  test(`two steps of one employee ${what}`, () => {
    const roleId = 'writer';
    const workflow = workflowOf(
      step('a', 'b', { roleId, ...first } as WorkflowNode['config']),
      step('b', 'end', { roleId, ...second }),
    );
    mergeAdjacentSameRoleNodes(workflow);
    assert.deepEqual(
      workflow.nodes.map(({ id }) => id),
      left,
    );
    // Three nodes left means that the steps were merged: b survives and carries both goals, the
    // earlier one first.
    if (left.length === 3) assert.equal(workflow.nodes[1]?.config?.goal, 'a\nb');
  });
}

test('a decision that people keep for themselves isn’t left to the customer', () => {
  const ask = (): WorkflowNode => ({
    ...{ id: 'ask', type: 'human_confirm', name: '客户确认', next: ['end'] },
    config: { question: '请客户方选定方案', options: [['客户来定']], note: { text: '客户确认' } },
  });
  const workflow = workflowOf(ask());
  // Both calls use the same workflow, so the second also relies on the first having changed
  // nothing.
  assert.equal(keepRequesterDecisionNodes(workflow, '给客户看三个方案'), 0);
  assert.equal(keepRequesterDecisionNodes(workflow, '做三个方案，由我们来选'), 1);
  const { name, config } = workflow.nodes[1] ?? {};
  assert.deepEqual([name, config?.question, config?.options], ['需求方确认', '请需求方选定方案', [['需求方来定']]]);
  // Strings and nested arrays in the config are reworded, but objects are not entered, so the note
  // keeps its text.
  assert.deepEqual(config?.note, { text: '客户确认' });
});
