import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { runOf, workflow } from '../src/features/tasks/testing/tasks.ts';
import { startApplication } from './application.ts';
import { Person } from './person.ts';

const application = await startApplication();
const { folder, page, restart, stop } = application;
const person = new Person(application);
after(stop);

test('a task that ran when the application ended is found again, with a chat of its own', async () => {
  await person.beSignedIn();
  const run = runOf('run', { status: 'running', nodeStates: { collect: 'done', clean: 'running' } });
  const task = { id: 'task_1', name: 'Quarterly report', members: ['general_assistant'], workflowDef: workflow };
  const department = { id: 'dept', name: 'Sales', tasks: [{ ...task, runs: [run] }] };
  const file = join(folder, 'data', 'accounts', person.accountHome(), 'workspaces.json');
  writeFileSync(file, JSON.stringify([{ id: 'ws', name: 'Ours', departments: [department] }]));
  await restart();

  await page.run(`location.hash = '#/dynamic-workflows'`);
  await page.until(`document.querySelector('[data-task=task_1] .run-state.waits')`);
  await page.until(`document.querySelector('.task-view [data-step=clean] .run-state.quiet')`);
  assert.equal(await page.until(`document.querySelector('.task-view h2')?.innerText`), 'Quarterly report');
  const leadsTo = await page.until(
    `quorvane.conversation.list().then((all) => all.find(({ taskId }) => taskId)?.navigateTo)`,
  );
  assert.equal(leadsTo, '/dynamic-workflows?task=task_1');
  if (process.env.PICTURE) writeFileSync(process.env.PICTURE, await page.picture());
  await page.click('[name=task-chat]');
  await page.until(`document.querySelector('[name=message]')`);
});
