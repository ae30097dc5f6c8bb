/*
 * Covers the run settings of tasks from the stores up to the handlers that pages call: the folder
 * a task works in, the file kept for a long output, the files a run delivered, and the choice of
 * folder, connectors and spend limit. Each test builds its stores over a temporary folder of its
 * own, so nothing carries over between them. The last test plays through one long sequence, in
 * which later expectations rest on the changes made before.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdtempSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { silentLog } from '../../../base/log/log.ts';
import { record } from '../../../base/loose.ts';
import { openRegistry } from '../../../bridge/testing/askAsPage.ts';
import { SUPER_TASK_FOLDER_ID } from '../../../bridge/vocabulary/workFolders.ts';
import { AccountScope } from '../../../core/accounts/accountScope.ts';
import { ConversationStore } from '../../conversations/conversationStore.ts';
import { TranscriptStore } from '../../conversations/transcripts/transcriptStore.ts';
import { UnreadBadge } from '../../conversations/unreadBadge.ts';
import { WorkFolderStore } from '../../work-folders/workFolderStore.ts';
import { skeletonWorkflow, type TaskRunRecord, type WorkspaceTask } from '../store/task.ts';
import { TaskStore } from '../store/taskStore.ts';
import { runOf } from '../testing/tasks.ts';
import { runOutputFolderFiles, taskOutputDirectory } from './outputFolder.ts';
import { registerTaskSettingsHandlers } from './register.ts';
import { saveWorkflowFullOutput, workflowWorkspacePath } from './runFolder.ts';
import { syncTaskConnectorsToConversation, validateTaskRunSettings } from './settings.ts';
import { resolveTaskWorkingRoot } from './workingRoot.ts';

const newHome = () => mkdtempSync(join(tmpdir(), 'run-'));
/**
 * The scope is reduced to the one method given here, which puts every account path below the
 * test's home. That is why the folder for super tasks is expected there.
 */
const folders = (home: string) =>
  new WorkFolderStore({ scope: { accountPath: (...names) => join(home, ...names) }, log: silentLog });

/**
 * Has no folder, connectors or workflow. Tests spread it and add just the field that they are
 * about.
 */
const task: WorkspaceTask = {
  id: 'task',
  name: 'Offers',
  departmentId: 'sales',
  members: [],
  groupSessionId: '',
  runs: [],
  createdAt: 0,
  updatedAt: 0,
};

test('a task works in the folder of its kind, and nowhere else once that is gone', async () => {
  const home = newHome();
  const workFolders = folders(home);
  const { id } = await workFolders.add({ path: join(home, 'offers') });
  const workflowDef = skeletonWorkflow('Offers', '', 0);
  workflowDef.nodes.push({ id: 'write', type: 'multi_agent', name: 'Write', next: [] });
  const superTask = { ...task, workflowDef };
  // Without a folder of its own a plain task has no root at all, while the one with a workflow
  // gets the shared folder without naming any. Once the named folder is removed, the call must
  // reject instead of falling back to undefined.
  assert.equal(await resolveTaskWorkingRoot(workFolders, task), undefined);
  assert.equal(await resolveTaskWorkingRoot(workFolders, { ...task, workFolderId: id }), join(home, 'offers'));
  assert.equal(await resolveTaskWorkingRoot(workFolders, superTask), join(home, 'workspaces', 'super-tasks'));
  await workFolders.remove(id);
  await assert.rejects(resolveTaskWorkingRoot(workFolders, { ...task, workFolderId: id }), {
    code: 'WORK_FOLDER_NOT_FOUND',
  });
});

test('a long output is kept whole, once for each utterance', async () => {
  const home = newHome();
  const save = (length: number) => saveWorkflowFullOutput(home, 'run', 'said', 'x'.repeat(length));
  // 3000 characters is the longest output that is shown whole, so nothing is kept and not even the
  // run's folder is created. One character more makes the file.
  assert.equal(await save(3000), undefined);
  assert.equal(existsSync(workflowWorkspacePath(home, 'run')), false);
  const path = await save(3001);
  assert.ok(path && existsSync(path));
  // The file's name is derived from the utterance's id, not from the text, so a longer output of
  // the same utterance goes to the same path.
  assert.equal(await save(4000), path);
});

test("a run's files in the output folder are those of its time and a minute after", async () => {
  const home = newHome();
  const workFolders = folders(home);
  const path = join(home, 'results');
  const { id: outputFolderId } = await workFolders.add({ path });
  const finished: TaskRunRecord = {
    runId: 'run',
    status: 'success',
    triggerMessage: '',
    nodeStates: {},
    startedAt: 1_000_000,
    finishedAt: 2_000_000,
  };
  const delivering = { outputFolderId, runs: [finished] };
  // Besides giving the path, this call creates the folder if it isn't there, and the files below
  // are written into it.
  assert.equal(await taskOutputDirectory(workFolders, delivering), path);
  // The run lasts from 1,000,000 to 2,000,000 ms, and files count up to 60,000 ms later, so until
  // 2,060,000. The late file at 2,030,000 is in, the one at 2,090,000 is out. utimesSync takes
  // seconds, hence the division.
  for (const [name, time] of [
    ['before', 999_000],
    ['during', 1_500_000],
    ['late', 2_030_000],
    ['after', 2_090_000],
  ] as const) {
    writeFileSync(join(path, name), '');
    utimesSync(join(path, name), time / 1000, time / 1000);
  }
  const files = await runOutputFolderFiles(workFolders, delivering, 'run');
  assert.deepEqual(files.sort(), [join(path, 'during'), join(path, 'late')]);
  await workFolders.remove(outputFolderId);
  // The same missing folder shows in two ways: listing files swallows the error and gives an empty
  // list, while asking for the directory itself rejects.
  assert.deepEqual(await runOutputFolderFiles(workFolders, delivering, 'run'), []);
  await assert.rejects(taskOutputDirectory(workFolders, delivering), { code: 'OUTPUT_FOLDER_NOT_FOUND' });
});

test('settings are checked, but connectors that a task already has may have been switched off', async () => {
  const home = newHome();
  const workFolders = folders(home);
  const { id } = await workFolders.add({ path: home });
  const check = (input: Record<string, unknown>, current?: readonly string[]) =>
    validateTaskRunSettings({ workFolders, connectors: { usableIds: () => ['crm'] } }, input, current);
  assert.deepEqual(await check({ outputFolderId: id, connectorIds: ['crm'] }), {
    outputFolderId: id,
    connectorIds: ['crm'],
  });
  // An empty folder id clears the choice just as null does. An absent field, as in the next check,
  // leaves no key in the patch at all.
  assert.deepEqual(await check({ outputFolderId: '', connectorIds: null }), {
    outputFolderId: null,
    connectorIds: null,
  });
  assert.deepEqual(await check({}), {});
  // The connector that isn't usable passes only because the task already has it. Without current
  // connectors the same id is refused.
  assert.deepEqual(await check({ connectorIds: ['crm', 'old'] }, ['old']), { connectorIds: ['crm', 'old'] });
  await assert.rejects(check({ connectorIds: ['old'] }), { code: 'CONNECTOR_NOT_USABLE' });
  // The folder of super tasks is refused by its id, without being looked up.
  for (const outputFolderId of [SUPER_TASK_FOLDER_ID, 'unknown', 7]) {
    await assert.rejects(check({ outputFolderId }), { code: 'WORK_FOLDER_NOT_FOUND' });
  }
});

test("a choice holds for the whole chain, and reaches its tasks' chats", async () => {
  const home = newHome();
  const scope = new AccountScope(home);
  const transcripts = new TranscriptStore({ scope, log: silentLog });
  const conversations = new ConversationStore({ scope, transcripts, badge: new UnreadBadge(() => {}), log: silentLog });
  const tasks = new TaskStore({ scope, log: silentLog });
  const { id: workspaceId } = tasks.createWorkspace('Sales');
  const { id: departmentId } = tasks.createDepartment(workspaceId, 'Offers');
  const create = (name: string) => tasks.createTask(workspaceId, departmentId, name);
  // The first two tasks become one chain, while the third stays outside it and shows that a choice
  // doesn't spread further.
  const stages = [create('Draft'), create('Send')] as const;
  const other = create('Other');
  const chain = { id: 'chain', title: '', index: 0, total: 2, kind: 'super' } as const;
  for (const { id } of stages) tasks.setTaskChain(id, chain);
  const chatOf = ({ id }: WorkspaceTask) => conversations.create({ kind: 'task', members: ['writer'], taskId: id });
  const chats = await Promise.all([...stages, other].map(chatOf));

  const { registry, ask } = openRegistry();
  // The handlers keep this very object, so replacing its usableIds further down changes what is
  // usable for them as well.
  const connectors = { usableIds: () => ['crm'] };
  const limits: unknown[] = [];
  // Only the first stage has a run under way, so limits records changes to that stage's limit
  // alone.
  const runs = {
    getActiveRunIdForTask: (taskId: string) => (taskId === stages[0].id ? 'live' : undefined),
    changeSpendLimit: (...limit: unknown[]) => void limits.push(limit),
  };
  const runTraces = () => ({ load: async () => ({ totals: { tokensIn: 40_000, tokensOut: 10_000, costCny: 2 } }) });
  registerTaskSettingsHandlers(registry, {
    tasks,
    conversations,
    connectors,
    workFolders: folders(home),
    runs,
    runTraces,
  });
  const [{ id: taskId }, { id: next }] = stages;
  // Only the connectors are chosen at first. The folder is null because absent fields are answered
  // that way, and 2000 is the limit of a task for which none was set.
  const chosen = { outputFolderId: null, connectorIds: ['crm'], spendLimitOrvel: 2000 };
  assert.deepEqual(await ask('WORKSPACE_TASK_SETTINGS_SET', { taskId, connectorIds: ['crm'] }), chosen);
  assert.deepEqual(await ask('WORKSPACE_TASK_SETTINGS_GET', { taskId: next }), chosen);
  const connectorsOf = async ({ id }: { id: string }) => (await conversations.get(id))?.connectorIds;
  assert.deepEqual(await Promise.all(chats.map(connectorsOf)), [['crm'], ['crm'], undefined]);

  const limited = { ...chosen, spendLimitOrvel: 500 };
  assert.deepEqual(await ask('WORKSPACE_TASK_SETTINGS_SET', { taskId, spendLimitOrvel: 500 }), limited);
  // Unlike the connectors, the spend limit isn't shared: the next stage still answers 2000. Its
  // own change to 0 afterwards reaches no run, so one entry remains in limits.
  assert.deepEqual(await ask('WORKSPACE_TASK_SETTINGS_GET', { taskId: next }), chosen);
  await ask('WORKSPACE_TASK_SETTINGS_SET', { taskId: next, spendLimitOrvel: 0 });
  assert.deepEqual(limits, [['live', 500]]);
  // An older version kept a limit in tokens with the run.
  tasks.change(other, { runs: [runOf('old', { spendLimitTokens: 100_000 }), runOf('new')] });
  // The old limit of 100,000 tokens is twice the 50,000 in the trace, which cost 2, and 400 is
  // expected for it. The first round converts and stores the limit, the second must give the same
  // from the task.
  for (const _ of ['converted', 'kept']) {
    const { spendLimitOrvel } = record(await ask('WORKSPACE_TASK_SETTINGS_GET', { taskId: other.id }));
    assert.equal(spendLimitOrvel, 400);
  }
  assert.equal(tasks.findTaskLocation(other.id)?.task.spendLimitOrvel, 400);

  connectors.usableIds = () => [];
  // Read from the store again, because the sync goes by the connectorIds of the object it gets,
  // and the stages were created before any choice.
  const [task] = stages.map(({ id }) => tasks.findTaskLocation(id)?.task);
  assert.ok(task);
  const needs = { conversations, connectors };
  // With nothing usable any more, crm is returned as left out and this task's chat ends up with an
  // empty list. The sync touches one task's chat, so the next stage's keeps crm.
  assert.deepEqual(await syncTaskConnectorsToConversation(needs, task, { dropUnusable: true }), ['crm']);
  assert.deepEqual(await Promise.all(chats.map(connectorsOf)), [[], ['crm'], undefined]);
});
