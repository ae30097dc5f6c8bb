/*
 * Runs workflows of tasks from start to end, with questions to a person, restarts and kills of the
 * main process in between. newTask creates a task with a given workflow and hands back functions
 * to start it and to read its runs. runIs waits on the recorded state of a run, and the transcript
 * shows which step spoke in which run. The tests share one application and one account, so each
 * finds its task by id.
 */
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, test } from 'node:test';
import type { CreatedTask, StartedRun } from '../src/bridge/requests/taskCommands.ts';
import type { CardAnswered, RunTranscript } from '../src/bridge/requests/taskRuns.ts';
import type { FoundTask } from '../src/bridge/requests/tasks.ts';
import type { WorkflowDefinition } from '../src/features/workflow/document/definition.ts';
import { workflowOf } from '../src/features/workflow/engine/testing/scripted.ts';
import { startApplication } from './application.ts';
import { Person } from './person.ts';
import { until } from './until.ts';

const application = await startApplication();
after(() => application.stop());
const { page, restart } = application;
const person = new Person(application);

const step = (goal: string) => ({ roleId: 'general_assistant', goal });

/**
 * Signs in if needed, creates the task, then gives it the workflow under the task's own name and
 * id. A run can't be requested without the ids of workspace and department, so these are read back
 * first. The name goes between single quotes and must not contain one.
 */
async function newTask(name: string, workflow: WorkflowDefinition) {
  await person.beSignedIn();
  const { id } = await page.run<CreatedTask>(`quorvane.workspaceTaskCreate({ name: '${name}', description: '' })`);
  const workflowDef = { ...workflow, name, id: `wf_${id}` };
  await page.run(`quorvane.workspaceTaskWorkflowSet(${JSON.stringify({ taskId: id, workflowDef })})`);
  const find = () => page.run<FoundTask>(`quorvane.workspaceTaskGet({ taskId: '${id}' })`);
  const { departmentId, workspaceId } = await find();
  const start = (triggerMessage: string) => {
    const request = JSON.stringify({ workspaceId, departmentId, taskId: id, triggerMessage });
    return page.run<StartedRun>(`quorvane.workspaceTaskRunStart(${request})`);
  };
  // Reads the task anew at each call, so the runs are never those of an earlier moment.
  return { id, start, runs: async () => (await find()).task.runs };
}

/** Waits until this holds of the run's record. */
const runIs = (runId: string, what: string) =>
  page.until(`quorvane.workspaceTaskGet({ runId: '${runId}' }).then(({ task }) =>
    task?.runs.some((run) => run.runId === '${runId}' && ${what}))`);

const transcriptOf = (runId: string) => page.run<RunTranscript>(`quorvane.workspaceTaskRunTranscript('${runId}')`);

/**
 * Gives "speaker step" for each line that isn't from the system. A line outside any step has no
 * nodeId and ends in a space, so the message that starts a run reads "user ".
 */
const saidIn = async (runId: string) => {
  const { utterances } = await transcriptOf(runId);
  return utterances
    .filter(({ kind }) => kind !== 'system')
    .map(({ nodeId = '', speakerId }) => `${speakerId} ${nodeId}`);
};

test('a person is asked across a restart, and the same run goes on to its verdict', async () => {
  const workflow = workflowOf({
    start: [['offers'], 'start'],
    offers: [['check'], 'llm_call', step('Compare the offers: 120 and 140')],
    check: [['advice'], 'human_confirm', { question: 'Go on with the first?' }],
    advice: [['end'], 'llm_call', step('Advise')],
  });
  const { start } = await newTask('Offers', workflow);
  const { runId } = await start('Which offer is better?');
  // The run has to be waiting for the person before the restart, or there would be no question to
  // carry across.
  await runIs(runId, 'run.pendingHumanConfirm');
  await page.until(`document.querySelector('.running-work .waiting')?.innerText.includes('Offers')`);
  await restart();
  // The answer names the run from before the restart. That it is accepted shows that the same run
  // is still waiting.
  const answer = JSON.stringify({ runId, nodeId: 'check', approved: true, reply: 'The first, yes' });
  assert.deepEqual(await page.run<CardAnswered>(`quorvane.workspaceTaskRunConfirm(${answer})`), { ok: true });
  await runIs(runId, `run.status === 'success' && run.verdict`);
  // "offers" appears once, so the step before the question wasn't done again after the restart.
  assert.deepEqual(await saidIn(runId), [
    ...['user ', 'general_assistant offers', 'user check', 'general_assistant advice'],
  ]);
});

test('after a crash a run goes on by itself, and does no finished step again', async () => {
  const later = ['b', 'c', 'd', 'e', 'f', 'g'];
  // A chain from a to g. Each letter leads to the one at its own position in `later`: a is at 0
  // and leads to b, while g is at 6, finds nothing and leads to "end".
  const workflow = workflowOf({
    start: [['a'], 'start'],
    ...Object.fromEntries(['a', ...later].map((id, at) => [id, [[later[at] ?? 'end'], 'llm_call', step(`Do ${id}`)]])),
  });
  const { runs, start } = await newTask('Crash', workflow);
  // The run is still at work when it happens.
  await application.cloud.fail('held-back', { asked: 'Do g' });
  const { runId } = await start('Go through the letters');
  // At least one step must be finished, or there would be nothing that could wrongly be done
  // twice.
  await runIs(runId, `run.nodeStates.a === 'done'`);
  process.kill(application.pid(), 'SIGKILL');
  // Lifted before the restart, so that the step g can be answered this time.
  await application.cloud.recover();
  await restart();
  // Nobody starts anything here. The work goes on in a second run, which the application adds by
  // itself.
  await page.until(`quorvane.workspaceTaskGet({ runId: '${runId}' }).then(({ task }) =>
    task.runs.length === 2 && task.runs[1].status === 'success')`);
  const [first, second] = await runs();
  // The first run isn't left as running: it is closed as cancelled, with a mark that it was
  // interrupted.
  assert.deepEqual([first?.status, first?.interrupted], ['cancelled', true]);
  const { utterances } = await transcriptOf(second?.runId ?? '');
  const steps = utterances.filter(({ kind }) => kind === 'node');
  // The second run's transcript covers the whole work. Each letter appears once, and the first
  // step still carries the id of the first run while the last carries that of the second.
  assert.equal(steps.map(({ nodeId }) => nodeId).join(''), 'abcdefg');
  assert.deepEqual([steps[0]?.runId, steps.at(-1)?.runId], [runId, second?.runId]);
});

test('in the chat a payment waits for a clear yes', async () => {
  const workflow = workflowOf({
    start: [['pay'], 'start'],
    pay: [['end'], 'human_confirm', { question: '付款 3000 元？' }],
  });
  const { id, start, runs } = await newTask('Pay', workflow);
  const { runId } = await start('Pay them');
  await runIs(runId, 'run.pendingHumanConfirm');
  const chat = await page.run<string>(
    `quorvane.conversation.list().then((all) => all.find(({ taskId }) => taskId === '${id}').id)`,
  );
  // "Wait a moment" is an answer in the chat, but no consent, so the question must stay open.
  await person.send(chat, '等一下');
  assert.ok((await runs())[0]?.pendingHumanConfirm);
  // "Agreed" is clear, and the run goes on without the card being pressed.
  await person.send(chat, '同意');
  await runIs(runId, `run.status === 'success'`);
});

test('after a crash the same run goes on with the proposal that is chosen then', async () => {
  const workflow = workflowOf({
    start: [['plan'], 'start'],
    plan: [['write'], 'llm_call', step('Offer two plans')],
    write: [['end'], 'llm_call', step('Write it')],
  });
  const { start, runs } = await newTask('Plans', workflow);
  // The workflow has no step that asks a person. The pause comes from this reply, which offers two
  // plans and asks for a choice.
  await application.cloud.prepare({ text: '### Plan A: slow\nWait.\n### Plan B: fast\nGo.\nWhich one do you prefer?' });
  const { runId } = await start('Plan it');
  await runIs(runId, 'run.pendingHumanConfirm');
  const tasks = join(application.folder, 'data', 'accounts', person.accountHome(), 'workspaces.json');
  // The page may know of the pause before the file does. A kill leaves no time for writing, so the
  // test waits until the pause is on disk.
  await until(() => readFileSync(tasks, 'utf8').includes('"parked":true'));
  process.kill(application.pid(), 'SIGKILL');
  await restart();
  // Taken from the application after the restart, so the card and its options must have survived
  // the crash. Index 1 is the second option, Plan B.
  const card = (await runs())[0]?.pendingHumanConfirm;
  const chosen = { runId, nodeId: card?.nodeId, approved: true, selectedOption: card?.options?.[1] };
  await page.run(`quorvane.workspaceTaskRunConfirm(${JSON.stringify(chosen)})`);
  await runIs(runId, `run.status === 'success'`);
  const { utterances } = await page.run<RunTranscript>(`quorvane.workspaceTaskRunTranscript('${runId}')`);
  // The choice has to show up in the transcript as something the user said.
  assert.ok(utterances.some(({ content, speakerId }) => speakerId === 'user' && /Plan B/.test(content)));
});
