import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, test } from 'node:test';
import type { WorkflowDefinition } from '../src/features/workflow/document/definition.ts';
import { startApplication } from './application.ts';
import { Person } from './person.ts';

// Slow enough to say something while the workflow is written.
const application = await startApplication({ cloud: { pace: 20 } });
const { folder, page, stop } = application;
const person = new Person(application);
after(stop);

test('a workflow grows while it is written, and what is added meanwhile is in its task', async () => {
  await person.beSignedIn();
  await page.run(`void (location.hash = '/dynamic-workflows?new=goal')`);
  await page.type('[name=goal]', '写一份竞品周报');
  await page.click('[name=write-steps]');
  await page.until(`document.querySelector('.workflow-steps [data-step=facts]')`);
  assert.equal(await page.run(`document.querySelector('[data-step=check]') === null`), true);

  await page.type('[name=addition]', '只看国内的');
  await page.press('Enter');
  await page.until(`document.querySelector('.additions li')?.innerText === '只看国内的'`);
  await page.until(`document.querySelector('[name=make-task]')`);
  await page.click('[name=make-task]');
  await page.until(`document.querySelector('.task-view [data-step=check]')`);

  const file = join(folder, 'data', 'accounts', person.accountHome(), 'workspaces.json');
  const [workspace] = JSON.parse(readFileSync(file, 'utf8'));
  const { nodes } = workspace.departments[0].tasks[0].workflowDef as WorkflowDefinition;
  const goals = nodes.filter(({ id }) => ['facts', 'check'].includes(id)).map(({ config }) => config?.goal ?? '');
  assert.ok(
    goals.length === 2 && goals.every((goal) => goal.includes('写一份竞品周报') && goal.includes('只看国内的')),
  );
});
