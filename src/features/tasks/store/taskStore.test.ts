/*
 * Drives TaskStore on real files, with a fresh temporary folder for each place. Changes show in
 * the store at once but reach the disk later, so a test flushes before it looks at the file or
 * lets a second store read it. Several stores opened on one place stand for a restart or for
 * another program. Most tests first make one workspace with one department and spread the two ids
 * into the calls that follow.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readdirSync, readFileSync, readlinkSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { setImmediate } from 'node:timers/promises';
import { flushCoalescedWrites, flushCoalescedWritesSync, hasPendingWrite } from '../../../base/files/coalescedWrite.ts';
import { silentLog } from '../../../base/log/log.ts';
import { runOf, workflow } from '../testing/tasks.ts';
import type { TaskChain } from './task.ts';
import { TaskStore } from './taskStore.ts';

/**
 * Each call of `open` gives a new store on the same path, with nothing shared in memory but the
 * queue of writes.
 */
const place = () => {
  const folder = mkdtempSync(join(tmpdir(), 'tasks-'));
  const scope = { accountPath: (...names: string[]) => join(folder, ...names) };
  return { folder, path: scope.accountPath('workspaces.json'), open: () => new TaskStore({ scope, log: silentLog }) };
};
/**
 * The tuple type lets callers spread both ids as the first two arguments.
 */
const withDepartment = (tasks: TaskStore) => {
  const workspace = tasks.createWorkspace('Ours').id;
  return [workspace, tasks.createDepartment(workspace, 'Sales').id] as const;
};
const names = (tasks: TaskStore) =>
  tasks.listWorkspaces().flatMap(({ departments }) => departments.flatMap((one) => one.tasks.map(({ name }) => name)));

test('a task is the same after a restart', () => {
  const { open, path } = place();
  const tasks = open();
  assert.deepEqual(tasks.listWorkspaces(), []);
  // Looking at an account that has no file yet must not create one.
  assert.equal(hasPendingWrite(path), false);
  const at = withDepartment(tasks);
  const made = tasks.createTask(...at, '  Report ', { members: ['a', 'b', 'a'], workflowDef: workflow });
  assert.deepEqual([made.name, made.members], ['Report', ['a', 'b']]);
  // Without this the second store would find no file and start empty.
  flushCoalescedWritesSync();
  assert.deepEqual(open().taskAt(...at, made.id), made);
});

test('an empty name becomes a usual one, but never replaces one', () => {
  const tasks = place().open();
  const at = withDepartment(tasks);
  const { id, workflowDef } = tasks.createTask(...at, '   ');
  assert.equal(tasks.taskAt(...at, id).name, '未命名任务');
  // No workflow was given, so the task gets the skeleton with only a start and an end.
  assert.deepEqual(
    workflowDef?.nodes.map((node) => node.id),
    ['wf_start', 'wf_end'],
  );
  // The new name is trimmed and goes to the workflow too. A blank one is refused for a task, while
  // a department quietly keeps its old name.
  assert.equal(tasks.renameTask(...at, id, ' Report ').workflowDef?.name, 'Report');
  assert.throws(() => tasks.renameTask(...at, id, '  '), { code: 'TASK_NAME_MISSING' });
  assert.equal(tasks.updateDepartment(...at, { name: ' ' }).name, 'Sales');
});

test('a template and what is made of it live apart', () => {
  const tasks = place().open();
  const at = withDepartment(tasks);
  const { id } = tasks.createTask(...at, 'Report', { workflowDef: workflow, members: ['a'] });
  const template = tasks.saveTemplateFromTask(...at, id, '');
  // Empties the task's own steps after the template was saved; what is made of the template must
  // still have them.
  tasks.setTaskWorkflow(...at, id, { ...workflow, nodes: [] }, []);
  const [one, other] = ['One', 'Other'].map((name) => tasks.createTaskFromTemplate(...at, name, template.id));
  assert.deepEqual(one?.workflowDef?.nodes, workflow.nodes);
  assert.deepEqual(one?.members, ['a']);
  // Two tasks of one template must not share a workflow id.
  assert.notEqual(one?.workflowDef?.id, other?.workflowDef?.id);
});

test('run settings hold for the whole chain, and null takes them back', () => {
  const tasks = place().open();
  const at = withDepartment(tasks);
  const ids = ['one', 'two', 'alone'].map((name) => tasks.createTask(...at, name).id);
  // The third task stays outside the chain, to show that settings don't spread further.
  const chain: TaskChain = { id: 'c', title: '', index: 0, total: 2, kind: 'super' };
  for (const id of ids.slice(0, 2)) tasks.setTaskChain(id, chain);
  // Reads the tasks anew each time, because a change replaces the record and an older one would
  // still show the old values.
  const settings = () =>
    ids.map((id) => tasks.taskAt(...at, id)).map(({ outputFolderId, connectorIds }) => [outputFolderId, connectorIds]);
  tasks.setTaskRunSettings(...at, ids[0] ?? '', { outputFolderId: 'f', connectorIds: [] });
  assert.deepEqual(settings(), [
    ['f', []],
    ['f', []],
    [undefined, undefined],
  ]);
  // Given through the second task, yet it also changes the first. Null removes the field, which
  // differs from the empty list before: absent means the connectors of the chat, empty means none.
  // The folder isn't mentioned and stays.
  tasks.setTaskRunSettings(...at, ids[1] ?? '', { connectorIds: null });
  assert.deepEqual(settings(), [
    ['f', undefined],
    ['f', undefined],
    [undefined, undefined],
  ]);
});

test('a spend limit that stays the same writes nothing', () => {
  const { open, path } = place();
  const tasks = open();
  const at = withDepartment(tasks);
  const { id } = tasks.createTask(...at, 'Report');
  const { updatedAt } = tasks.setTaskSpendLimit(...at, id, 500);
  // Clears the queue, so a pending write afterwards can only come from the second call. Equal
  // times alone would prove little, as both calls may fall into the same millisecond.
  flushCoalescedWritesSync();
  assert.equal(tasks.setTaskSpendLimit(...at, id, 500).updatedAt, updatedAt);
  assert.equal(hasPendingWrite(path), false);
});

test('a restored task comes back once', () => {
  const tasks = place().open();
  const at = withDepartment(tasks);
  // Both have the same id: the second finds the task there and changes nothing, not even its name.
  for (const name of ['Lost', 'Again']) tasks.restoreOrphanTask(...at, { id: 'lost', name });
  assert.deepEqual(names(tasks), ['Lost']);
  // An unknown department gives undefined here instead of an error.
  assert.equal(tasks.restoreOrphanTask(at[0], 'elsewhere', { id: 'other' }), undefined);
});

test('what goes takes its older runs with it', () => {
  const { folder, open } = place();
  const tasks = open();
  const at = withDepartment(tasks);
  // Counts the entries in the archive folder; the tasks add one each.
  const archived = () => readdirSync(join(folder, 'workspace-run-archive')).length;
  const ids = ['one', 'two', 'three'].map((name) => tasks.createTask(...at, name).id);
  for (const id of ids) {
    // 51 runs are enough to make some of them move to the archive.
    const runs = Array.from({ length: 51 }, (_, index) => runOf(`r${index}`));
    tasks.change(tasks.taskAt(...at, id), tasks.archive.archiveOverflowRuns({ ...tasks.taskAt(...at, id), runs }));
  }
  assert.equal(archived(), 3);
  // The count goes from 3 to 2 by the reset, to 1 by deleting a task, and to 0 with the department
  // that held the last one. Deleting that department again finds nothing and says false.
  const reset = tasks.resetTask(...at, ids[0] ?? '');
  assert.deepEqual([reset.runs, reset.archivedRuns, archived()], [[], undefined, 2]);
  assert.equal(tasks.deleteTask(...at, ids[1] ?? ''), true);
  assert.equal(archived(), 1);
  assert.equal(tasks.deleteDepartment(...at), true);
  assert.equal(archived(), 0);
  assert.equal(tasks.deleteDepartment(...at), false);
});

test('no change is lost while the file is being written', async () => {
  const { open } = place();
  const tasks = open();
  const at = withDepartment(tasks);
  const expected = Array.from({ length: 40 }, (_, index) => `Task ${index}`);
  const written: Promise<void>[] = [];
  for (const name of expected) {
    tasks.createTask(...at, name);
    // Not awaited here: the single turn of the event loop lets a write get under way, so that the
    // next task is made in the middle of it.
    written.push(flushCoalescedWrites());
    await setImmediate();
  }
  await Promise.all(written);
  // Checks memory first, where a store that took its own write for somebody else's could fall back
  // to older content, then what a fresh store reads from disk.
  assert.deepEqual(names(tasks), expected);
  assert.deepEqual(names(open()), expected);
});

test('what another program wrote shows', () => {
  const { open } = place();
  const [tasks, other] = [open(), open()];
  const at = withDepartment(tasks);
  // The other store can only add to a department that is already on disk.
  flushCoalescedWritesSync();
  other.createTask(...at, 'Theirs');
  flushCoalescedWritesSync();
  assert.deepEqual(names(tasks), ['Theirs']);
});

test('a file that can’t be read stays as it is, and gets what is new once it can be read', async () => {
  const { open, path } = place();
  const stored = open();
  const at = withDepartment(stored);
  const { id } = stored.createTask(...at, 'Old');
  flushCoalescedWritesSync();
  const content = readFileSync(path);

  const { open: openElsewhere, path: blocked } = place();
  // A link that leads to itself can't be read, but replaced.
  symlinkSync(blocked, blocked);
  // The link fails with an error other than a missing file, so the store may not treat it as
  // empty. Work goes on in memory meanwhile.
  const tasks = openElsewhere();
  const [workspaceId, departmentId] = withDepartment(tasks);
  tasks.createTask(workspaceId, departmentId, 'New');
  // The write is tried and given up, as the file still can't be read. The link being unchanged
  // proves that nothing replaced it.
  await flushCoalescedWrites();
  assert.equal(readlinkSync(blocked), blocked);
  rmSync(blocked);
  writeFileSync(blocked, content);
  // This look reads the file at last and merges. Nothing had been read when reading first failed,
  // so everything made since counts as new and comes after what was stored.
  assert.deepEqual(names(tasks), ['Old', 'New']);
  assert.deepEqual(tasks.findTaskLocation(id)?.task.name, 'Old');
  flushCoalescedWritesSync();
  assert.deepEqual(names(openElsewhere()), ['Old', 'New']);
});

test('a task that somebody wrote by hand opens with what it has', () => {
  const { open, path } = place();
  const department = {
    id: 'd',
    tasks: [{ id: 't', runs: [{ runId: 'r', status: 'running' }, 7] }, { name: 'Nobody' }],
  };
  // Holds one bad entry at each of three levels: a null workspace, a task without an id and a run
  // that is a number. They go, their neighbours stay.
  writeFileSync(path, JSON.stringify([{ id: 'w', departments: [department] }, null]));
  const { createdAt, members, runs, workflowDef } = open().taskAt('w', 'd', 't');
  assert.deepEqual([createdAt, members, workflowDef], [0, [], undefined]);
  // The fields the run lacks are filled in, while its status stays as written.
  assert.deepEqual(runs, [{ runId: 'r', status: 'running', startedAt: 0, triggerMessage: '', nodeStates: {} }]);
});

// One text is valid JSON but no list, the other breaks off in the middle; both count as damage.
for (const content of ['{"a":1}', '[{"id"']) {
  test(`a damaged file is set aside: ${content}`, () => {
    const { folder, open, path } = place();
    writeFileSync(path, content);
    assert.deepEqual(open().listWorkspaces(), []);
    // The default makes the match below fail if the folder is empty.
    const [copy = ''] = readdirSync(folder);
    assert.match(copy, /^workspaces\.json\.corrupt-\d+$/);
    assert.equal(readFileSync(join(folder, copy), 'utf8'), content);
  });
}
