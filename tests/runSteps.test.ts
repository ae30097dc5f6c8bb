/*
 * Runs task workflows in a real application and looks at what steps may reach. The first test
 * carries a value from a person's reply through a database query to the model; the second has a
 * step hand its work on under two modes of the task's chat. Both create a task, give it a
 * workflow, look up its department and workspace, which starting a run needs, and then poll the
 * task until its runs have succeeded.
 */
import assert from 'node:assert/strict';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { after, test } from 'node:test';
import type { CreatedTask } from '../src/bridge/requests/taskCommands.ts';
import type { FoundTask, HumanConfirmRequest } from '../src/bridge/requests/tasks.ts';
import { workflowOf } from '../src/features/workflow/engine/testing/scripted.ts';
import { startApplication } from './application.ts';
import { Person } from './person.ts';

const application = await startApplication();
after(() => application.stop());
const { cloud, folder, page } = application;
const person = new Person(application);

function makeOrders(): string {
  const file = join(folder, 'sales.db');
  // `using` closes the database when the function returns, so the application gets the path of a
  // file that nobody here holds open.
  using database = new DatabaseSync(file);
  // The doubled quote is how SQL writes a single one: the row holds O'Hara with 77. A name with a
  // quote in it also tries how the value gets into the query below.
  database.exec(`CREATE TABLE orders (customer, total); INSERT INTO orders VALUES ('ACME', 120), ('O''Hara', 77)`);
  return file;
}

test('an employee gets the orders of the customer whom a person named on the way', async () => {
  await person.beSignedIn();
  // A rejected request becomes false, so `until` asks again instead of failing while the sources
  // can't be listed yet.
  await page.until(`quorvane.companyData.sources().then(() => true, () => false)`);
  const database = { name: 'sales', type: 'sqlite', file: makeOrders() };
  await page.run(`quorvane.companyData.saveDatabase(${JSON.stringify(database)})`);
  // Each step names its followers first, then its kind and its data, which makes the path start,
  // ask, orders, tell, end. The backslash in the query keeps `${customer}` as plain text here: it
  // is filled in during the run, from the input with the key `customer`.
  const steps = workflowOf(
    {
      start: [['ask'], 'start'],
      ask: [['orders'], 'human_confirm', { question: 'Whose orders?' }],
      orders: [
        ['tell'],
        'tool_call',
        {
          toolName: 'data.db_query',
          input: { source: 'sales', sql: `SELECT total FROM orders WHERE customer = '\${customer}'` },
        },
      ],
      tell: [['end'], 'llm_call', { roleId: 'general_assistant', goal: 'Say what they bought' }],
    },
    { inputs: [{ key: 'customer', label: 'Customer' }] },
  );
  const { id: taskId } = await page.run<CreatedTask>(`quorvane.workspaceTaskCreate({ name: 'Orders' })`);
  await page.run(`quorvane.workspaceTaskWorkflowSet(${JSON.stringify({ taskId, workflowDef: steps })})`);
  const find = `quorvane.workspaceTaskGet({ taskId: '${taskId}' })`;
  const { departmentId, workspaceId } = await page.run<FoundTask>(find);
  const start = { workspaceId, departmentId, taskId, triggerMessage: 'Who bought what?' };
  await page.run(`quorvane.workspaceTaskRunStart(${JSON.stringify(start)})`);

  // Gives undefined as long as there is no run or the run has no question, and `until` goes on
  // asking.
  const card = `${find}.then(({ task }) => task.runs[0]?.pendingHumanConfirm)`;
  const { detail = '', nodeId } = await page.until<HumanConfirmRequest>(card);
  assert.match(detail, /Customer/);
  // The reply uses the input's label, `Customer`, while the query uses its key, `customer`; the
  // run has to bring the two together.
  const reply = JSON.stringify({ nodeId, approved: true, reply: "Customer: O'Hara" });
  await page.run(`${find}.then(({ task }) =>
    quorvane.workspaceTaskRunConfirm({ ...${reply}, runId: task.runs[0].runId }))`);
  await page.until(`${find}.then(({ task }) => task.runs[0].status === 'success')`);
  // 77 is O'Hara's total. With the other customer's row the model would have been given 120, so
  // this shows both that the query ran and that it had the right name.
  assert.match(JSON.stringify(await cloud.modelCalls()), /external_data.{0,400}77/);
});

test('whoever a step hands its work to may do what the task’s chat allows, and asks there', async () => {
  await person.beSignedIn();
  const { id: taskId } = await page.run<CreatedTask>(`quorvane.workspaceTaskCreate({ name: 'Notes' })`);
  const workflowDef = workflowOf({ start: [['note'], 'start'], note: [['end'], 'delegate', { goal: 'Note it' }] });
  await page.run(`quorvane.workspaceTaskWorkflowSet(${JSON.stringify({ taskId, workflowDef })})`);
  const find = `quorvane.workspaceTaskGet({ taskId: '${taskId}' })`;
  const { departmentId, workspaceId } = await page.run<FoundTask>(find);
  const chat = await page.run<string>(
    `quorvane.conversation.list().then((all) => all.find((one) => one.taskId === '${taskId}').id)`,
  );
  const start = JSON.stringify({ workspaceId, departmentId, taskId, triggerMessage: 'Note it' });
  const write = { tool: 'write_file', input: { path: join(folder, 'note.txt'), content: 'x' } };
  // The number is how many runs the task has by the end of that round: both rounds use the same
  // task, so the second waits for two.
  for (const [mode, runs] of [
    ['ask', 1],
    ['craft', 2],
  ] as const) {
    await page.run(`quorvane.conversationRuntime.setMode('${chat}', '${mode}')`);
    // A run takes two replies, the call that wants to write and the closing words, so they are
    // prepared anew in each round.
    await cloud.prepare({ calls: [write] }, { text: 'It was not to be' });
    await page.run(`quorvane.workspaceTaskRunStart(${start})`);
    if (mode === 'craft') {
      // Answers once the first waiting approval belongs to the task's own chat, which is where the
      // question has to turn up. `deny_continue` refuses the file but lets the run go on to its
      // second reply, so it still ends in success.
      await page.until(`quorvane.approvals.listPending().then(([one]) => one?.conversationId === '${chat}' &&
        quorvane.approvals.respond({ id: one.id, decision: 'deny_continue' }))`);
    }
    await page.until(`${find}.then(({ task }) => task.runs.length === ${runs} &&
      task.runs.every(({ status }) => status === 'success'))`);
  }
  // Neither round may leave the file behind: in `ask` the test answers no approval, and in `craft`
  // it says no.
  assert.equal(existsSync(join(folder, 'note.txt')), false);
});
