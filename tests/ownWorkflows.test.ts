import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import type { OwnRun } from '../src/bridge/requests/ownWorkflows.ts';
import { workflowOf } from '../src/features/workflow/engine/testing/scripted.ts';
import { startApplication } from './application.ts';
import { Person } from './person.ts';

const application = await startApplication();
after(() => application.stop());
const { page, restart } = application;
const person = new Person(application);

const newest = `quorvane.workflowRunList({ workflowId: 'wf' }).then(([run]) => quorvane.workflowRunGet(run.id))`;

test('a workflow of one’s own is sent back with a remark, killed later on, and keeps what it had', async () => {
  await person.beSignedIn();
  const step = (goal: string) => ({ roleId: 'general_assistant', goal });
  const later = ['b', 'c', 'd', 'e', 'f'];
  const workflow = workflowOf({
    start: [['write'], 'start'],
    write: [['check'], 'llm_call', step('Write the letter')],
    check: [['b'], 'human_confirm', { question: 'May it go out?' }],
    ...Object.fromEntries(later.map((id, at) => [id, [[later[at + 1] ?? 'end'], 'llm_call', step(`Do ${id}`)]])),
  });
  await page.run(`quorvane.workflowSave(${JSON.stringify({ ...workflow, name: 'Letters' })})`);
  await page.run(`location.hash = '#/workflows?workflow=wf'`);
  await page.type('[name=workflow-input]', 'To Ann');
  await page.click('[name=start-workflow]');

  await page.until(`document.querySelector('.human-card [name=reject][aria-disabled=false]')`);
  await application.cloud.prepare({ text: 'Dear Ann, it costs 120.' });
  await page.type('.human-card [name=reply]', 'Mention the price of 120');
  await page.click('.human-card [name=reject]');
  await page.until(`${newest}.then(({ cards, steps }) => cards.length === 1 && steps.write.text.includes('Dear Ann'))`);
  const asked = JSON.stringify(await application.cloud.modelCalls());
  assert.match(asked, /Mention the price of 120/);
  await page.until(`document.querySelector('.human-card [name=approve][aria-disabled=false]')`);
  // The run is still at work when the application is killed.
  await application.cloud.fail('held-back', { asked: 'Do f' });
  await page.click('.human-card [name=approve]');

  await page.until(`${newest}.then(({ steps }) => steps.b?.state === 'done')`);
  const before = await page.run<OwnRun>(newest);
  process.kill(application.pid(), 'SIGKILL');
  await application.cloud.recover();
  await restart();
  await page.run(`location.hash = '#/workflows?workflow=wf'`);
  await page.until(`document.querySelector('[name=retry-run]')`);
  await page.click('[name=retry-run]');
  await page.until(`${newest}.then(({ status }) => status === 'success')`);
  const { id, steps } = await page.run<OwnRun>(newest);
  assert.equal(id, before.id);
  assert.deepEqual([steps.write?.text, steps.b?.text], [before.steps.write?.text, before.steps.b?.text]);
});

test('a goal becomes a workflow, which is kept and run', async () => {
  await person.beSignedIn();
  await page.run(`location.hash = '#/workflows?new=goal'`);
  await page.type('[name=goal]', 'Turn the notes of a meeting into minutes');
  await page.click('[name=write-steps]');
  await page.until(`document.querySelector('[name=keep-workflow]')`);
  await page.click('[name=keep-workflow]');
  await page.until(`document.querySelector('[name=start-workflow]')`);
  await page.type('[name=workflow-input]', 'The meeting of Monday');
  // Whoever holds the key down still wants one run.
  await page.run(`void ['first', 'second'].forEach(() => document.activeElement.dispatchEvent(
    new KeyboardEvent('keydown', { key: 'Enter', bubbles: true, cancelable: true })))`);
  await page.until(`document.querySelector('[name=sum-up]')`);
  await page.click('[name=sum-up]');
  await page.until(`document.querySelector('.result-summary .markdown')`);
  const workflowId = `new URLSearchParams(location.hash.split('?')[1]).get('workflow')`;
  assert.equal(
    await page.run(`quorvane.workflowRunList({ workflowId: ${workflowId} }).then(({ length }) => length)`),
    1,
  );
});
