import assert from 'node:assert/strict';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { silentLog as log } from '../../../base/log/log.ts';
import { record } from '../../../base/loose.ts';
import { openRegistry } from '../../../bridge/testing/askAsPage.ts';
import { AccountScope } from '../../../core/accounts/accountScope.ts';
import type { RunTrace } from '../../../core/telemetry/traces/runTrace.ts';
import { ConversationStore } from '../../conversations/conversationStore.ts';
import { TranscriptStore } from '../../conversations/transcripts/transcriptStore.ts';
import { UnreadBadge } from '../../conversations/unreadBadge.ts';
import { BegunDeletions } from '../deletion/begunDeletions.ts';
import { ParkedChoices } from '../parkedChoice.ts';
import type { StartTaskRunRequest } from '../runs/runControl.ts';
import type { TaskRunRecord } from '../runs/runRecord.ts';
import { TaskRuns } from '../runs/taskRuns.ts';
import { TaskStore } from '../store/taskStore.ts';
import { tasksIn } from '../store/tree.ts';
import { runOf, workflow } from '../testing/tasks.ts';
import { createWorkspaceTaskWithConversation } from './create.ts';
import { lookupWorkspaceTask } from './lookup.ts';
import { registerWorkspaceHandlers, type WorkspaceHandlersNeeds } from './register.ts';
import { rerunTaskFromNode } from './start.ts';

/** The commands over real stores. Runs are only noted. */
function newDesk(more: Partial<WorkspaceHandlersNeeds> = {}) {
  const scope = new AccountScope(mkdtempSync(join(tmpdir(), 'task-commands-')));
  const tasks = new TaskStore({ scope, log });
  const taskRuns = new TaskRuns({ tasks, log });
  const transcripts = new TranscriptStore({ scope, log });
  const conversations = new ConversationStore({ scope, transcripts, badge: new UnreadBadge(() => {}), log });
  const started: StartTaskRunRequest[] = [];
  const needs: WorkspaceHandlersNeeds = {
    ...{ scope, tasks, taskRuns, conversations, log },
    begunDeletions: new BegunDeletions(scope, log),
    parkedChoices: new ParkedChoices(scope),
    memoryRepository: { delete: async () => {} },
    workFolders: { get: async () => undefined, superTaskDirectory: async () => scope.deviceRoot() },
    defaultFolder: () => scope.deviceRoot(),
    purgeConversationFiles: async () => [],
    deleteChat: async (id) => (await conversations.delete(id)) !== undefined,
    runTraces: () => ({ recentTraces: async () => [] }),
    roleLoader: { getAll: () => [] },
    runs: {
      startTaskRun: async (request) => {
        started.push(request);
        return { runId: 'run', groupSessionId: 'gs' };
      },
      hasRerunSource: async (runId) => runId !== 'empty',
      getActiveRunIdForTask: () => undefined,
      changeSpendLimit: () => {},
      cancel: async () => ({ ok: false }),
    },
    ...more,
  };
  const { registry, ask } = openRegistry();
  registerWorkspaceHandlers(registry, needs);
  const newTask = (runs: readonly TaskRunRecord[] = []) => {
    const workspaceId = tasks.createWorkspace('Ours').id;
    const departmentId = tasks.createDepartment(workspaceId, 'Sales').id;
    const task = tasks.createTask(workspaceId, departmentId, 'Report', { workflowDef: workflow });
    if (runs.length > 0) tasks.change(task, { runs });
    return { workspaceId, departmentId, taskId: task.id };
  };
  return { ask, conversations, needs, newTask, started, tasks };
}

test('the first task of an account makes its own place, and has a chat', async () => {
  const { ask, conversations, tasks } = newDesk();
  const created = await ask('WORKSPACE_TASK_CREATE', { name: ' Report ', description: 'Sales', members: ['writer'] });
  const { id, conversationId, groupSessionId, name } = created;
  const chat = await conversations.get(conversationId);
  assert.deepEqual([name, chat?.title, chat?.taskId, chat?.members], ['Report', 'Report', id, ['writer']]);
  assert.equal(chat?.sessionRef, groupSessionId);
  const [workspace] = tasks.listWorkspaces();
  assert.deepEqual([workspace?.name, workspace?.departments[0]?.name], ['我的工作区', 'AI 团队']);

  await ask('WORKSPACE_TASK_RENAME', { taskId: id, name: 'Quarterly report' });
  assert.equal((await conversations.get(conversationId))?.title, 'Quarterly report');
  await conversations.update(conversationId, { title: 'My own name' });
  await ask('WORKSPACE_TASK_RENAME', { taskId: id, name: 'Report' });
  assert.equal((await conversations.get(conversationId))?.title, 'My own name');
  await assert.rejects(ask('WORKSPACE_TASK_CREATE', { name: ' ' }), { message: /请先写一个名称/ });
});

test('no workflow passes for one of an expert team that isn’t', async () => {
  const { needs, newTask, tasks } = newDesk();
  const { workspaceId, departmentId, taskId } = newTask();
  const forged = { ...{ workspaceId, departmentId }, name: 'Forged', workflowDef: workflow };
  for (const task of [
    { ...forged, origin: { kind: 'expert-team' } },
    { ...forged, workflowDef: { ...workflow, origin: { kind: 'expert-team' } } },
  ]) {
    await assert.rejects(createWorkspaceTaskWithConversation(needs, task), { code: 'INVALID_EXPERT_WORKFLOW_SOURCE' });
  }
  assert.deepEqual(
    [...tasksIn(tasks.listWorkspaces())].map(({ task }) => task.id),
    [taskId],
  );
});

test('whoever looks for a task in vain hears what is gone', () => {
  const { newTask, tasks } = newDesk();
  const { workspaceId, departmentId, taskId } = newTask([runOf('a')]);
  const look = (query: Parameters<typeof lookupWorkspaceTask>[1]) => lookupWorkspaceTask(tasks.listWorkspaces(), query);
  assert.partialDeepStrictEqual(look({ runId: 'a' }), { departmentId, task: { id: taskId } });
  assert.deepEqual(look({ workspaceId: 'x', taskId }), { missing: 'workspace' });
  assert.deepEqual(look({ workspaceId, departmentId: 'x', taskId }), { missing: 'department' });
  assert.deepEqual([look({ departmentId: 'x', taskId }), look({})], [{ missing: 'task' }, { missing: 'task' }]);
});

test('a task moves with all that it has, but not while it runs', async () => {
  const { ask, newTask, tasks } = newDesk();
  const { taskId } = newTask([runOf('a')]);
  const { id: departmentId } = await ask('WORKSPACE_DEPARTMENT_CREATE', { name: 'Purchasing' });
  await ask('WORKSPACE_TASK_MOVE', { taskId, departmentId });
  const moved = tasks.findTaskLocation(taskId);
  assert.deepEqual([moved?.departmentId, moved?.task.departmentId], [departmentId, departmentId]);
  assert.equal(moved?.task.runs.length, 1);
  await assert.rejects(ask('WORKSPACE_TASK_MOVE', { taskId, departmentId: 'gone' }));
  assert.ok(tasks.findTaskLocation(taskId));

  const running = newTask([runOf('b', { status: 'running' })]).taskId;
  await assert.rejects(ask('WORKSPACE_TASK_MOVE', { taskId: running, departmentId }), { message: /正在执行/ });
});

test('a department goes with its tasks and their chats', async () => {
  const { ask, conversations, tasks } = newDesk();
  const task = await ask('WORKSPACE_TASK_CREATE', { name: 'Report' });
  const { removed } = await ask('WORKSPACE_DEPARTMENT_DELETE', { departmentId: task.departmentId });
  assert.deepEqual(removed, [task.id]);
  assert.equal(await conversations.get(task.conversationId), undefined);
  assert.deepEqual(tasks.listWorkspaces()[0]?.departments, []);
});

test('a task that joins a department while that is being deleted stays there', async () => {
  const { ask, needs, newTask, tasks } = newDesk();
  const { workspaceId, departmentId, taskId } = newTask();
  const deleted = ask('WORKSPACE_DEPARTMENT_DELETE', { departmentId });
  const { id } = await createWorkspaceTaskWithConversation(needs, { workspaceId, departmentId, name: 'New' });
  assert.deepEqual((await deleted).removed, [taskId]);
  assert.equal(tasks.findTaskLocation(id)?.departmentId, departmentId);
});

test('a workflow that can’t run isn’t saved, and its members join the chat', async () => {
  const { ask, conversations, tasks } = newDesk();
  const { id: taskId, conversationId } = await ask('WORKSPACE_TASK_CREATE', { name: 'Report' });
  const set = (workflowDef: unknown) => ask('WORKSPACE_TASK_WORKFLOW_SET', { taskId, workflowDef, members: ['a'] });
  for (const broken of [{}, { id: 'wf', nodes: [{}] }, { ...workflow, nodes: workflow.nodes.slice(1) }]) {
    await assert.rejects(set(broken));
  }
  assert.equal(tasks.findTaskLocation(taskId)?.task.workflowDef?.nodes.length, 2);
  assert.deepEqual(await set(workflow), { checklist: 'none' });
  assert.deepEqual((await conversations.get(conversationId))?.members, ['a']);
});

test('the first run is about the goal, with what somebody adds; later ones are about what is said', async () => {
  const { ask, newTask, started } = newDesk();
  const run = (place: ReturnType<typeof newTask>, triggerMessage: string) =>
    ask('WORKSPACE_TASK_RUN_START', { ...place, triggerMessage });
  await run(newTask(), 'Only Europe');
  await run(newTask([runOf('a')]), ' Only Europe ');
  const goal = workflow.description ?? '';
  assert.deepEqual(
    started.map(({ triggerMessage }) => triggerMessage),
    [`${goal}\n补充要求（按先后）：\nOnly Europe`, ' Only Europe '],
  );
});

for (const [what, run, message, begins, rerunFrom] of [
  ['again from a step', {}, undefined, '从「第 2 步」重跑', { runId: 'a', nodeId: 'clean' }],
  [
    'on where it was stopped',
    { status: 'cancelled' },
    undefined,
    '从「第 2 步」继续',
    { runId: 'a', nodeId: 'clean', continueInterrupted: true },
  ],
  ['with a change', {}, ' In English ', '修改上次交付', { runId: 'a', nodeId: 'clean' }],
  ['anew when nothing is left of the last run', { runId: 'empty' }, 'In English', '修改上次交付', undefined],
] as const) {
  test(`a run goes ${what}`, async () => {
    const { needs, newTask, started } = newDesk();
    const source = runOf('a', run as Partial<TaskRunRecord>);
    const place = newTask([source]);
    const change = message === undefined ? {} : { message };
    await rerunTaskFromNode(needs, { ...place, runId: source.runId, nodeId: 'clean', ...change });
    const [request] = started;
    assert.ok(request?.triggerMessage.startsWith(begins), request?.triggerMessage);
    assert.ok(request?.triggerMessage.endsWith(`\n\n${source.triggerMessage}`));
    assert.equal(request?.triggerMessage.includes('本次要求：In English'), message !== undefined);
    assert.equal(request?.said, message?.trim());
    assert.deepEqual(request?.rerunFrom, rerunFrom);
    await assert.rejects(rerunTaskFromNode(needs, { ...place, runId: 'a', nodeId: 'clean', message: ' ' }));
  });
}

const traced = (reworked: number, of: number) =>
  Array.from({ length: of }, (_, at) => ({
    status: 'success',
    startedAt: 1,
    totals: { costCny: 0 },
    nodes: { step: { attempts: [{ status: at < reworked ? 'rerun' : 'done' }] } },
  })) as unknown as readonly RunTrace[];

for (const [what, runs, traces, outcome] of [
  ['that succeeded three times', ['success', 'success', 'success'], [], '1.5.0'],
  ['that succeeded twice', ['success', 'success'], [], /才成功跑通 2 次，至少 3 次/],
  ['whose last run failed', ['success', 'success', 'success', 'failed'], [], /还没有跑通/],
  ['that is often done again', ['success', 'success', 'success'], traced(1, 3), /返工率 33%，高于 30%/],
  ['that was recorded too seldom to tell', ['success', 'success', 'success'], traced(1, 2), '1.5.0'],
] as const) {
  test(`a workflow ${what} ${typeof outcome === 'string' ? 'becomes' : 'does not become'} a process`, async () => {
    const saved: unknown[] = [];
    const { ask, newTask, tasks } = newDesk({
      runTraces: () => ({ recentTraces: async () => traces }),
      processes: {
        workflowToProcessDefinition: () => ({ def: { id: 'report', version: '1.0.0' } }),
        list: () => [{ id: 'report', versions: ['1.4.2', '1.4.1'] }],
        save: (definition) => saved.push(record(definition).version),
      },
    });
    const place = newTask(runs.map((status, at) => runOf(`${at}`, { status, startedAt: at })));
    const promoted = ask('WORKSPACE_TASK_PROMOTE_PROCESS', place);
    if (typeof outcome !== 'string') return assert.rejects(promoted, { message: outcome });
    assert.equal((await promoted).version, outcome);
    assert.deepEqual(saved, [outcome]);
    assert.equal(tasks.findTaskLocation(place.taskId)?.task.publishedProcess?.version, outcome);
  });
}

test('a command without its neighbour says so', async () => {
  const { ask, newTask } = newDesk();
  await assert.rejects(ask('WORKSPACE_TASK_PROMOTE_PROCESS', newTask()), { message: /尚未提供/ });
});
