/*
 * Runs raw nodes, shaped as a model might write them, through
 * validateAndNormalizeGeneratedWorkflow and checks both the result and the sentences about what
 * was changed. The normalize helper fixes the clock and the random source, then compiles the
 * result, so a test can also assert that nothing is left for the compiler to refuse. Later tests
 * call single helpers directly with nodes that are already in their final form. The last test goes
 * furthest and lets the engine run a mended workflow with scripted executors.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { compileCheckWorkflow } from '../document/compileCheck.ts';
import type { NodeConfig, WorkflowNode } from '../document/definition.ts';
import { WorkflowEngine } from '../engine/engine.ts';
import { ended, scripted } from '../engine/testing/scripted.ts';
import { normalizeGeneratedDataSource, widenUpstreamDataSources } from './dataSources.ts';
import { fitMembersToQuota } from './members.ts';
import { validateAndNormalizeGeneratedWorkflow } from './normalize.ts';
import { migrateWorkflowNode } from './steps.ts';
import { ensurePmSummaryNode } from './summaryStep.ts';

/**
 * Only finance has a name that differs from its id, so a test can tell a match by name from a
 * match by id.
 */
const roles = ['finance', 'writer', 'general_assistant'].map((id) => ({
  id,
  name: id === 'finance' ? '财务分析师' : id,
  description: '',
  department: 'd',
}));
const start = (...next: string[]) => ({ id: 'start', type: 'start', next });
const end = { id: 'end', type: 'end', next: [] };
/**
 * The goal stands beside the type, not in a config, because this is a raw step that is still to be
 * read. `next` is unknown so that tests can also pass a bare string.
 */
const task = (id: string, next: unknown, more: object = {}) => ({
  id,
  type: 'llm_call',
  goal: `做${id}`,
  next,
  ...more,
});

function normalize(nodes: readonly unknown[], quota = 5) {
  // The workflow's id is built from both fixed values, which is what makes it predictable.
  const options = { quota, taskName: '任务', roles, now: 1_700_000_000_000, rng: () => 0.123456789 };
  const { workflow, ...rest } = validateAndNormalizeGeneratedWorkflow({ nodes }, options);
  const step = (id: string) => workflow.nodes.find((node) => node.id === id);
  // The quota is also the seat cap of the check, so errors would show a workflow that still needs
  // too many employees.
  return { ...rest, workflow, step, errors: compileCheckWorkflow(workflow, { seatCap: quota }).errors };
}

// Order matters in these cases, since the first problem found is the one reported. The third node
// of the repeated id has a bad type too, but the second start is refused before it is reached. Two
// starts also lack an end, yet starts are counted first.
for (const [what, nodes, message] of [
  ['no steps', [], '生成失败：模型未返回有效 nodes 数组'],
  ['a step without an id', [{ type: 'start' }], '生成失败：存在缺少 id 的节点'],
  ['an id twice', [start(), start(), { id: 'x', type: 'y' }], '生成失败：节点 id 重复：start'],
  ['a type that only processes have', [{ id: 'w', type: 'wait_until' }], '生成失败：节点 w 的 type 非法：wait_until'],
  ['no type', [{ id: 'w' }], '生成失败：节点 w 的 type 非法：undefined'],
  ['two starts', [start(), { id: 's', type: 'start' }], '生成失败：必须恰有 1 个 start 节点'],
  ['no end', [start()], '生成失败：必须恰有 1 个 end 节点'],
  [
    'nobody at work',
    [start('t'), { id: 't', type: 'tool_call', next: ['end'] }, end],
    /没有任何 AI 执行节点（只有 start\/tool_call\/end）/,
  ],
] as const) {
  // A string has to equal the whole message, while a regular expression only has to match a part
  // of it.
  test(`refuses a workflow with ${what}`, () => assert.throws(() => normalize(nodes), { message }));
}

test('a sound workflow stays as it is, with a summary before its end', () => {
  const { workflow, members, mended, errors, step } = normalize([
    start('a'),
    task('a', ['end'], { roleId: 'finance' }),
    end,
  ]);
  // The suffix is the first six base-36 digits of 0.123456789, the value that the fixed random
  // source gives.
  assert.match(workflow.id, /^wf_[\da-z]+_4fzzzx$/);
  assert.deepEqual([workflow.name, workflow.version, workflow.agentMode], ['任务', 1, 'auto']);
  assert.deepEqual([members, mended, errors], [['finance'], [], []]);
  // The summary step gets a generated id, so it is found through the edge that now leads from a to
  // it.
  const [summaryId = ''] = step('a')?.next ?? [];
  assert.deepEqual([step(summaryId)?.config?.isSystemPmo, step(summaryId)?.next], [true, ['end']]);
  // False says that nothing was added: a workflow that has its summary step doesn't get a second
  // one.
  assert.equal(
    ensurePmSummaryNode(workflow.nodes, () => 0.5),
    false,
  );
});

// 查询 has no word characters, so nothing is left of it and it becomes `step`; get-data only swaps
// its hyphen and becomes get_data. References have to follow, whether they use the old id or a
// variable built from it.
test('ids that variables can not name are written anew, wherever they stand', () => {
  const { workflow, errors } = normalize([
    start('查询'),
    task('查询', ['get-data'], { outputKey: 'sales' }),
    task('get-data', ['x'], { goal: `比较 \${node_查询_result}、\${查询}、\${sales} 和 \${地区}` }),
    task('x', ['end'], {
      dataSource: { kind: 'upstream', ref: 'get-data' },
      inputs: [{ from: 'upstream', key: 'no' }],
    }),
    end,
  ]);
  assert.deepEqual(errors, []);
  const [, query, getData, last] = workflow.nodes;
  assert.deepEqual([query?.id, getData?.id], ['step', 'get_data']);
  // Nobody gives 地区, so in a goal the bare word stays. The unknown input of the last step is
  // dropped instead, because an input without a source has no use for a word.
  assert.equal(getData?.config?.goal, `比较 \${node_step_result}、\${node_step_result}、\${sales} 和 地区`);
  assert.deepEqual([last?.config?.dataSource?.ref, last?.config?.inputs], ['node_get_data_result', []]);
});

// The circle is a, b, check, a. Its way back leaves a branch, so the target is replaced in its
// place and the branch keeps two ways out.
test('edges in circles, to nowhere and twice are mended and said', () => {
  const { mended, errors, step } = normalize([
    start('a'),
    task('a', ['b', 'b']),
    task('b', 'check'),
    { id: 'check', type: 'branch', condition: 'node_b_result == "ok"', next: { true: 'c', false: 'a' } },
    task('c', ['gone']),
    end,
  ]);
  assert.deepEqual([step('a')?.next, errors], [['b'], []]);
  // Both the way back and the edge to `gone` were turned to the end, and the summary step was then
  // put before it, so both now lead to the same step.
  assert.deepEqual(step('check')?.next, ['c', step('c')?.next[0]]);
  // One sentence is for the missing step and one for the circle; the doubled edge to b is dropped
  // without a word.
  assert.equal(mended.length, 2);
});

// Both steps start side by side, so b could run before the offer exists. The edge from a to b is
// added after a's own, hence the look at the last one.
test('who reads a result comes after the step that gives it', () => {
  const { mended, errors, step } = normalize([
    start('a', 'b'),
    task('a', ['end'], { outputKey: 'offer' }),
    task('b', ['end'], { goal: 'Check $' + '{offer}' }),
    end,
  ]);
  assert.deepEqual([step('a')?.next.at(-1), errors, mended.length], ['b', [], 1]);
});

// Three ways out become two branches with the same criteria: risk chooses between high and the
// rest, risk_else between middle and low. The loop's prose moves into its goal, where the employee
// reads it.
test('conditions in prose are judged by employees', () => {
  const { errors, step } = normalize([
    start('polish'),
    { id: 'polish', type: 'loop', goal: '润色', exitCondition: '客户满意', next: ['risk'] },
    { id: 'risk', type: 'branch', condition: '风险高低', next: ['high', 'middle', 'low'] },
    ...['high', 'middle', 'low'].map((id) => task(id, ['end'])),
    end,
  ]);
  assert.deepEqual(errors, []);
  assert.deepEqual(step('risk')?.config?.branchJudge, { criteria: '风险高低' });
  assert.deepEqual(
    [step('risk')?.next, step('risk_else')?.next],
    [
      ['high', 'risk_else'],
      ['middle', 'low'],
    ],
  );
  assert.match(String(step('polish')?.config?.goal), /客户满意/);
});

// 财务分析师 is matched by name and becomes finance. 数据科学家 and nobody match neither an id nor a name,
// which gives the two sentences. The writer stays a candidate of step a but is not counted as a
// member.
test('employees are found by id or name; unknown ones are replaced and named', () => {
  const { members, mended, step } = normalize([
    start('a'),
    task('a', ['b'], { candidateRoleIds: ['数据科学家', '财务分析师'], roleId: 'writer' }),
    task('b', ['end'], { roleId: 'nobody' }),
    end,
  ]);
  assert.deepEqual(members, ['finance', 'general_assistant']);
  assert.deepEqual(step('a')?.config?.candidateRoleIds, ['finance', 'writer']);
  assert.deepEqual([mended.length, mended.join().includes('数据科学家')], [2, true]);
});

// Of the side effect only the business key survives; the approval that the model gave itself is
// dropped.
test('a model decides neither what needs no asking nor where steps run', () => {
  const config = {
    isSystemPmo: true,
    model: 'x',
    targetMachine: 'm',
    sideEffect: { businessKey: 'k', autoApprove: true },
  };
  const { step } = normalize([start('a'), { ...task('a', ['end']), config }, end]);
  const { isSystemPmo, model, targetMachine, sideEffect } = step('a')?.config ?? {};
  assert.deepEqual(
    [isSystemPmo, model, targetMachine, sideEffect],
    [undefined, undefined, undefined, { businessKey: 'k' }],
  );
});

// A single step asks for three employees here, so moving whole steps to others can't be enough.
// The number before trimming is still reported as 3.
test('more employees than allowed hand their work to the others, also within one step', () => {
  const { members, membersTrimmedFrom, errors } = normalize(
    [start('a'), { id: 'a', type: 'multi_agent', goal: 'g', roleIds: roles.map(({ id }) => id), next: ['end'] }, end],
    2,
  );
  assert.deepEqual([members.length, membersTrimmedFrom, errors], [2, 3, []]);
});

/**
 * These are finished nodes with a config, since fitMembersToQuota is called without the reading
 * that comes before it.
 */
const roleStep = (roleId: string, candidateRoleIds: string[] = [roleId]): WorkflowNode => ({
  id: roleId,
  type: 'llm_call',
  next: [],
  config: { roleId, candidateRoleIds },
});
// A step gives 2 points to its own employee and 1 to each other candidate. The scores are a 4, b
// 1, c 2 in the first case, a 4, b 3, c 2 in the second, and a 4, b 4, c 2 in the third. There c's
// step has no candidate who stays, so it falls to a.
for (const [nodes, members, left] of [
  [
    [roleStep('a', ['a', 'b']), roleStep('a'), roleStep('c')],
    ['a', 'c'],
    ['a', 'a', 'c'],
  ],
  [
    [roleStep('a'), roleStep('a'), roleStep('b'), roleStep('c', ['c', 'b'])],
    ['a', 'b'],
    ['a', 'a', 'b', 'b'],
  ],
  [
    [roleStep('a'), roleStep('a'), roleStep('b'), roleStep('b'), roleStep('c')],
    ['a', 'b'],
    ['a', 'a', 'b', 'b', 'a'],
  ],
] as const) {
  test(`of three employees ${members.join(' and ')} stay`, () => {
    assert.deepEqual(fitMembersToQuota(nodes, ['a', 'b', 'c'], 2), members);
    // The nodes themselves are read, because the function hands the steps over by changing them.
    assert.deepEqual(
      nodes.map(({ config }) => config?.roleId),
      left,
    );
  });
}

// Both fields may hold one text or a list. Blanks, repeats and the number 3 fall away, and the
// first that remains becomes `ref`.
test('data sources are read as models write them', () => {
  const given = { kind: 'connector', ref: ['db:a', ' db:a ', ''], refs: ['db:b', 3], note: ' ' };
  assert.deepEqual(normalizeGeneratedDataSource(given), { kind: 'connector', ref: 'db:a', refs: ['db:a', 'db:b'] });
  for (const none of [{ kind: 'human' }, { kind: 3 }, 'upload', null]) {
    assert.equal(normalizeGeneratedDataSource(none), undefined);
  }
});

// The reference that was there stays first, then each step leading to the join adds its result: a
// by its default variable, b by its outputKey.
test('a step that joins branches reads all of them', () => {
  const step = (id: string, next: string[], config: NodeConfig = {}): WorkflowNode => ({
    id,
    type: 'llm_call',
    next,
    config,
  });
  const join = step('join', [], { dataSource: { kind: 'upstream', ref: 'x' } });
  widenUpstreamDataSources([step('a', ['join']), step('b', ['join'], { outputKey: 'sales' }), join]);
  assert.deepEqual(join.config?.dataSource, { kind: 'upstream', ref: 'x', refs: ['x', 'node_a_result', 'sales'] });
});

// The prompt is kept and copied to the goal, and the unknown mode becomes single. Without a prompt
// the step's name has to serve as goal.
test('steps that have only a prompt get a goal', () => {
  const old: WorkflowNode = { id: 'a', type: 'llm_call', name: 'A', next: [], config: { prompt: 'Do it', mode: 'x' } };
  assert.deepEqual(migrateWorkflowNode(old, 'r').config, {
    prompt: 'Do it',
    goal: 'Do it',
    roleId: 'r',
    mode: 'single',
  });
  assert.equal(migrateWorkflowNode({ ...old, config: {} }, 'r').config?.goal, 'A');
});

// The branch also leads back to the first step, so this run ends only if that circle was broken.
test('what a model wrote runs to its end', async () => {
  const { workflow, errors } = normalize([
    start('研究'),
    task('研究', ['判断']),
    { id: '判断', type: 'branch', condition: '值得继续吗', next: ['深入', '研究'] },
    { id: '深入', type: 'loop', goal: `细化 \${node_研究_result}`, exitCondition: '没有疑问', next: ['end'] },
    end,
  ]);
  assert.deepEqual(errors, []);
  const prompts: string[] = [];
  const executors = scripted({
    // push gives the new length, so answers are numbered from 1. The mark in each answer also
    // meets the loop's rewritten exit condition in its first round.
    llmCall: async (prompt) => `${prompts.push(prompt)} [DONE]`,
    branchJudge: async ({ nextIds }) => nextIds[0] ?? '',
  });
  const engine = new WorkflowEngine();
  const run = await ended(engine, await engine.startRun(workflow, executors));
  // The three prompts are the first task, one round of the loop and the summary. The second begins
  // with the first answer, which shows that the reference by the old id was resolved.
  assert.deepEqual([run.status, prompts.length, prompts[1]?.startsWith('细化 1 [DONE]')], ['success', 3, true]);
});
