/*
 * Runs small graphs, built with `step` and `task`, through the workflow check and compares what it
 * finds. `found` flattens a result to strings such as `dead_end a`, so a table row can state its
 * findings in one line. That form drops levels and texts, which is why the tests on `ok`, on
 * inputs and on headcount read the result itself. The last test needs no workflow: it covers the
 * text that `formatCompileErrors` makes.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { compileCheckWorkflow } from './compileCheck.ts';
import type { NodeConfig, NodeType, WorkflowNode } from './definition.ts';
import { formatCompileErrors } from './findings.ts';

const step = (id: string, type: NodeType, next: string[], config: NodeConfig = {}): WorkflowNode => ({
  id,
  type,
  next,
  config,
});
const start = step('start', 'start', ['a']);
const end = step('end', 'end', []);
/**
 * `config` is spread last, so a case can replace the goal or the role. The default goal keeps
 * `task_missing` out of cases that are about something else.
 */
const task = (id: string, next: string[], config: NodeConfig = {}) =>
  step(id, 'llm_call', next, { goal: `Do ${id}`, roleId: 'r', ...config });

const check = (nodes: WorkflowNode[], options = {}) =>
  compileCheckWorkflow({ id: 'w', name: 'Flow', version: 1, nodes }, options);
/**
 * Errors come before warnings, whatever order the check met them in, and expected lists must
 * follow that. A finding about the whole workflow has no `nodeId` and stays a bare code, such as
 * `start_missing`.
 */
const found = (nodes: WorkflowNode[], options = {}) => {
  const { errors, warnings } = check(nodes, options);
  return [...errors, ...warnings].map(({ code, nodeId }) => (nodeId === undefined ? code : `${code} ${nodeId}`));
};

const write = { sideEffect: { businessKey: 'order-1' } };
/**
 * `lacksDataSource` asks only for a `kind` that is a string, so this is enough to count as a named
 * source.
 */
const source = { kind: 'upload' };

/**
 * Findings are compared whole and in order, so an extra one fails a row too. `'$' + '{offer}'`
 * makes the literal text `${offer}`, by which a step reads a variable. In the row about another
 * path, `a` does produce `offer` but doesn't lead to `b`, so `b` still gets
 * `variable_unavailable`.
 */
const cases: readonly (readonly [what: string, nodes: WorkflowNode[], findings: string[]])[] = [
  ['a whole workflow', [start, task('a', ['end']), end], []],
  ['nothing', [], ['start_missing', 'end_missing']],
  ['a second start', [start, task('a', ['end']), step('again', 'start', ['a']), end], ['start_repeated again']],
  ['a step that leads nowhere known', [start, task('a', ['end', 'x']), end], ['next_step_missing a']],
  ['a step that nothing leads to', [start, task('a', ['end']), task('b', ['end']), end], ['step_unreachable b']],
  ['an end out of reach', [start, task('a', []), end], ['step_unreachable end', 'dead_end a']],
  ['a circle', [start, task('a', ['b']), task('b', ['a', 'end']), end], ['cycle a']],
  ['an id twice', [start, task('a', ['end']), task('a', ['end']), end], ['step_id_invalid a', 'step_unreachable a']],
  ['an unknown type', [start, step('a', 'dance' as NodeType, ['end']), end], ['step_type_unknown a']],
  ['a step without a task', [start, step('a', 'llm_call', ['end'], { goal: ' ' }), end], ['task_missing a']],
  ['a branch without a condition', [start, step('a', 'branch', ['end', '']), end], ['condition_missing a']],
  [
    'a condition that does more than compare',
    [start, step('a', 'branch', ['end', ''], { condition: 'process.exit()' }), end],
    ['condition_invalid a'],
  ],
  ['a loop that never stops', [start, step('a', 'loop', ['end'], { goal: 'g' }), end], ['condition_missing a']],
  [
    'the result of a later step',
    [start, task('a', ['b'], { goal: 'Use $' + '{node_b_result}' }), task('b', ['end']), end],
    ['variable_unavailable a'],
  ],
  [
    'the result of a step on another path',
    [
      step('start', 'start', ['a', 'b']),
      task('a', ['end'], { outputKey: 'offer' }),
      task('b', ['end'], { goal: '$' + '{offer}' }),
      end,
    ],
    ['variable_unavailable b'],
  ],
  [
    'a result under a name that no step may write',
    [start, task('a', ['b'], { outputKey: '__offer' }), task('b', ['end'], { goal: '$' + '{__offer}' }), end],
    ['variable_unavailable b'],
  ],
  [
    'a condition about something that nobody gives',
    [start, step('a', 'branch', ['end', ''], { condition: 'total > 1' }), end],
    ['variable_unavailable a'],
  ],
  [
    'results of earlier steps, near and far',
    [
      start,
      task('a', ['b'], { outputKey: 'offer', involvesData: true, dataSource: source }),
      step('b', 'human_confirm', ['c']),
      task('c', ['end'], {
        goal: '$' + '{offer} $' + '{node_a_data} $' + '{node_b_choice} $' + '{__workflowWorkingDirectory}',
      }),
      end,
    ],
    [],
  ],
  ['data from nowhere', [start, task('a', ['end'], { involvesData: true }), end], ['data_source_missing a']],
  ['a write that nobody confirms', [start, task('a', ['end'], write), end], ['side_effect_unconfirmed a']],
  ['a confirmed write', [start, step('a', 'human_confirm', ['b']), task('b', ['end'], write), end], []],
];
for (const [what, nodes, findings] of cases) {
  test(`checks ${what}`, () => assert.deepEqual(found(nodes), findings));
}

test('a step that can not be read is named, whatever it holds', () => {
  for (const broken of [
    null,
    { id: 'x' },
    { id: 'x', next: [], config: null },
    { id: 'x', next: [], config: { tasks: 1 } },
  ]) {
    // Only the code of the first finding is compared, since `null` has no id to name. The check
    // returns as soon as it has unreadable steps, so these values reach neither `headcountOf` nor
    // `graphOf`.
    assert.deepEqual(found([start, broken as unknown as WorkflowNode, end])[0]?.split(' ')[0], 'step_unreadable');
  }
});

test('numbers without a source keep a workflow from running', () => {
  // One acceptance rule is enough for `isNumericNode` to hold for an `llm_call` with
  // `involvesData`. Without it the missing source is only a warning and `ok` stays true.
  const numeric = { involvesData: true, acceptance: [{ kind: 'manual' }] };
  assert.equal(check([start, task('a', ['end'], { involvesData: true }), end]).ok, true);
  assert.equal(check([start, task('a', ['end'], numeric), end]).ok, false);
});

test('inputs of the workflow and of the run are known everywhere', () => {
  const nodes = [start, task('a', ['end'], { goal: '$' + '{region} $' + '{month}' }), end];
  // Built by hand because `check` passes no `inputs`. `region` comes from the definition and
  // `month` from the options; both join the given names, so no step has to produce them.
  const workflow = { id: 'w', name: 'Flow', version: 1, nodes, inputs: [{ key: 'region' }] };
  assert.deepEqual(compileCheckWorkflow(workflow, { runtimeVariables: ['month'] }).errors, []);
});

test('counts each employee once, and refuses more than there are seats', () => {
  // Five mentions of three roles: `x`, then `y` and `x`, then `z` and `y`. The `pm` step adds
  // nobody to the count.
  const nodes = [
    step('start', 'start', ['a']),
    task('a', ['b'], { roleId: 'x' }),
    step('b', 'parallel', ['c'], { tasks: [{ roleId: 'y' }, { roleId: 'x' }] }),
    step('c', 'multi_agent', ['pm'], { roleIds: ['z', 'y'] }),
    task('pm', ['end'], { roleId: 'project_manager', isSystemPmo: true }),
    end,
  ];
  assert.deepEqual(check(nodes).headcount, ['x', 'y', 'z']);
  // Three employees against two seats. The comparison is strict, so a cap of 3 would pass.
  assert.deepEqual(found(nodes, { seatCap: 2 }), ['headcount_over_cap']);
});

test('lists the first findings as people read them', () => {
  const findings = Array.from({ length: 7 }, (_, at) => ({ message: `m${at}`, fix: `f${at}` }));
  const lines = formatCompileErrors(findings).split('\n');
  // One heading, five findings and a closing line for the other 2 make 7 lines.
  assert.deepEqual([lines.length, lines[1], lines.at(-1)], [7, '1. m0（修法：f0）', '……另有 2 处']);
  // The heading and its line break come out even for an empty list, so the result is never an
  // empty text.
  assert.equal(formatCompileErrors([]), '工作流没通过检查，不能保存或运行：\n');
});
