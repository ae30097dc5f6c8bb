/*
 * Sends short plan texts through parsing, staffing and compiling, and compares arrows, roles,
 * checklist, prerequisites and briefs with literal values. Tests that need a workflow get it from
 * `compile`, which also has it checked for errors, so a broken workflow fails before the test's
 * own comparison. The others call single functions on a parsed plan or on the catalog. That
 * catalog is the one thing the tests share: its names and descriptions decide who is matched, so a
 * changed word there can shift several results.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { compileCheckWorkflow } from '../../document/compileCheck.ts';
import { type ExplicitPlan, parseExplicitPlan } from '../reading/plan.ts';
import { planJobPrompt, planTaskBrief } from './brief.ts';
import { planChecklistItems } from './checklist.ts';
import { compilePlanTask } from './compileTask.ts';
import { planTaskPrerequisites } from './order.ts';
import { planStaffing, rankRolesForText } from './staffing.ts';
import { requiresFromCustomerInputs } from './steps.ts';

const role = (id: string, name: string, description = '') => ({ id, name, description });
/**
 * 数据分析师 is part of 高级数据分析师, so a line with the longer name contains both. 文案 is shorter than the
 * three characters that planStaffing asks for: only a step's own field or its wording can lead to
 * it.
 */
const catalog = [
  role('general', '通用助手'),
  role('data', '数据分析师', '整理数据、做表格'),
  role('copy', '文案', '写推文和口号'),
  role('copy-lead', '高级数据分析师'),
];

const read = (text: string): ExplicitPlan => parseExplicitPlan(text) ?? assert.fail('no plan');
/**
 * A quota of 5 exceeds the four roles of the catalog, so it limits nobody unless a test passes a
 * smaller one.
 */
function compile(text: string, { quota = 5, at = 0 } = {}) {
  const plan = read(text);
  const staffing = planStaffing(plan, catalog);
  const task = plan.tasks[at] ?? assert.fail();
  const { workflow, members } = compilePlanTask(task, { plan, staffing, catalog, fallbackRole: 'general', quota });
  assert.deepEqual(compileCheckWorkflow(workflow).errors, []);
  // The summary step isn't in the plan. Arrows into it are written as arrows to the end and its
  // own are left out, so the expected lists show the plan's steps alone.
  const summary = workflow.nodes.find(({ config }) => config?.isSystemPmo)?.id ?? '';
  const roads = workflow.nodes.flatMap(({ id, next }) =>
    id === summary ? [] : next.map((to) => `${id}>${to === summary ? 'end' : to}`),
  );
  const roles = Object.fromEntries(workflow.nodes.map(({ id, config }) => [id, config?.roleId]));
  return { plan, workflow, members, roads, roles };
}

test('steps follow each other as the plan says, and nothing passes a milestone before it is confirmed', () => {
  const { roads, workflow } = compile(`## 阶段一
### 1.1 收集
### 1.2 访谈
依赖：无
### 1.3 汇总
依赖：1.1
### 2.1 写稿【AI+审】
### 2.2 发布【人工】
## 里程碑 1：资料齐全
- 资料：缺了就退回 1.1
## 里程碑 2：已发布
- 页面能打开`);
  // 无 names no step, so 1.2 follows 1.1; 1.3 names 1.1 and stands beside 1.2. Both are loose ends
  // when the first stage closes, so both lead to the gate.
  assert.deepEqual(roads, [
    ...['start>step_1_1', 'step_1_1>step_1_2', 'step_1_1>step_1_3', 'step_1_2>sgate_M1', 'step_1_3>sgate_M1'],
    ...[
      'sgate_M1>step_2_1',
      'step_2_1>step_2_1_review',
      'step_2_1_review>step_2_2',
      'step_2_2>sgate_M2',
      'sgate_M2>end',
    ],
  ]);
  const gate = workflow.nodes.find(({ id }) => id === 'sgate_M1');
  // The label is what stands before the colon, and the number 1.1 has become the id of its node.
  assert.deepEqual(gate?.config?.reworkTargets, [{ check: '资料', nodeId: 'step_1_1' }]);
});

test('steps of a task that runs in parallel begin together', () => {
  // The numbers 1 and 2 count as two stages, and the only milestone closes the last. It waits for
  // 甲 too, since nothing else follows that step.
  const { roads } = compile('## 阶段一（并行）\n1. 甲\n2. 乙\n里程碑：都好了');
  assert.deepEqual(roads, ['start>step_1', 'start>step_2', 'step_1>sgate_M1', 'step_2>sgate_M1', 'sgate_M1>end']);
});

test('those who are named do the work, and no more employees than allowed', () => {
  const text = `## 阶段一
### 1.1 收集
### 1.2 写推文
负责人：文案
### 1.2.3 核对
### 1.4 其他
## 人员分工
高级数据分析师：1.1、1.2.3
通用助手和高级数据分析师一起做 1.4`;
  // The shorter name within 高级数据分析师 doesn't count, so that line gives 1.1 and 1.2.3 to copy-lead.
  // 1.2 names its owner itself. The last line names two people and assigns nobody, so 1.4 falls to
  // the fallback.
  const { roles, members } = compile(text);
  const { step_1_1, step_1_2, step_1_2_3, step_1_4 } = roles;
  assert.deepEqual([step_1_1, step_1_2, step_1_2_3, step_1_4], ['copy-lead', 'copy', 'copy-lead', 'general']);
  assert.deepEqual(members, ['copy-lead', 'copy', 'general']);
  assert.equal(compile(text, { quota: 1 }).members.length, 1);
});

test('without names an employee is found by what a step says', () => {
  // 文案 and 推文 are found in the description of copy. Weighted by rarity they make about 4.6 of
  // 15.8, or 0.29, well above the 0.12 needed. The other roles score 0, as no pair from their
  // names occurs in the query.
  assert.deepEqual(rankRolesForText(catalog, { name: '写文案', goal: '三篇推文' }), ['copy']);
  assert.deepEqual(rankRolesForText(catalog, '订场地'), []);
  // The plan names nobody, so the wording decides for the first step, and the second, which suits
  // no one, goes to the fallback.
  assert.deepEqual(compile('## 阶段一\n1. 写文案和推文\n2. 订场地').members, ['copy', 'general']);
});

test('the checklist holds what the plan demands, with the steps that see to it', () => {
  const { plan, workflow } = compile(`## 阶段一
约束：不超过一周
| 步骤 | 目标 | 交付物 | 客户提供 |
|---|---|---|---|
| 收集 | 找十家 | 表格 | 名单；邮箱 |
| 整理 | | | |
里程碑：表格齐全
## 一、数据契约
都放在 /data/plan/ 下`);
  const items = planChecklistItems(plan, 0, workflow).map(({ id, kind, text, nodeIds }) => [
    id,
    kind,
    text,
    ...nodeIds,
  ]);
  // Empty cells make no items, so 整理 has only its need. The two things wanted from the customer
  // become one item each, and what concerns the whole task lists both steps.
  assert.deepEqual(items, [
    ['R001', 'need', '1 收集：找十家', 'step_1'],
    ['R002', 'deliverable', '1 收集：表格', 'step_1'],
    ['R003', 'constraint', '1 收集：需要客户提供 名单', 'step_1'],
    ['R004', 'constraint', '1 收集：需要客户提供 邮箱', 'step_1'],
    ['R005', 'need', '2 整理', 'step_2'],
    ['R006', 'acceptance', '表格齐全', 'sgate_M1'],
    ['R007', 'constraint', '不超过一周', 'step_1', 'step_2'],
    ['R008', 'constraint', '按方案「数据契约」一节统一存放目录和文件名，任务之间照它交接', 'step_1', 'step_2'],
  ]);
  const requires = workflow.nodes.find(({ id }) => id === 'step_1')?.config?.requires;
  // 邮箱 turns into the requirement 'mail'; only 名单 is still asked of the customer.
  assert.deepEqual(requires, ['mail', { kind: 'customer_input', id: 'T1.1', items: ['名单'] }]);
  assert.deepEqual(requiresFromCustomerInputs(['名单'], '_1'), []);
});

test('tasks wait for those that the plan names, otherwise for the one before', () => {
  const plan = (third: string) => read(`## 阶段一\n1. 甲\n2. 乙\n## 阶段二\n- 丙\n## 阶段三\n${third}\n- 丁`);
  assert.deepEqual(planTaskPrerequisites(plan('')), [[], [0], [1]]);
  // As soon as one task names another, none follows its neighbour by default: the second now waits
  // for nothing.
  assert.deepEqual(planTaskPrerequisites(plan('依赖：阶段一')), [[], [], [0]]);
});

test('a brief says where the task stands, and a job gets one line with the folder of its plan', () => {
  const plan = read('# 方案\n## 阶段一\n1. 甲\n2. 乙\n## 阶段二\n- 丙\n## 定时任务\n- 每天：日报');
  const [job = assert.fail()] = plan.jobs;
  const brief = planTaskBrief(plan, 0, [{ ...job, enabled: false, afterNames: '阶段一' }]);
  assert.match(brief, /^阶段一｜方案《方案》第 1\/2 个超级任务｜下一个：阶段二\n/);
  assert.match(brief, /方案里的定时任务：\n- 日报（每天）：将在「阶段一」完成后自动启用$/);
  // The job is altered to hold a line break and a folder placeholder, so that one comparison
  // covers both replacements.
  const told = planJobPrompt(plan, { ...job, what: '写\n日报', contract: ['{{plan-data}}/a.md'] }, '/runs/1');
  assert.equal(told, '按方案《方案》执行定时任务「日报」：写；日报。文件按方案的数据契约存放：/runs/1/a.md');
});
