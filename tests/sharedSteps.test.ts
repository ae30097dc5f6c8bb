/*
 * Has helpers read twelve files for one step of a task, kills the application in the middle, and
 * checks that the run still ends with the content of every file and that no share was begun twice.
 * `startReading` writes the files and starts the run, and `allowAll` answers the approvals from
 * within the page. What the helpers did is read from the journals on the disk, which outlive the
 * kill and are compared after the restart.
 */
import assert from 'node:assert/strict';
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { jsonIn, record } from '../src/base/loose.ts';
import type { CreatedTask, StartedRun } from '../src/bridge/requests/taskCommands.ts';
import type { RunTranscript } from '../src/bridge/requests/taskRuns.ts';
import type { FoundTask } from '../src/bridge/requests/tasks.ts';
import { workflowOf } from '../src/features/workflow/engine/testing/scripted.ts';
import { startApplication } from './application.ts';
import { Person } from './person.ts';
import { until } from './until.ts';

const application = await startApplication();
after(() => application.stop());
const { page } = application;
const person = new Person(application);

/** The files lie outside of the task's folder: somebody says yes to each. */
const allowAll = () =>
  page.run(`void setInterval(async () => {
    for (const { id } of await quorvane.approvals.listPending()) {
      await quorvane.approvals.respond({ id, decision: 'allow_once' });
    }
  }, 100)`);

/**
 * The numbers 1 to 12: `at` counts from 0.
 */
const months = Array.from({ length: 12 }, (_, at) => at + 1);

/**
 * Gives the task's id and not the run's, since the test looks up the run that succeeded only after
 * the restart.
 */
async function startReading(): Promise<string> {
  const name = 'Papers';
  const folder = join(application.folder, name);
  mkdirSync(folder);
  const files = months.map((month) => join(folder, `report${month}.txt`));
  // Each file has a text of its own, `Sales: 1000` in the first and `Sales: 12000` in the last, so
  // the answer shows which files were read.
  for (const [at, file] of files.entries()) writeFileSync(file, `Sales: ${months[at]}000`);
  const { id } = await page.run<CreatedTask>(`quorvane.workspaceTaskCreate({ name: '${name}', description: '' })`);
  const goal = `Summarize these files, each on its own: ${files.join(' ')}`;
  const workflow = workflowOf(
    { start: [['read'], 'start'], read: [['end'], 'llm_call', { roleId: 'general_assistant', goal }] },
    { agentMode: 'multi' },
  );
  const workflowDef = { ...workflow, name, id: `wf_${id}` };
  await page.run(`quorvane.workspaceTaskWorkflowSet(${JSON.stringify({ taskId: id, workflowDef })})`);
  const { departmentId, workspaceId } = await page.run<FoundTask>(`quorvane.workspaceTaskGet({ taskId: '${id}' })`);
  const request = JSON.stringify({ workspaceId, departmentId, taskId: id, triggerMessage: 'Begin' });
  await page.run<StartedRun>(`quorvane.workspaceTaskRunStart(${request})`);
  return id;
}

test('helpers share twelve files, and a crash of the application costs nothing that they had done', {
  skip: process.platform === 'win32',
}, async () => {
  await person.beSignedIn();
  // Starts watching before the run does and is awaited further down, because the note about the
  // helpers may be gone again by then.
  const helpersShown = await page.glimpse(
    `document.querySelector('.run-step .activity')?.textContent.includes('helpers at work')`,
  );
  const taskId = await startReading();
  await page.run(`location.hash = '#/dynamic-workflows?task=${taskId}'`);
  // The timer lives in the page, so it ends with the application and has to be set again after the
  // restart. Without it the helpers would wait for their approvals.
  await allowAll();
  await helpersShown();
  const agentHome = join(application.folder, 'data', 'accounts', person.accountHome(), 'quorvane-agent');
  const journals = join(agentHome, 'workflow-journals');
  /** What is noted of the helpers who read, but not of those who plan. */
  const noted = () =>
    readdirSync(journals)
      .map((name) => readFileSync(join(journals, name), 'utf8'))
      .filter((journal) => journal.includes('Sales: '))
      .flatMap((journal) => journal.split('\n').filter(Boolean))
      .map((line) => record(jsonIn(line)));
  // At least two results must be written down before the kill, or there would be no finished work
  // that could get lost.
  await until(() => noted().filter(({ result }) => result).length >= 2);
  // SIGKILL leaves the application no time to save anything on its way out; what counts is what
  // the journals already hold.
  process.kill(application.pid(), 'SIGKILL');
  await application.restart();
  await allowAll();
  const { runId } = await page.until<{ runId: string }>(`quorvane.workspaceTaskGet({ taskId: '${taskId}' })
      .then(({ task }) => task.runs.find(({ status }) => status === 'success'))`);
  const { utterances } = await page.run<RunTranscript>(`quorvane.workspaceTaskRunTranscript('${runId}')`);
  const answer = utterances.find(({ nodeId, speakerId }) => nodeId === 'read' && speakerId !== 'system')?.content;
  // A helper is a share's label together with a session. If the share `a` had been begun in
  // session 1 and again in session 2, there would be two helpers for one share, and the sizes
  // would differ. Lines without a session are left out.
  const helpers = new Set(noted().flatMap(({ label, session }) => (session ? [`${label} ${session}`] : [])));
  const shares = new Set(noted().map(({ label }) => label));
  assert.equal(helpers.size, shares.size, 'whoever had begun a share has finished it');
  // The space before the number keeps the months apart: `Sales: 1000` is not found within `Sales:
  // 11000`.
  for (const month of months) assert.match(answer ?? '', new RegExp(`Sales: ${month}000`));
});
