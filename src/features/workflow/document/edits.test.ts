/*
 * Runs edits, repairs and merges on small hand-made workflows and compares the resulting edges and
 * configs with the expected ones. `step` and `flow` build the input; `edges` and `configOf` reduce
 * the output to what an assertion needs. Functions that change steps in place are followed by a
 * look at the same `nodes`, while the repairs and the merge of roles are read from the `workflow`
 * they return. Each test builds its own steps, so none depends on another; within the test on
 * connecting, each call meets the edges left by earlier ones.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { workedTime } from '../../../base/testing/workedTime.ts';
import { compileCheckWorkflow } from './compileCheck.ts';
import type { NodeConfig, NodeType, WorkflowNode } from './definition.ts';
import { connectWorkflowNodes, removeWorkflowEdge, removeWorkflowNode } from './edges.ts';
import { mergeWorkflowRolesToCap } from './mergeRoles.ts';
import { followDrawnDataFlow, retargetRemovedNodeRefs, stepBefore, swapUpstreamRefs } from './references.ts';
import { autofixMissingDataSources, autofixSideEffectConfirmations, autofixWorkflow } from './repairs.ts';

/** Steps by id; the letter before the colon of "b:id" makes it a branch. */
const step = (id: string, next: string[], config: NodeConfig = {}, type: NodeType = 'llm_call'): WorkflowNode => ({
  id,
  type: id === 'start' || id === 'end' ? id : type,
  next,
  config: { goal: 'Work', ...config },
});
const flow = (...nodes: WorkflowNode[]) => ({ id: 'w', name: 'Flow', version: 1, nodes });
/**
 * Joined by commas, an empty branch slot still shows: `['a', '']` gives `a,` and `['', '']` gives
 * `,`. No successors give an empty string.
 */
const edges = (nodes: readonly WorkflowNode[]) => Object.fromEntries(nodes.map(({ id, next }) => [id, next.join()]));
const configOf = (nodes: readonly WorkflowNode[], id: string) => nodes.find((node) => node.id === id)?.config;
/**
 * The escaped dollar sign keeps the outer braces as text: `ref('month')` gives the placeholder
 * `${month}`.
 */
const ref = (name: string) => `\${${name}}`;

test('a person is asked for data that no source gives, once for each step', () => {
  const given = flow(
    step('start', ['get-data']),
    step('get-data', ['sum'], { involvesData: true, inputs: [{ from: 'param', key: 'month' }] }),
    step('sum', ['end'], { involvesData: true }),
    step('sum_provide_data', [], {}),
    step('end', []),
  );
  // A deep copy, since a shallow one would share nested configs and miss a change made inside
  // them.
  const untouched = structuredClone(given);
  const { workflow, inserted } = autofixMissingDataSources(given);
  assert.deepEqual(given, untouched);
  // `sum_provide_data` is already the id of a step, so the new one gets the next free name, with
  // `_2`.
  assert.deepEqual(inserted, ['get-data_provide_data', 'sum_provide_data_2']);
  assert.deepEqual(edges(workflow.nodes), {
    start: 'get-data_provide_data',
    'get-data_provide_data': 'get-data',
    'get-data': 'sum_provide_data_2',
    sum_provide_data_2: 'sum',
    sum: 'end',
    sum_provide_data: '',
    end: '',
  });
  // The step id keeps its hyphen, but the variable has an underscore: placeholders match word
  // characters only.
  assert.equal(configOf(workflow.nodes, 'get-data_provide_data')?.outputKey, 'get_data_provided_data');
  const { dataSource, inputs } = configOf(workflow.nodes, 'get-data') ?? {};
  assert.deepEqual([dataSource?.kind, dataSource?.ref], ['human', 'get-data_provide_data']);
  // The new input goes behind the `month` parameter, which stays first.
  assert.deepEqual(inputs?.[1], { from: 'upstream', key: 'get_data_provided_data', required: true });
  // A second run adds nothing, because both steps now name the person as their source.
  assert.deepEqual(autofixMissingDataSources(workflow).inserted, []);
});

test('each write outside has a confirmation on every way to it', () => {
  const sideEffect = { businessKey: 'order', description: 'Order' };
  const { workflow, inserted } = autofixSideEffectConfirmations(
    flow(
      step('start', ['ask', 'pay']),
      step('ask', ['order', 'ship'], {}, 'human_confirm'),
      step('order', ['end'], { sideEffect }),
      step('pay', ['ship'], { sideEffect: { businessKey: 'pay', autoApprove: true } }),
      step('ship', ['end'], { sideEffect }),
      step('end', []),
    ),
  );
  // `order` comes right after a person's confirmation and `pay` approves itself. `ship` can also
  // be reached through `pay`, where nobody was asked, so it alone needs a new step.
  assert.deepEqual(inserted, ['ship_confirm_write']);
  // The way from `ask` is rerouted too, although a person confirms there: all edges to `ship` go
  // through the new step.
  assert.deepEqual(edges(workflow.nodes).ask, 'order,ship_confirm_write');
  // The capital letter tells the description `Order` from the business key `order`, which is used
  // only without a description.
  assert.match(String(configOf(workflow.nodes, 'ship_confirm_write')?.question), /Order/);
});

test('a large workflow whose every step writes outside is repaired at once', () => {
  const ids = Array.from({ length: 2000 }, (_, at) => `s${at}`);
  // Each step leads to the next 19, fewer near the end, which makes 37,810 edges. Walking them all
  // anew for each step would be about 75 million visits.
  const steps = ids.map((id, at) => step(id, ids.slice(at + 1, at + 20), { sideEffect: { businessKey: id } }));
  const startedAt = workedTime();
  const { inserted, workflow } = autofixSideEffectConfirmations(flow(...steps));
  assert.ok(workedTime() - startedAt < 2000);
  // No step here is a confirmation, so even the first one, which nothing leads to, gets its own.
  assert.deepEqual([inserted.length, workflow.nodes[0]?.next[0]], [2000, 's1_confirm_write']);
});

test('what is repaired passes the check', () => {
  const config = { involvesData: true, acceptance: [{ kind: 'manual' }], sideEffect: { businessKey: 'order' } };
  const given = flow(step('start', ['a']), step('a', ['end'], config), step('end', []));
  assert.equal(compileCheckWorkflow(given).ok, false);
  const { workflow, inserted } = autofixWorkflow(given);
  // The confirmation goes in first and the data step then lands between it and `a`: start,
  // `a_confirm_write`, `a_provide_data`, `a`, end.
  assert.deepEqual(inserted, ['a_confirm_write', 'a_provide_data']);
  assert.deepEqual(compileCheckWorkflow(workflow).errors, []);
});

test('the step before is looked for through branches', () => {
  const nodes = [step('start', ['a']), step('a', ['b']), step('b', ['c', ''], {}, 'branch'), step('c', [])];
  // `b` is a branch and gives no data, so the search goes on to `a`. For `a` only the start is
  // left, which does not count.
  assert.equal(stepBefore(nodes, 'c')?.id, 'a');
  assert.equal(stepBefore(nodes, 'a'), undefined);
  // A step that the filter refuses is not looked through either: without `b` there is no way back
  // to `a`.
  assert.equal(
    stepBefore(nodes, 'c', ({ id }) => id !== 'b'),
    undefined,
  );
});

test('whoever read a removed step reads the one before it', () => {
  const nodes = [
    step('start', ['a']),
    step('a', ['b'], { involvesData: true }),
    step('b', ['c', 'd'], { involvesData: true, outputKey: 'sales' }),
    step('c', ['end'], {
      goal: `Sum ${ref('node_b_data')} and ${ref('month')}`,
      dataSource: { kind: 'upstream', ref: 'sales', refs: ['sales', 'node_b_result', 'month'], note: ref('sales') },
      inputs: [
        { from: 'upstream', key: 'sales' },
        { from: 'param', key: 'sales' },
      ],
      optionsFrom: 'sales',
    }),
    step('d', ['end', ''], { condition: `sales > 3 && x.sales != "sales"` }, 'branch'),
    step('end', []),
  ];
  // `b` must still be among the nodes here, since its variables and the steps leading to it are
  // read from them.
  retargetRemovedNodeRefs(nodes, 'b');
  // `node_b_data` finds its like in `node_a_data`, while `sales` has none and becomes the result
  // of `a`. In `refs` two old names become the same new one and are listed once. The parameter
  // `sales` only shares the name and stays.
  assert.deepEqual(configOf(nodes, 'c'), {
    goal: `Sum ${ref('node_a_data')} and ${ref('month')}`,
    dataSource: { kind: 'upstream', ref: 'node_a_result', refs: ['node_a_result', 'month'], note: ref('sales') },
    inputs: [
      { from: 'upstream', key: 'node_a_result' },
      { from: 'param', key: 'sales' },
    ],
    optionsFrom: 'node_a_result',
  });
  // Only the variable is renamed, not the property `x.sales` or the quoted word.
  assert.equal(configOf(nodes, 'd')?.condition, `node_a_result > 3 && x.sales != "sales"`);
});

test('without a step before, the removed step leaves its own source, and references to it go', () => {
  const source = { kind: 'connector', ref: 'db:sales' };
  const nodes = [
    step('start', ['a']),
    step('a', ['b'], { dataSource: source }),
    step('b', ['end'], {
      goal: `Sum ${ref('node_a_result')} up`,
      dataSource: { kind: 'upstream', ref: 'node_a_result' },
    }),
    step('end', []),
  ];
  retargetRemovedNodeRefs(nodes, 'a');
  // Only the start comes before `a`, so `b` takes over its connector. The placeholder goes
  // together with the blank before it, which leaves one blank between the words.
  assert.deepEqual(configOf(nodes, 'b'), { goal: 'Sum up', dataSource: source });
});

test('a variable that goes stays in conditions, where it would leave nonsense', () => {
  const node = step('l', [], { exitCondition: 'x > 3 && result' }, 'loop');
  swapUpstreamRefs(
    node,
    new Map([
      ['x', undefined],
      ['result', 'y'],
    ]),
  );
  // Neither name changes: without `x` the text would begin with a bare comparison, and `result`
  // stays as well although the map offers `y`.
  assert.equal(node.config?.exitCondition, 'x > 3 && result');
});

test('references follow the drawn edges', () => {
  const reading = (name: string) => ({ goal: ref(name) });
  const nodes = [
    step('start', ['a', 'x']),
    step('a', ['late']),
    step('late', ['early'], reading('node_early_result')),
    step('early', ['end'], {
      goal: `${ref('node_a_result')} ${ref('node_gone_choice')} ${ref('node_x_result')} ${ref('HOME')}`,
    }),
    step('x', ['end']),
    step('end', []),
  ];
  followDrawnDataFlow(nodes);
  // `early` now comes after `late`, so its result cannot be there yet; `a` is the nearest step
  // before.
  assert.equal(configOf(nodes, 'late')?.goal, ref('node_a_result'));
  // `a` still comes before and stays. `gone` is no step any more, so `late` stands in, with its
  // result because it gives no choice. `x` exists on another way and `HOME` belongs to no step:
  // both stay.
  const goal = `${ref('node_a_result')} ${ref('node_late_result')} ${ref('node_x_result')} ${ref('HOME')}`;
  assert.equal(configOf(nodes, 'early')?.goal, goal);
});

test('as many employees stay as there are seats', () => {
  const nodes = [
    step('a1', [], { roleId: 'a' }),
    step('a2', [], { roleId: 'a', candidateRoleIds: ['a', 'c', 'b'] }),
    step('b1', [], { roleId: 'b' }),
    step('b2', [], { roleIds: ['b', 'c', 'a'] }, 'multi_agent'),
    step('c1', [], { roleId: 'c', candidateRoleIds: ['c', 'b'] }),
    step('c2', [], { tasks: [{ roleId: 'c' }, {}] }, 'parallel'),
  ];
  // The cap of 2.9 counts as 2. Two points for each step worked on and one for each other
  // candidacy give `a` 6, `b` 6 and `c` 7; `a` wins the tie by coming first.
  const { workflow, before, after, reassigned } = mergeWorkflowRolesToCap(flow(...nodes), 2.9);
  assert.deepEqual(
    [before, after],
    [
      ['a', 'b', 'c'],
      ['a', 'c'],
    ],
  );
  // Neither step names candidates, so both go to `a`: it works on three steps, as `c` does, and
  // comes first.
  assert.deepEqual(reassigned, [
    { nodeId: 'b1', from: 'b', to: 'a' },
    { nodeId: 'b2', from: 'b', to: 'a' },
  ]);
  // `b` is dropped as a candidate without being replaced, and that is not listed as a move.
  assert.deepEqual(configOf(workflow.nodes, 'a2')?.candidateRoleIds, ['a', 'c']);
  assert.deepEqual(configOf(workflow.nodes, 'b2')?.roleIds, ['a', 'c']);
  // A cap below one or not a number still leaves one employee. The same `nodes` serve each round
  // because the merge works on a clone.
  for (const cap of [0, -3, Number.NaN]) assert.equal(mergeWorkflowRolesToCap(flow(...nodes), cap).after.length, 1);
});

test('edges keep to the rules of the steps', () => {
  const nodes = [
    step('start', ['a']),
    step('a', []),
    step('b', ['', ''], {}, 'branch'),
    step('c', []),
    step('end', []),
  ];
  const connect = (source: string, target: string, branch?: 'true' | 'false') =>
    connectWorkflowNodes(nodes, { source, target, branch });
  // In order: a step to itself, a way out of the end, a way into the start, an unknown step, and
  // an edge that is already there.
  const refused = [
    connect('a', 'a'),
    connect('end', 'a'),
    connect('a', 'start'),
    connect('a', 'nobody'),
    connect('start', 'a'),
  ];
  assert.deepEqual(refused, [false, false, false, false, false]);
  // The label puts `c` in the second slot; without a label, a target that is already linked is
  // refused.
  assert.deepEqual([connect('a', 'b'), connect('b', 'c', 'false'), connect('b', 'c')], [true, true, false]);
  // Without a label `a` takes the first empty slot. Then both are full, so `end` is refused with
  // or without a label.
  assert.deepEqual([connect('b', 'a'), connect('b', 'end'), connect('b', 'end', 'true')], [true, false, false]);
  assert.equal(edges(nodes).b, 'a,c');
  assert.equal(removeWorkflowEdge(nodes, { source: 'b', target: 'a', branch: 'false' }), true);
  assert.equal(removeWorkflowEdge(nodes, { source: 'b', target: 'c' }), true);
  assert.equal(removeWorkflowEdge(nodes, { source: 'b', target: 'c' }), false);
  // Taking out `c` empties its slot instead of shortening the list, so `a` stays in the `true`
  // slot.
  assert.equal(edges(nodes).b, 'a,');
});

test('a removed step leaves its neighbours joined', () => {
  const chain = removeWorkflowNode([step('a', ['b', 'c']), step('b', ['c', 'd']), step('c', []), step('d', [])], 'b');
  // `d` takes the place of `b`; `c` is not added again, as `a` already leads to it.
  assert.equal(edges(chain).a, 'd,c');
  const slots = removeWorkflowNode([step('x', ['b', ''], {}, 'branch'), step('b', []), step('c', [])], 'b');
  // With nothing behind `b`, its slot becomes empty and the branch keeps two slots.
  assert.equal(edges(slots).x, ',');
  const long = removeWorkflowNode([step('a', ['b', 'm']), step('b', ['c']), step('m', ['c']), step('c', [])], 'b');
  // `a` still reaches `c` through `m`, so no direct edge is added.
  assert.equal(edges(long).a, 'm');
});
