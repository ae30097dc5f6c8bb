/*
 * Checks that tasks, their chats and their files stay in step when the application ends or
 * something is deleted. The tests write files into the account's folder, restart the application
 * and look at what it makes of them. They share one application and run in order: the first signs
 * in and leaves the task task_1, which the second deletes.
 */
import assert from 'node:assert/strict';
import { existsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, test } from 'node:test';
import type { Conversation } from '../src/bridge/requests/conversations.ts';
import type { CreatedTask } from '../src/bridge/requests/taskCommands.ts';
import { runOf, workflow } from '../src/features/tasks/testing/tasks.ts';
import { startApplication } from './application.ts';
import { Person } from './person.ts';
import { until } from './until.ts';

const application = await startApplication();
const { folder, page, restart, stop } = application;
const person = new Person(application);
after(stop);

test('a task that ran when the application ended is found again, with a chat of its own', async () => {
  await person.beSignedIn();
  // As if the application had ended in the middle: "collect" is done, while "clean" and the run
  // itself still count as running.
  const run = runOf('run', { status: 'running', nodeStates: { collect: 'done', clean: 'running' } });
  const task = { id: 'task_1', name: 'Quarterly report', members: ['general_assistant'], workflowDef: workflow };
  const department = { id: 'dept', name: 'Sales', tasks: [{ ...task, runs: [run] }] };
  const file = join(folder, 'data', 'accounts', person.accountHome(), 'workspaces.json');
  // Replaces the whole file while the application runs, so the restart has to follow before
  // anything else is done with tasks.
  writeFileSync(file, JSON.stringify([{ id: 'ws', name: 'Ours', departments: [department] }]));
  await restart();

  await page.run(`location.hash = '#/dynamic-workflows'`);
  // Nothing works on the run any more, so it must be shown as waiting and its open step as quiet,
  // not as running.
  await page.until(`document.querySelector('[data-task=task_1] .run-state.waits')`);
  await page.until(`document.querySelector('.task-view [data-step=clean] .run-state.quiet')`);
  assert.equal(await page.until(`document.querySelector('.task-view h2')?.innerText`), 'Quarterly report');
  // The file that was written names no conversation. A chat with a taskId therefore has to come
  // from the application itself.
  const leadsTo = await page.until(
    `quorvane.conversation.list().then((all) => all.find(({ taskId }) => taskId)?.navigateTo)`,
  );
  assert.equal(leadsTo, '/dynamic-workflows?task=task_1');
  await page.click('[name=task-chat]');
  await page.until(`document.querySelector('[name=message]')`);
});

test('a task that is deleted with its chat doesn’t come back, and what it delivered stays', async () => {
  const home = join(folder, 'data', 'accounts', person.accountHome());
  const { id, groupSessionId, conversationId } = await page.run<CreatedTask>(
    `quorvane.workspaceTaskCreate({ name: 'Price list', description: 'For the fair' })`,
  );
  const transcript = join(home, 'transcripts', `${groupSessionId}.jsonl`);
  // An empty transcript is enough, since the test looks at whether the file exists and not at what
  // it says.
  writeFileSync(transcript, '');
  // Lies in the same account folder as the transcripts, but is a result of the work, so the
  // deletion must spare it.
  const delivered = join(home, 'prices.xlsx');
  writeFileSync(delivered, 'x');
  await page.run(`location.hash = '#/dynamic-workflows?task=${id}'`);
  await page.until(`document.querySelector('.task-view h2')?.innerText === 'Price list'`);
  // Deleting the chat takes its task along. The row in the list disappears without a call that
  // names the task.
  await page.run(`quorvane.conversation.delete('${conversationId}')`);
  await page.until(`!document.querySelector('[data-task="${id}"]')`);
  assert.ok(!existsSync(transcript) && existsSync(delivered));

  // The other way round: here the task is removed through its own menu. It is the last one, so the
  // page then offers to create a first task.
  await page.click('[data-task=task_1]');
  await page.click('.task-heading [popovertarget]');
  await page.click('[name=remove-task]');
  await page.click('.confirm .danger');
  await page.until(`document.querySelector('[name=first-task]')`);
  // A restart reads everything from disk again and would bring back a task or a chat that was
  // removed just from memory.
  await restart();
  await page.run(`location.hash = '#/dynamic-workflows'`);
  await page.until(`document.querySelector('[name=first-task]')`);
  const chats = await page.run<readonly Conversation[]>('quorvane.conversation.list()');
  assert.ok(chats.every(({ taskId }) => !taskId));
});

test('a deletion that the end of the application broke off is ended by the next start', async () => {
  const home = join(folder, 'data', 'accounts', person.accountHome());
  const { id, groupSessionId } = await page.run<CreatedTask>(
    `quorvane.workspaceTaskCreate({ name: 'Price list', description: 'For the fair' })`,
  );
  const transcript = join(home, 'transcripts', `${groupSessionId}.jsonl`);
  // Makes the state by hand that a broken-off deletion leaves: the transcript still exists, the
  // task is gone from the workspaces, and the note of the begun deletion names the session to
  // clear away.
  writeFileSync(transcript, '');
  // The task itself was gone, nothing else.
  writeFileSync(join(home, 'workspaces.json'), '[]');
  const begun = { taskId: id, runIds: [], sessions: [groupSessionId] };
  writeFileSync(join(home, 'begun-task-deletions.json'), JSON.stringify([begun]));
  await restart();
  await page.until(`quorvane.conversation.list().then((all) => all.every(({ taskId }) => !taskId))`);
  // Polled, because the file may go a little later than the chat disappears from the list.
  await until(() => !existsSync(transcript));
  assert.deepEqual(await page.run(`quorvane.workspaceTaskGet({ taskId: '${id}' })`), { missing: 'task' });
});
