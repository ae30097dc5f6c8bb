import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import type { WorkflowExecutors } from '../workflow/engine/executors.ts';
import { workflowOf } from '../workflow/engine/testing/scripted.ts';
import { stoppedError } from '../workflow/stopped.ts';
import { raiseCard } from './cards/raise.ts';
import type { GroupRelayOptions } from './nodes/options.ts';
import { runsDesk } from './testing/runsDesk.ts';

const twoSteps = workflowOf({ start: [['collect'], 'start'], collect: [['write']], write: [['end']] });
const never = (signal: AbortSignal) =>
  new Promise<never>((_, reject) => signal.addEventListener('abort', () => reject(stoppedError())));

test('what somebody was told of a run outlives a crash: that it began, and that it was stopped', async () => {
  const desk = runsDesk(() => ({ llmCall: (_prompt, _role, { signal }) => never(signal) }));
  const onDisk = () => readFileSync(join(desk.folder, 'workspaces.json'), 'utf8');
  const { runId } = await desk.runs.startTaskRun(desk.newTask(twoSteps));
  assert.ok(onDisk().includes(runId));
  await desk.runs.cancel(runId);
  assert.match(onDisk(), /"status":"cancelled"/);
});

test('a run can be stopped while an answer from after a restart sets it going again', async () => {
  const workflow = workflowOf({ start: [['check'], 'start'], check: [['write'], 'human_confirm'], write: [['end']] });
  const done: string[] = [];
  const steps = (options: GroupRelayOptions): Partial<WorkflowExecutors> => ({
    llmCall: async (_prompt, _role, { nodeId }) => `${done.push(nodeId)}`,
    humanConfirm: async (question, { nodeId, nodeName, signal }) =>
      options.resumeChoice?.decision ??
      raiseCard(options, { cardId: nodeId, nodeName, signal, card: { question, source: 'human_confirm_node' } }),
  });
  const before = runsDesk(steps);
  const { runId } = await before.runs.startTaskRun(before.newTask(workflow));
  await before.hear('human-confirm-requested');
  await before.runs.interruptAll();
  const desk = runsDesk(steps, before);
  const answer = desk.runs.cards.respondHumanConfirm({ runId, nodeId: 'check' }, { approved: true }).catch(() => {});
  assert.deepEqual(await desk.runs.cancel(runId), { ok: true });
  await answer;
  await desk.hear('run-cancelled');
  assert.deepEqual([desk.recordOf(runId)?.status, desk.runs.activeRunIds(), done], ['cancelled', [], []]);
});

test('a run that has done all by the end of the application has succeeded', async () => {
  const { promise: isDone, resolve: allDone } = Promise.withResolvers<void>();
  const desk = runsDesk(() => ({}), {
    emit(event) {
      if (event.kind === 'node-completed' && event.nodeId === 'end') setImmediate(allDone);
    },
  });
  const { runId } = await desk.runs.startTaskRun(desk.newTask(twoSteps));
  await isDone;
  await desk.runs.interruptAll();
  assert.equal(desk.recordOf(runId)?.status, 'success');
});
