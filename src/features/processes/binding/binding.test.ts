/*
 * Checks how posts are matched with roles, from single scores up to whole trial runs. A shared
 * purchase process is varied by spreading it with other countries, seats, slots or steps, and the
 * bind helper runs it against a small set of roles. Later tests go past the binding: they try the
 * process with several numbers of seats and cancel a run by moving a mocked clock. Many expected
 * values are sums of the points in roleScore.ts, so changing those points changes results here.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ProcessDefinition, ProcessSlot } from '../definition/definition.ts';
import { defaultSelection } from '../definition/instanceSteps.ts';
import { instantiateProcess } from '../definition/instantiate.ts';
import { purchase } from '../testing/purchase.ts';
import { bindProcessRoles } from './bind.ts';
import { deptMatches } from './departments.ts';
import { type ProcessRole, scoreRole } from './roleScore.ts';
import { dryRun, evaluateProcessStructure } from './structureCheck.ts';

/**
 * The last role names nearly everything a post could ask for, yet must never be chosen, because
 * its id starts with a dot.
 */
const roles: readonly ProcessRole[] = [
  { id: 'buying-helper', name: '采购专员', description: '比价、下单', department: '采购' },
  { id: 'finance-analyst', name: '财务分析师', description: '看报表', department: '财务' },
  { id: 'finance-uae', name: '阿联酋税务财务顾问', description: '', department: 'finance' },
  { id: '.hidden', name: '采购比价税财务文案行政' },
];
const bind = (definition: ProcessDefinition, seatCap: number, installed = roles) => {
  const binding = bindProcessRoles(definition, defaultSelection(definition), installed, {
    seatCap,
    fallbackRoleId: 'ga',
  });
  // Besides failing early, the assertion narrows the type, so callers can read groups and roles
  // without testing again.
  assert.ok(binding.available);
  return binding;
};

test('each post gets the employee that suits it', () => {
  const { slotRoles, merged, headcount, warnings } = bind({ ...purchase, jurisdiction: ['SA'] }, 3);
  // Nobody suits the writer, so the post goes to the fallback 'ga' with the single warning counted
  // below.
  assert.deepEqual(slotRoles, { buyer: 'buying-helper', accountant: 'finance-analyst', writer: 'ga' });
  assert.deepEqual([merged, headcount.length, warnings.length], [false, 3, 1]);
  // The name speaks of Dubai, which gives AE. A process for SA rules the role out, however well
  // its words fit.
  assert.equal(scoreRole({ id: 'x', name: '迪拜 财务 税' }, purchase.slots, ['SA']), undefined);
  // Made for the Emirates.
  assert.equal(bind({ ...purchase, jurisdiction: ['ae'] }, 3).slotRoles.accountant, 'finance-uae');
  // With a default role in the definition, the writer goes to that role before the fallback is
  // considered.
  const { slotRoles: withDefault } = bind({ ...purchase, defaultRoleId: 'finance-analyst' }, 3);
  assert.equal(withDefault.writer, 'finance-analyst');
});

test('with few seats posts are joined, the closest first', () => {
  const slot = (id: string, keywords: string[]): ProcessSlot => ({ id, capability: id, keywords });
  // Only b and d share a keyword, so their closeness is 1 and that of all other pairs 0.
  const slots = [slot('a', ['x']), slot('b', ['y']), slot('c', ['z']), slot('d', ['y'])];
  const steps = slots.map(({ id }) => ({ id: `do_${id}`, kind: 'llm_call' as const, slot: id, after: [] }));
  const definition = { ...purchase, slots, steps };
  assert.deepEqual(bind(definition, 3).groups, [['a'], ['b', 'd'], ['c']]);
  const two = bind(definition, 2.9);
  // The cap of 2.9 counts as 2. After b and d are joined all closeness is 0, so the first pair, a
  // with b and d, is joined next.
  assert.deepEqual(two.groups, [['a', 'b', 'd'], ['c']]);
  assert.equal(two.warnings.at(-1), '名额只有 2 个，4 个岗位合并成了 2 个');
  for (const none of [0, -1, Number.NaN]) assert.equal(bind(definition, none).groups.length, 1);
  const options = { seatCap: 2, fallbackRoleId: 'ga' };
  assert.deepEqual(bindProcessRoles({ ...definition, minSeats: 3 }, defaultSelection(definition), roles, options), {
    ...{ available: false, minSeats: 3, seatCap: 2 },
    reason: '「采购审批」至少需要 3 种角色协作，当前版本名额只有 2 个',
  });
});

test('one word in common is not enough', () => {
  const slots = [{ id: 's', capability: '', keywords: ['报表', '税'], departments: ['市场部'] }];
  const role = { id: 'x', name: '报表', department: '财务' };
  // One word is found in the name, but neither department nor region supports it.
  assert.equal(scoreRole(role, slots), undefined);
  // 市场部 loses its 部 and stands for marketing and paid-media, so the department matches: 3 for the
  // name and 2 for the department.
  assert.equal(scoreRole({ ...role, department: 'paid-media' }, slots), 5);
  // A preferred role needs no second word: 3 + 10 = 13.
  assert.equal(scoreRole(role, [{ ...slots[0], id: 's', capability: '', preferredRoleIds: ['x'] }]), 13);
  // Two words in the name give 6. The id marks the role as one for the Gulf, and as the process
  // names no country, 2 are taken off.
  assert.equal(scoreRole({ ...role, id: 'tax-gcc', name: '税 报表' }, slots), 4);
  assert.equal(deptMatches('研发部', '研发'), true);
  // Empty names have no forms at all, so two missing departments don't match each other.
  assert.equal(deptMatches('', ''), false);
});

test('a process is tried with every number of seats', async () => {
  const good = await evaluateProcessStructure(purchase);
  assert.deepEqual(
    good.cases.flatMap(({ compileErrors }) => compileErrors),
    [],
  );
  assert.deepEqual([good.ok, good.cases.map(({ maxInUse }) => maxInUse)], [true, [1, 1, 1, 1]]);
  const tooLarge = await evaluateProcessStructure({ ...purchase, minSeats: 9 });
  // Nine seats exceed every cap tried, so no case is available. The shares are then 1, but ok
  // still needs one available case.
  assert.deepEqual([tooLarge.ok, tooLarge.consistency, tooLarge.compilePass], [false, 1, 1]);
  // The only step refers to the result of a node that isn't there, which must show up as a compile
  // error.
  const blind = { ...purchase, steps: [{ ...purchase.steps[0], id: 'a', kind: 'llm_call', goal: '${node_b_result}' }] };
  const broken = await evaluateProcessStructure(blind as ProcessDefinition, { seatCaps: [3] });
  assert.deepEqual([broken.ok, broken.compilePass, broken.cases[0]?.compileErrors.length], [false, 0, 1]);
});

test('a run that never ends is stopped', async (context) => {
  context.mock.timers.enable({ apis: ['setTimeout'] });
  const workflow = instantiateProcess(purchase, defaultSelection(purchase), {}, { workflowId: 'w', now: 0 });
  const stuck = { ...workflow, nodes: workflow.nodes.map((node) => ({ ...node, config: { ...node.config } })) };
  const tried = dryRun(stuck, 1);
  // dryRun has already set its timer when it returns its promise, since it runs up to its first
  // await at once. The tick is as long as the limit, so the timer fires before the result is
  // awaited.
  context.mock.timers.tick(5000);
  assert.equal((await tried).ranToEnd, false);
});
