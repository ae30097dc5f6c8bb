/*
 * Feeds whole plans as text to parseExplicitPlan and compares the tasks, steps, milestones, jobs
 * and notes that come out. The samples range from Markdown in Chinese and English to unmarked
 * lines, tables and attached files, along with texts that must give no plan. Three tests share the
 * LAUNCH sample: one checks its reading, the others take it through the conversion to a spec and
 * back. The helpers for executors, item lists and folder paths are also checked directly.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { attachmentHeading } from '../../../../base/documents/attachedText.ts';
import { workedTime } from '../../../../base/testing/workedTime.ts';
import { goalWithSupplements } from '../../requirements/supplementedGoal.ts';
import { planFromSpec, specFromPlan } from '../conversion.ts';
import { type SpecNode, specTasksIn } from '../spec.ts';
import { parseExecutor } from './executor.ts';
import { splitItems } from './markup.ts';
import { parseExplicitPlan } from './plan.ts';
import { mapContractRoots } from './planFolder.ts';

/**
 * assert.fail returns never, so the result needs no check for undefined.
 */
const read = (text: string) => parseExplicitPlan(text) ?? assert.fail('no plan');
/** "title: number name executor, …" */
const outline = (text: string) =>
  read(text).tasks.map(
    ({ title, nodes }) =>
      `${title}: ${nodes.map(({ num, name, executor }) => `${num} ${name} ${executor}`).join(', ')}`,
  );

/**
 * Mixes three numbering styles in one list and states milestones both inside a task and in a list
 * of their own. The backslash before the dollar sign keeps the braces as plain text in this
 * template literal.
 */
const LAUNCH = `按这个方案做

# 新品上市方案

今年主推咖啡机。

## 一、准备阶段（3月1日–3月10日）
| 序号 | 步骤 | 负责人 | 截止 | 交付物 |
|---|---|---|---|---|
| 1 | 收集价格 | 数据分析师 | 3月3日 | 价格表，图 |
| 2 | 定价格 | 人工，AI先起草 | 3月8日 | 价格 |

里程碑：价格定稿

## 二、执行阶段
依赖：准备阶段
1. 写推文（负责人：文案，3月12日）
2、做落地页 【AI+审】
   - 验收标准：一秒打开
3）【人工审核】检查文案，逐字看

## 三、复盘
写一份报告，花费 \${budget} 元。

## 里程碑
- M1 上线：落地页能打开

## 定时任务
- 每周一 9:00：发周报
- 每90分钟：看评论

## 风险
- 缺货
`;

test('a plan in Chinese keeps its stages, steps, owners, dates, milestones and jobs', () => {
  // "复盘" has prose but no steps, so it becomes one step with its own name. A role such as "数据分析师"
  // counts as ai, because it doesn't say that a person does the work.
  assert.deepEqual(outline(LAUNCH), [
    '准备阶段（3月1日–3月10日）: 1 收集价格 ai, 2 定价格 human_ai_prep',
    '执行阶段: 1 写推文 ai, 2 做落地页 ai_review, 3 检查文案 review',
    '复盘: 1 复盘 ai',
  ]);
  const plan = read(LAUNCH);
  const [prepare, carryOut, lookBack] = plan.tasks;
  assert.deepEqual([plan.title, plan.request], ['新品上市方案', '按这个方案做']);
  // Notes gather the lines after the first heading that belong to no task, milestone, job or
  // staffing part. The plan's title is left out, as it has its own field.
  assert.equal(plan.notes, '今年主推咖啡机。\n风险\n- 缺货');
  assert.deepEqual(prepare?.nodes[0]?.fields.slice(0, 2), [
    { key: '负责人', value: '数据分析师' },
    { key: '截止', value: '3月3日' },
  ]);
  // The line "依赖：准备阶段" finds T1 although that title goes on with dates, because the words before
  // the bracket are enough.
  assert.deepEqual([carryOut?.dependsOn, carryOut?.nodes[1]?.acceptance], [['T1'], '一秒打开']);
  // The name is cut to "写推文", so the first field keeps the whole line and with it the date.
  assert.match(carryOut?.nodes[0]?.fields[0]?.value ?? '', /3月12日/);
  assert.match(lookBack?.nodes[0]?.fields[0]?.value ?? '', /\$ \{budget\}/, 'no variable of a workflow');
  // The listed milestone stands behind all tasks, so it closes the last one: place 3 - 1 + 0 = 2.
  // The other comes from a line within its task.
  assert.deepEqual(
    plan.tasks.map(({ milestones }) => milestones.map(({ title }) => title)),
    [['价格定稿'], [], ['上线']],
  );
  // A rhythm that cron can't express keeps its job, with an empty expression.
  assert.deepEqual(
    plan.jobs.map(({ name, schedule, cron }) => [name, schedule, cron]),
    [
      ['发周报', '每周一 9:00', '0 9 * * 1'],
      ['看评论', '每90分钟', ''],
    ],
  );
});

test('a plan in English does, too', () => {
  const text = `# Relaunch
## Phase 1: Research
### 1.1 Interview customers
- Owner: Human
- Due: 5 March
### 1.2 Summarise [AI + review]
> Keep quotes short.
Depends on: 1.1
## Phase 2 - Build
- [ ] Draft copy (owner: Copywriter, due 12 March)
- [ ] Build pages
## Milestone 1: Go live
- Forms work
## Recurring jobs
| Job | Schedule | What |
|---|---|---|
| Traffic report | every Monday at 9am | Mail the numbers |`;
  assert.deepEqual(outline(text), [
    'Phase 1: Research: 1.1 Interview customers human, 1.2 Summarise ai_review',
    'Phase 2 - Build: 1 Draft copy ai, 2 Build pages ai',
  ]);
  const { tasks, jobs } = read(text);
  assert.deepEqual([tasks[0]?.nodes[1]?.dependsOn, tasks[0]?.nodes[1]?.notes], [['1.1'], ['Keep quotes short.']]);
  // The points below a milestone heading are its checks and must not turn up as steps of Phase 2.
  assert.deepEqual(tasks[1]?.milestones, [{ id: 'M1', title: 'Go live', checks: ['Forms work'] }]);
  assert.deepEqual([jobs[0]?.name, jobs[0]?.cron, jobs[0]?.what], ['Traffic report', '0 9 * * 1', 'Mail the numbers']);
});

test('texts without marks are read by their numbers and tabs, as they come out of Word and mails', () => {
  // Joined from strings so that the tabs stay visible.
  const text = [
    '年会方案',
    '一、筹备阶段',
    '1.1 定场地',
    '1.2 写邀请函（负责人：行政助理）',
    '二、执行阶段',
    '步骤\t负责人\t时间',
    '布置会场\t人工\t12月20日',
    '\t\t',
    '写主持稿\t文案\t',
    '三、定时任务',
    '每周五下午5点：汇报进度',
  ].join('\n');
  // The row of bare tabs takes no number, so "写主持稿" is step 2 and not 3.
  assert.deepEqual(outline(text), [
    '筹备阶段: 1.1 定场地 ai, 1.2 写邀请函 ai',
    '执行阶段: 1 布置会场 human, 2 写主持稿 ai',
  ]);
  assert.deepEqual(
    read(text).jobs.map(({ cron }) => cron),
    ['0 17 * * 5'],
  );
});

test('a plan in an attached file is read as if it stood there, and later additions belong to the request', () => {
  const goal = goalWithSupplements('照附件做', ['预算减半']);
  // The numbered line inside the inner fence must not count as a step, though the whole file is
  // itself wrapped in a fence of the same kind.
  const file = '# 方案\n## 阶段一\n```\n1. 不是步骤\n```\n1. 收集资料\n2. 写初稿';
  const plan = read(`${goal}\n${attachmentHeading('plan.md')}\n\`\`\`\n${file}\n\`\`\``);
  assert.deepEqual(
    plan.tasks.map(({ nodes }) => nodes.map(({ name }) => name)),
    [['收集资料', '写初稿']],
  );
  assert.match(plan.request, /^照附件做\n.*\n预算减半$/);
});

test('checked lists, nested lists and pictures are read as they are meant', () => {
  const text = `# 🚀 发布会
## 📌 一、准备（5月）
- [ ] **场地确认**：比三家（负责人：行政，截止 5.25）
- [x] **预算审批** —— 人工
记得留发票
## 二、现场
1. 签到
   - 时间：13:30
2. 直播
   1. 调试
3. 答疑
## ⚠️ 三、风险
- 天气
- 嘉宾迟到`;
  // "调试" stands further in and belongs to "直播". Read as a step, it would make the numbers 1, 2, 1,
  // 3, which are not in order, and the list would be lost.
  assert.deepEqual(outline(text), [
    '准备（5月）: 1 场地确认：比三家 ai, 2 预算审批 human',
    '现场: 1 签到 ai, 2 直播 ai, 3 答疑 ai',
  ]);
  const { tasks, notes } = read(text);
  assert.deepEqual([tasks[0]?.intro, /天气/.test(notes ?? '')], ['记得留发票', true], 'nothing is lost');
  // Without a heading, the numbered tasks become steps of a single task titled with their names.
  assert.deepEqual(outline('任务1：写稿（负责人：文案）\n任务2：发布（人工，3月5日）'), [
    '写稿、发布: 1 写稿 ai, 2 发布 human',
  ]);
});

test('one table may hold all stages', () => {
  // An empty stage cell carries on the stage above it.
  const rows = ['| 准备 | 定场地 | 王磊 |', '| | 写邀请函 | 文案 |', '| 执行 | 签到 | 人工 |'];
  // Numbers run on across the stages, so "签到" is 3.
  assert.deepEqual(outline(['落实这个计划：', '| 阶段 | 任务 | 负责人 |', '|---|---|---|', ...rows].join('\n')), [
    '准备: 1 定场地 ai, 2 写邀请函 ai',
    '执行: 3 签到 human',
  ]);
});

test('blocks in brackets are the parts of a task', () => {
  const blocks =
    '```\n【目标】写手册\n【约束】不超过 20 页\n【步骤】\n1. 收集 【AI】\n2. 写初稿 【AI写人审】\n【产出】手册.docx\n```';
  const [task] = read(`## 任务 A：内容\n${blocks}`).tasks;
  // Only the lines of the 【步骤】 block become steps; the other blocks go to the task's sections.
  assert.deepEqual(
    task?.nodes.map(({ name, executor }) => [name, executor]),
    [
      ['收集', 'ai'],
      ['写初稿', 'ai_review'],
    ],
  );
  const { goal, constraints, outputs } = task?.sections ?? {};
  assert.deepEqual([goal, constraints, outputs], ['写手册', '不超过 20 页', '手册.docx']);
});

// Near misses: numbered lists, headings and tables do not make a plan by themselves.
for (const [what, text] of [
  ['a wish', '写一份竞品周报'],
  ['a list of demands', '写一份竞品周报\n1. 写清楚价格\n2. 写清楚变化\n3. 周五交'],
  ['a list of features', '# 需求\n## 功能\n1. 登录\n2. 注册\n## 性能\n- 快\n- 稳'],
  ['a table of figures', '分析这些数据\n| 月份 | 销量 |\n|---|---|\n| 1 | 20 |\n| 2 | 30 |'],
  ['nothing', ''],
] as const) {
  test(`${what} is no plan`, () => assert.equal(parseExplicitPlan(text), undefined));
}

test('jobs with ids keep the best schedule and the longest description, and none of the author’s folders', () => {
  // CR-1 stands in three tables with different schedules and descriptions, and one table repeats a
  // header row that must not become a job.
  const plan = read(`## 阶段一
1. 收集
2. 整理
## 数据契约
文件都在 D:\\plan\\data\\ 下
| 谁 | 文件 |
|---|---|
| CR-1 | D:\\plan\\data\\a.csv |
## 附表
| 编号 | 触发 | 说明 |
|---|---|---|
| CR-1 日报 | 每天 | 短 |
| 编号 | 频率 | 说明 |
## 频率表
| 编号 | 频率 | 说明 |
|---|---|---|
| CR-1 | 每周五（阶段一完成后） | 汇总所有数据 |
| CR-2 | 客户来信时 | 回信 |`);
  const [job, ...others] = plan.jobs;
  // The weekly schedule beats the bare "每天", and Friday without a time means 9:00. CR-2 waits for
  // an event, not a clock, so it is no job.
  assert.deepEqual([job?.name, job?.cron, job?.what, others], ['CR-1 日报', '0 9 * * 5', '汇总所有数据', []]);
  assert.deepEqual(job?.contract, ['{{plan-data}}', 'CR-1 | {{plan-data}}/a.csv']);
  // A path outside the known roots keeps only its last part below the placeholder.
  assert.equal(mapContractRoots('~/other/b.csv', ['D:\\plan']), '{{plan-data}}/b.csv');
});

test('the fixed form of a plan loses nothing', () => {
  const plan = read(LAUNCH);
  assert.deepEqual(planFromSpec(specFromPlan(plan)), plan);
});

test('what a model read keeps its order, and gets the texts that steps need', () => {
  const task = (title: string, order: number) => ({
    title,
    order,
    goal: title,
    nodes: [{ name: '写', executor: '人' }],
  });
  // Two tasks share order 2, to check that equal ones stay in the sequence in which they were
  // given.
  const [first, ...others] = specTasksIn([task('乙', 2), task('甲', 1), task('丙', 2)]);
  const node = { ...first?.nodes[0], goal: '写完', deliverables: ['表', '图'], aiPrepares: true } as SpecNode;
  const spec = { ...specFromPlan(read(LAUNCH)), tasks: [{ ...(first ?? assert.fail()), nodes: [node] }, ...others] };
  const { tasks } = planFromSpec(spec);
  assert.deepEqual(
    tasks.map(({ title, intro }) => title + intro),
    ['甲甲', '乙乙', '丙丙'],
  );
  // "乙" stood first in the spec and is second after sorting, so the altered node is found at index
  // 1.
  const { num, executor, fields } = tasks[1]?.nodes[0] ?? assert.fail();
  assert.deepEqual([num, executor, fields.map(({ value }) => value)], ['1', 'human_ai_prep', ['写完', '表，图']]);
});

test('a text that only looks like a plan takes no time', () => {
  const started = workedTime();
  // 150,000 characters stay below the parser's limit of 200,000; a longer text would be turned
  // away at once and the patterns would go untested. The time limit covers all the runs together.
  for (const part of [' ', '（', '[', '【', '*', '|', '\t'])
    parseExplicitPlan(`## 阶段一\n1. 甲${part.repeat(150_000)}乙\n2. 丙`);
  assert.ok(workedTime() - started < 5000);
});

test('words for who does it', () => {
  const said = [
    '【人工审核】',
    '人工，AI先起草',
    'AI＋人审',
    '【AI】【人工确认】',
    '自动',
    'Human',
    '由人确认',
    '市场部',
  ];
  assert.deepEqual(said.map(parseExecutor), [
    ...['review', 'human_ai_prep', 'ai_review', 'ai_review', 'ai', 'human', 'human', 'ai'],
  ]);
  // The comma inside the brackets does not split, and neither does the Western comma in "a, b".
  assert.deepEqual(splitItems('模板（a，b），数据；a, b'), ['模板（a，b）', '数据', 'a, b']);
  assert.deepEqual(['——', '无', 'N/A'].flatMap(splitItems), []);
});
