/*
 * Follows a request from its wording to a judged result: a workflow is generated, attached to a
 * new task and run, and the verdict is polled. Each call supplies ids or data for the next, so
 * their order is fixed. The model's replies have to be prepared before the run starts.
 */
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import type { CreatedTask, StartedRun } from '../src/bridge/requests/taskCommands.ts';
import type { TaskRunRequests } from '../src/bridge/requests/taskRuns.ts';
import type { FoundTask } from '../src/bridge/requests/tasks.ts';
import { startApplication } from './application.ts';
import { Person } from './person.ts';

const application = await startApplication();
after(() => application.stop());
const { cloud, page } = application;

const REQUEST = 'Write a weekly report on our competitors and save it as report.md';
/**
 * JSON text is a valid expression, so values with quotation marks can be put into the page's
 * script unharmed.
 */
const inJson = (value: unknown) => JSON.stringify(value);

test('from a goal to a judged result: what lacks something is done again, and the file is there', async () => {
  await new Person(application).beSignedIn();
  const workflowDef = await page.run(`quorvane.workflowGenerate(${inJson({ requirement: REQUEST })})`);
  const { id: taskId } = await page.run<CreatedTask>(
    `quorvane.workspaceTaskCreate({ name: 'Report', description: '' })`,
  );
  await page.run(`quorvane.workspaceTaskWorkflowSet(${inJson({ taskId, workflowDef })})`);
  const { departmentId, workspaceId } = await page.run<FoundTask>(`quorvane.workspaceTaskGet(${inJson({ taskId })})`);
  const work = 'Facts, sources and what follows from them. '.repeat(10);
  // Four steps work on it, the last one hands it in.
  await cloud.prepare(...[work, work, work, `${work}The price table is missing.`].map((text) => ({ text })));
  const start = { workspaceId, departmentId, taskId, triggerMessage: REQUEST };
  const { runId } = await page.run<StartedRun>(`quorvane.workspaceTaskRunStart(${inJson(start)})`);
  // Gives a falsy value until the overall verdict exists, which keeps the polling going.
  const { nodeVerdicts, verdict } = await page.until<TaskRunRequests['WORKSPACE_TASK_RUN_VERDICT_GET']['gets']>(
    `quorvane.workspaceTaskRunVerdictGet('${runId}').then((known) => known.verdict && known)`,
  );
  const { check } = nodeVerdicts;
  assert.deepEqual([check?.status, check?.attempts, check?.files], ['passed', 2, ['report.md']]);
  assert.deepEqual([verdict?.overall, verdict?.suggestedRedoNodeIds], ['qualified', []]);
});
