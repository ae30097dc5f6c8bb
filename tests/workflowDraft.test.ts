/*
 * Follows a goal from the page where it is typed to the tasks and checklists stored on disk. The
 * page is driven through its form, then the account's workspaces.json and the checklist files are
 * read directly, so the tests see what was saved and not just what is shown. The three cases cover
 * a long list of demands, a reload in the middle of the writing, and a plan in a Word file. They
 * share one application and one account, so tasks of earlier tests are still in the file for later
 * ones.
 */
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { fileWith, zipWith } from '../src/base/documents/testing/documents.ts';
import type { RequirementChecklist } from '../src/bridge/requests/taskRequirements.ts';
import { attachmentLine } from '../src/bridge/vocabulary/attachments.ts';
import type { TaskWorkspace, WorkspaceTask } from '../src/features/tasks/store/task.ts';
import { startApplication } from './application.ts';
import { Person } from './person.ts';
import { until } from './until.ts';

// Slow enough to say something while the steps are written.
const application = await startApplication({ cloud: { pace: 5 } });
const { folder, page, stop } = application;
const person = new Person(application);
after(stop);

/**
 * Reads the file anew on each call and flattens workspaces, departments and tasks in their stored
 * order, so a caller that waits for a change has to call again.
 */
function storedTasks(): readonly WorkspaceTask[] {
  const file = join(folder, 'data', 'accounts', person.accountHome(), 'workspaces.json');
  const workspaces: readonly TaskWorkspace[] = JSON.parse(readFileSync(file, 'utf8'));
  return workspaces.flatMap(({ departments }) => departments.flatMap(({ tasks }) => tasks));
}

/** Both tasks of a chain, once they are in the file. */
const chained = (total: number) =>
  until(() => {
    // Exactly two must match. If two chains of the same total were stored, found would hold 4
    // tasks and the condition would stay unmet, so the order of the tests matters.
    const found = storedTasks().filter(({ chain }) => chain?.total === total);
    return found.length === 2 ? found : undefined;
  });

/**
 * The task holds only a reference; the checklist is a file of its own, and its current state is
 * read on each call.
 */
const checklistOf = ({ requirementChecklistRef: ref }: WorkspaceTask): RequirementChecklist =>
  JSON.parse(readFileSync(ref?.path ?? '', 'utf8'));

/**
 * Thirty numbered lines: at 0 gives number 1 and at 29 gives number 30. The first test counts the
 * same thirty across both tasks.
 */
const demands = Array.from({ length: 30 }, (_, at) => `${at + 1}. 写清楚第 ${at + 1} 个竞品的价格变化`);

test('a goal with many demands becomes tasks in a row, with all that was added while they were written', async () => {
  await person.beSignedIn();
  await page.run(`void (location.hash = '/dynamic-workflows?new=goal')`);
  await page.type('[name=goal]', ['写一份竞品周报', ...demands].join('\n'));
  await page.click('[name=write-steps]');
  // Once the facts step shows, the writing has begun, and the addition below arrives while it goes
  // on.
  await page.until(`document.querySelector('.workflow-steps [data-step=facts]')`);
  await page.type('[name=addition]', '只看国内的');
  await page.click('[name=add]');
  await page.until(`document.querySelector('.additions li')?.innerText === '只看国内的'`);
  await page.click('[name=open-task]');
  await page.until(`document.querySelector('.task-chain [data-stage]')`);

  const tasks = await chained(2);
  // The first part starts by hand and depends on nothing; the second has no manual start and names
  // the first one's id, so the file's order must be the chain's order.
  assert.deepEqual(
    tasks.map(({ chain }) => [chain?.index, chain?.total, chain?.manualStart, chain?.dependsOn]),
    [
      [0, 2, true, []],
      [1, 2, undefined, [tasks[0]?.id]],
    ],
  );
  const checklists = await until(async () => (await chained(2)).map(checklistOf));
  const texts = checklists.flatMap(({ items }) => items.map(({ text }) => text));
  assert.equal(texts.filter((text) => text.includes('个竞品的价格变化')).length, 30);
  assert.ok(texts.includes('只看国内的'));
  // An item without a node would be a demand that no step sees to.
  assert.ok(checklists.every(({ items }) => items.every(({ nodeIds }) => nodeIds.length > 0)));
});

test('a window that opens again finds what was begun; a task keeps its checklist when its steps are planned anew', async () => {
  await person.beSignedIn();
  await page.run(`void (location.hash = '/dynamic-workflows?new=goal')`);
  await page.type('[name=goal]', ['写一份客户月报', ...demands].join('\n'));
  await page.click('[name=write-steps]');
  await page.until(`document.querySelector('.workflow-steps [data-step=facts]')`);
  // The reload drops what the page held, so the button below can work only if the draft is kept
  // outside the page.
  await page.run('void location.reload()');
  await page.click('[name=open-task]');
  // The id stands in the query behind the hash: '#/view?task=abc' gives 'abc'. Until it is there,
  // get gives null and the wait goes on.
  const taskId = await page.until<string>(`new URLSearchParams(location.hash.split('?')[1]).get('task')`);

  await page.click('.task-heading [popovertarget]');
  await page.click('[name=plan-anew]');
  await page.click('[name=adopt-steps]');
  await page.until(`document.querySelector('.task-view [data-step=check]')`);
  // A function, since adopting the new steps rewrites the stored task; a value taken once would
  // keep the old workflow.
  const task = () => storedTasks().find(({ id }) => id === taskId) ?? assert.fail();
  assert.match(task().workflowDef?.id ?? '', /^wf_gen_/);
  // The steps are there at once, a model then says which items they see to.
  await until(() => checklistOf(task()).version === 2);
  assert.ok(checklistOf(task()).items.every(({ nodeIds }) => nodeIds.length > 0));
});

test('a plan in a Word file is carried out word by word, and what can’t be scheduled is listed', async () => {
  // Builds a bare Word paragraph. The mark decides what it is: style 1, which styles.xml below
  // names heading 1, or a numbering entry for a list point, or nothing for plain text.
  const line = (text: string, mark = '') => `<w:p><w:pPr>${mark}</w:pPr><w:t>${text}</w:t></w:p>`;
  const heading = (text: string) => line(text, '<w:pStyle w:val="1"/>');
  const point = (text: string) => line(text, '<w:numPr><w:numId w:val="1"/></w:numPr>');
  const row = (...cells: readonly string[]) =>
    `<w:tr>${cells.map((cell) => `<w:tc>${line(cell)}</w:tc>`).join('')}</w:tr>`;
  // Two stages, one as a table and one as a list, then milestones and a timed job: the shapes of
  // plan that the test expects to be told apart.
  const body = [
    heading('准备阶段（7月）'),
    `<w:tbl>${row('步骤', '负责人', '时间')}${row('订展位', '人工', '7月5日')}${row('写介绍', 'AI+审', '7月20日')}</w:tbl>`,
    ...[heading('布展阶段'), point('设计展板'), point('印刷资料')],
    ...[heading('里程碑'), point('展位到位'), point('资料齐全')],
    ...[heading('定时任务'), point('每两周：核对预算')],
  ];
  const path = fileWith(
    '展会方案.docx',
    zipWith({
      'word/document.xml': `<w:document>${body.join('')}</w:document>`,
      'word/styles.xml': '<w:styles><w:style w:styleId="1"><w:name w:val="heading 1"/></w:style></w:styles>',
    }),
  );
  await person.beSignedIn();
  await page.run(`void (location.hash = '/dynamic-workflows?new=goal')`);
  // The document reaches the goal as a line of text below the request, in the form that
  // attachmentLine gives it.
  const file = attachmentLine({ kind: 'file', name: '展会方案.docx', detail: '4 KB', path });
  await page.type('[name=goal]', `照这个方案做\n${file}`);
  await page.click('[name=write-steps]');
  await page.click('[name=open-task]');
  await page.until(`document.querySelector('.task-chain .job .error')?.innerText.includes('每两周')`);
  // The chain counts 3, yet two tasks are stored; the timed job is looked for on the page, with
  // its error.
  const made = await chained(3);
  // The slice drops the first node and the last two and leaves the plan's own steps. '写介绍', marked
  // 'AI+审', is followed by a review, and the milestones go to the stages in turn, M1 to the first
  // and M2 to the second.
  assert.deepEqual(
    made.map(({ name, workflowDef }) => [name, ...(workflowDef?.nodes ?? []).map((node) => node.name).slice(1, -2)]),
    [
      ['准备阶段（7月）', '订展位', '写介绍', 'Review: 写介绍', 'Milestone M1 展位到位'],
      ['布展阶段', '设计展板', '印刷资料', 'Milestone M2 资料齐全'],
    ],
  );
});
