/*
 * Checks the work done around a run with small hand-made stores that write down what they are
 * asked. Three tables and a single test cover the task's chat, the renewal of its workflow, what
 * follows the end of a run, and whether a run that was broken off needs a person. Rows hold inputs
 * first and the expected result last, so a new case is usually one more row.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { silentLog as log } from '../../base/log/log.ts';
import type { Conversation } from '../conversations/conversation.ts';
import type { NewConversation } from '../conversations/conversationStore.ts';
import { runOf, workflow } from '../tasks/testing/tasks.ts';
import { SIDE_EFFECT_SCOPE } from '../workflow/turns/sideEffectStore.ts';
import { interruptedAfterExternal } from './interruptedAfterExternal.ts';
import { ensureTaskConversation, judgeAndSummarizeRun, reinstantiateDriftedTask } from './steps.ts';

const superTask = {
  ...{ id: 't', name: 'Report', departmentId: 'd', members: ['a'], groupSessionId: 'gs', runs: [] },
  ...{ workflowDef: workflow, createdAt: 1, updatedAt: 1 },
};
/**
 * Differs from `superTask` only in `origin`. That alone decides whether the chat may have a
 * folder, and gives the route to navigate to.
 */
const teamTask = { ...superTask, origin: { kind: 'expert-team', route: '/team' } };

// The last column is the first write expected; undefined means that nothing may be written.
for (const [what, task, chat, expected] of [
  ['a super task gets a chat without a folder', superTask, undefined, { kind: 'task', workFolderId: null }],
  ['a team’s task gets the folder in use', teamTask, undefined, { kind: 'task', navigateTo: '/team' }],
  ['a chat that fits stays as it is', teamTask, { sessionRef: 'gs', workFolderId: 'f' }, undefined],
  [
    'a chat of another run is brought in line',
    teamTask,
    { sessionRef: 'old', workFolderId: 'f' },
    { sessionRef: 'gs', workFolderId: 'f' },
  ],
  ['a super task’s chat loses its folder', superTask, { sessionRef: 'gs', workFolderId: 'f' }, { sessionRef: 'gs' }],
  [
    'a chat follows its task',
    { ...teamTask, workFolderId: 'g' },
    { sessionRef: 'gs', workFolderId: 'f' },
    { sessionRef: 'gs', workFolderId: 'g' },
  ],
] as const) {
  test(what, async () => {
    const written: unknown[] = [];
    const conversations = {
      findByTaskId: async () => chat && ({ id: 'c', ...chat } as unknown as Conversation),
      async create({ kind, navigateTo, workFolderId }: NewConversation) {
        // A null folder is recorded and an absent one is not, because they mean different things:
        // null asks for no folder, absence leaves the choice to the store.
        written.push({ kind, ...(navigateTo && { navigateTo }), ...(workFolderId !== undefined && { workFolderId }) });
        return { id: 'c', sessionRef: '' } as Conversation;
      },
      async upsert({ sessionRef, workFolderId }: Conversation) {
        written.push({ sessionRef, ...(workFolderId && { workFolderId }) });
      },
    };
    assert.equal(await ensureTaskConversation({ conversations, log }, task, 'gs', 'Go'), 'c');
    // A new chat is written twice, by `create` and then by an `upsert` that sets its session. Only
    // the first write is compared.
    assert.deepEqual(written[0], expected);
  });
}

test('a process that can’t be renewed keeps nobody from running what is there', async () => {
  const needs = { log, tasks: { setTaskWorkflow: () => assert.fail() } };
  const at = { workspaceId: 'w', departmentId: 'd', task: superTask };
  const reinstantiateIfDrifted = () => Promise.reject(new Error('No library'));
  // Strict equality: the very same task object has to come back, although the renewal was
  // rejected.
  assert.equal(await reinstantiateDriftedTask({ ...needs, reinstantiateIfDrifted }, at, 'Sales'), superTask);
});

for (const [status, expected] of [
  ['success', ['judged', '工作流跑完，PM 收尾']],
  ['failed', ['工作流失败，PM 复盘']],
  ['cancelled', []],
] as const) {
  test(`after a run that ended with ${status}: ${expected}`, async () => {
    const done: string[] = [];
    const projectManager = { eventTriggered: async (_: string, reason: string) => void done.push(reason) };
    judgeAndSummarizeRun({ log, projectManager }, status, 'r', 't', async () => {
      done.push('judged');
      // The judge always fails, so the 'success' row also shows that the project manager is told
      // regardless.
      throw new Error('No model');
    });
    // `judgeAndSummarizeRun` returns before its work is done; this lets the pending promises
    // settle before the list is compared.
    await new Promise(setImmediate);
    assert.deepEqual(done, expected);
  });
}

/**
 * Governance that has one flag for an outside effect, raised by the given step.
 */
const sent = (nodeId: string) => ({ flags: [{ code: 'external_executed', nodeId }] });
// The columns after the name are the governance in the checkpoint, the one recorded write if any,
// and whether a person is needed. A write counts only while it is 'started' and belongs to run
// 'r'.
for (const [what, governance, write, expected] of [
  ['nothing outside', { flags: [{ code: 'off_plan', nodeId: 'write' }] }, undefined, false],
  ['something outside in a step that was done', sent('clean'), undefined, false],
  ['something outside in the step that was at work', sent('write'), undefined, true],
  ['a write that was begun', {}, { runId: 'r', status: 'started' }, true],
  ['a write that came through', {}, { runId: 'r', status: 'succeeded' }, false],
  ['another run’s write', {}, { runId: 'other', status: 'started' }, false],
] as const) {
  test(`a run that was broken off after ${what} needs a person: ${expected}`, async () => {
    const traces = {
      runSnapshots: { loadById: async () => ({ checkpoint: { variables: { __gov: governance } } }) as never },
      memoryRepository: {
        listSummaries: async (scope: unknown) => {
          assert.equal(scope, SIDE_EFFECT_SCOPE);
          return write ? [{ key: 'k', updatedAt: 1, metadata: write }] : [];
        },
      },
    };
    // 'clean' was done and 'write' was cut off, which is why the same flag expects false for the
    // first and true for the second.
    const nodeStates = { clean: 'done', write: 'cancelled' } as const;
    assert.equal(await interruptedAfterExternal(traces, runOf('r', { nodeStates })), expected);
  });
}
