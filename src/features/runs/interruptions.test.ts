/*
 * Starts task runs on a scripted desk, breaks them off by cancel, by interruptAll or by a record
 * that no run stands behind, and checks what the record, the event stream and the disk then say. A
 * restart is played by opening a second desk on the folder of the first, so that what the second
 * knows of the run comes from the files there. The tests wait for an event through hear() before
 * they interrupt or compare, because the runs go on in the background after startTaskRun has
 * resolved.
 */
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as wait } from 'node:timers/promises';
import type { WorkflowExecutors } from '../workflow/engine/executors.ts';
import { workflowOf } from '../workflow/engine/testing/scripted.ts';
import { stoppedError } from '../workflow/stopped.ts';
import { raiseCard } from './cards/raise.ts';
import type { GroupRelayOptions } from './nodes/options.ts';
import { runsDesk } from './testing/runsDesk.ts';

/**
 * A straight chain: start, collect, write, end.
 */
const twoSteps = workflowOf({ start: [['collect'], 'start'], collect: [['write']], write: [['end']] });
/**
 * Keeps a step open until its run is stopped. The listener must be in place before the abort,
 * since a signal that has already been aborted doesn't fire the event again and the promise would
 * stay pending.
 */
const never = (signal: AbortSignal) =>
  new Promise<never>((_, reject) => signal.addEventListener('abort', () => reject(stoppedError())));

test('what somebody was told of a run outlives a crash: that it began, and that it was stopped', async () => {
  const desk = runsDesk(() => ({ llmCall: (_prompt, _role, { signal }) => never(signal) }));
  const onDisk = () => readFileSync(join(desk.folder, 'workspaces.json'), 'utf8');
  const { runId } = await desk.runs.startTaskRun(desk.newTask(twoSteps));
  // Read straight after the start has resolved, with no wait in between, so the record must have
  // been written by then. The same holds for the cancel below.
  assert.ok(onDisk().includes(runId));
  await desk.runs.cancel(runId);
  assert.match(onDisk(), /"status":"cancelled"/);
});

/** A run that has waited for an answer since before the restart. */
async function waitingRun() {
  const workflow = workflowOf({ start: [['check'], 'start'], check: [['write'], 'human_confirm'], write: [['end']] });
  const done: string[] = [];
  // One script serves both sides of the restart: with a resumed decision the confirm step returns
  // it at once, without one it opens a card under its own node id.
  const steps = (options: GroupRelayOptions): Partial<WorkflowExecutors> => ({
    llmCall: async (_prompt, _role, { nodeId }) => `${done.push(nodeId)}`,
    humanConfirm: async (question, { nodeId, nodeName, signal }) =>
      options.resumeChoice?.decision ??
      raiseCard(options, { cardId: nodeId, nodeName, signal, card: { question, source: 'human_confirm_node' } }),
  });
  const before = runsDesk(steps);
  const request = before.newTask(workflow);
  const { runId } = await before.runs.startTaskRun(request);
  // The card must be open before the interruption, otherwise there would be no question left to
  // answer after the restart.
  await before.hear('human-confirm-requested');
  await before.runs.interruptAll();
  // Both desks push into the same `done`, so it shows whether a model step ran on either side of
  // the restart.
  return { desk: runsDesk(steps, { folder: before.folder }), done, request, runId };
}

test('a run can be stopped while an answer from after a restart sets it going again', async () => {
  const { desk, done, runId } = await waitingRun();
  // Not awaited, so that the cancel arrives while the answer is still being worked on. The answer
  // may fail because of it, which is no concern of this test.
  const answer = desk.runs.cards.respondHumanConfirm({ runId, nodeId: 'check' }, { approved: true }).catch(() => {});
  assert.deepEqual(await desk.runs.cancel(runId), { ok: true });
  await answer;
  await desk.hear('run-cancelled');
  // An empty `done` proves that `write`, the step behind the answered card, didn't run.
  assert.deepEqual([desk.recordOf(runId)?.status, desk.runs.activeRunIds(), done], ['cancelled', [], []]);
});

test('a new run of the task ends the one that still waits for an answer', async () => {
  const { desk, request, runId } = await waitingRun();
  const next = await desk.runs.startTaskRun(request);
  assert.equal(desk.recordOf(runId)?.status, 'cancelled');
  // The new run would stop at its own card, as nobody has answered it, so it is ended here.
  await desk.runs.cancel(next.runId);
});

test('runs that nobody drives any more are settled before a task starts, and windows hear of it', async () => {
  const desk = runsDesk();
  const { workspaceId, departmentId, taskId } = desk.newTask(twoSteps);
  const nodeStates = { collect: 'running' } as const;
  const lost = { runId: 'lost', status: 'running', startedAt: 1, triggerMessage: '', nodeStates } as const;
  // Written directly into the records, so the desk has a run marked as running that it never
  // started itself.
  desk.taskRuns.appendRunRecord(workspaceId, departmentId, taskId, lost);
  await desk.runs.startTaskRun(desk.newTask(twoSteps));
  assert.equal((await desk.hear('run-cancelled')).runId, 'lost');
  // Lets the new run finish before the test ends.
  await desk.hear('run-completed');
});

test('a run that begins while the application ends goes on with the next start', async () => {
  const desk = runsDesk();
  // The end of the application is announced first and the run is started after it: it is recorded
  // as cancelled, but marked to be taken up again.
  await desk.runs.interruptAll({ isQuitting: true });
  const { runId } = await desk.runs.startTaskRun(desk.newTask(twoSteps));
  const { autoResumePending, status } = desk.recordOf(runId) ?? {};
  assert.deepEqual([status, autoResumePending], ['cancelled', true]);
});

test('a run that has done all by the end of the application has succeeded', async () => {
  const { promise: isDone, resolve: allDone } = Promise.withResolvers<void>();
  const desk = runsDesk(() => ({}), {
    emit(event) {
      // The immediate lets the current callbacks finish, so that the interruption comes after the
      // event of the last step and not from within it.
      if (event.kind === 'node-completed' && event.nodeId === 'end') setImmediate(allDone);
    },
  });
  const { runId } = await desk.runs.startTaskRun(desk.newTask(twoSteps));
  await isDone;
  await desk.runs.interruptAll();
  assert.equal(desk.recordOf(runId)?.status, 'success');
});

test('after a crash no finished step is done again, not even one that the task’s record didn’t know of yet', async () => {
  const workflow = workflowOf({
    start: [['collect'], 'start'],
    collect: [['write']],
    write: [['send']],
    send: [['end']],
  });
  const desk = runsDesk(() => ({
    llmCall: async (_prompt, _role, { nodeId, signal }) => (nodeId === 'send' ? never(signal) : 'done'),
  }));
  const request = desk.newTask(workflow);
  const { runId } = await desk.runs.startTaskRun(request);
  // The record is polled until `send` hangs in its model call; by then `collect` and `write` have
  // finished.
  while (desk.recordOf(runId)?.nodeStates.send !== 'running') await wait(20);
  await desk.runs.interruptAll();
  // Sets the task's record back to an earlier moment: it claims that `write` is still running,
  // although that step is done.
  const nodeStates = { start: 'done', collect: 'done', write: 'running', send: 'pending', end: 'pending' } as const;
  desk.taskRuns.patchTaskRun(request.taskId, runId, { nodeStates, resumeNodeId: 'write' });

  const done: string[] = [];
  const next = runsDesk(() => ({ llmCall: async (_prompt, _role, { nodeId }) => `${done.push(nodeId)}` }), {
    folder: desk.folder,
  });
  const rerunFrom = { runId, nodeId: 'write', continueInterrupted: true } as const;
  const again = await next.runs.startTaskRun({ ...request, rerunFrom, autoResumes: 2 });
  await next.hear('run-completed');
  // The record named `write` as the place to go on, yet the second desk asks the model for `send`
  // alone.
  assert.deepEqual(done, ['send']);
  // It may go on by itself again.
  assert.equal(next.recordOf(again.runId)?.autoResumes, 0);
});
