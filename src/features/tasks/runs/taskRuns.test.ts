/*
 * Exercises the life of run records against a real task store in a temporary folder: growing,
 * moving to the archive, being settled after a restart, and finding the step at which to go on.
 * Nearly everything goes through one fixture, which hands out the store, the run keeper and a way
 * to ask for pages as a window does. A restart is played by flushing the delayed writes and
 * opening a second store on the same folder. The last two tables need no store and call the pure
 * functions directly.
 */
import assert from 'node:assert/strict';
import { appendFileSync, mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { flushCoalescedWritesSync } from '../../../base/files/coalescedWrite.ts';
import { silentLog } from '../../../base/log/log.ts';
import { present } from '../../../base/loose.ts';
import { openRegistry } from '../../../bridge/testing/askAsPage.ts';
import { registerWorkspaceLookupHandlers } from '../commands/register.ts';
import { TaskStore } from '../store/taskStore.ts';
import { runOf, workflow } from '../testing/tasks.ts';
import { resumeNodeOf } from './resumeNode.ts';
import { compactRunTrigger, runRootTrigger, type TaskNodeState, type TaskRunRecord } from './runRecord.ts';
import { TaskRuns } from './taskRuns.ts';

/**
 * The clock stands still, so a run settled at the start can be compared with an exact
 * `finishedAt`.
 */
const NOW = 1_000_000;

function newTask() {
  const folder = mkdtempSync(join(tmpdir(), 'runs-'));
  const scope = { accountPath: (...names: string[]) => join(folder, ...names) };
  // Each call builds a new store over the same folder, with its own `over` list. What the earlier
  // store hasn't written yet is not there for the later one.
  const open = () => {
    const tasks = new TaskStore({ scope, log: silentLog, now: () => NOW });
    const over: string[] = [];
    const onRunOver = ({ runId }: TaskRunRecord) => over.push(runId);
    return { tasks, runs: new TaskRuns({ tasks, log: silentLog, now: () => NOW, onRunOver }), over };
  };
  const { tasks, runs, over } = open();
  const workspace = tasks.createWorkspace('Ours').id;
  const department = tasks.createDepartment(workspace, 'Sales').id;
  const { id } = tasks.createTask(workspace, department, 'Report', { workflowDef: workflow });
  const at = [workspace, department, id] as const;
  const archive = scope.accountPath('workspace-run-archive', `${id}.jsonl`);
  // Goes through the registered request handler, so the clamping of `offset` and `limit` is tested
  // along with the reading. An answer without a task gives its `missing` value instead of ids.
  const page = async (query: object) => {
    const { registry, ask } = openRegistry();
    registerWorkspaceLookupHandlers(registry, { tasks });
    const found = await ask('WORKSPACE_TASK_GET', { taskId: id, ...query });
    return 'task' in found ? found.task.runs.map(({ runId }) => runId) : found.missing;
  };
  return { at, id, open, over, tasks, runs, archive, page, task: () => tasks.taskAt(...at) };
}
const idsOf = (runs: readonly TaskRunRecord[]) => runs.map(({ runId }) => runId);
/**
 * `to` is left out: 1 and 51 give r1 to r50. The start time equals the number in the id, which
 * gives pages that merge archive and store a known order.
 */
const many = (from: number, to: number) =>
  Array.from({ length: to - from }, (_, index) => runOf(`r${from + index}`, { startedAt: from + index }));

test('a record grows with its run: fields are laid over it, and those without a value go', () => {
  const { at, id, over, runs, task } = newTask();
  runs.appendRunRecord(...at, runOf('one', { status: 'running', error: 'no' }));
  runs.appendRunRecord(...at, runOf('two', { status: 'running' }));
  assert.deepEqual(over, []);
  // The key has to be there: `error: undefined` lies over the stored 'no' and is then dropped,
  // whereas a record without the key would leave 'no' standing.
  runs.appendRunRecord(...at, runOf('one', { error: undefined }));
  assert.deepEqual(task().runs, [runOf('one'), runOf('two', { status: 'running' })]);
  assert.deepEqual(over, ['one']);
  assert.equal(runs.patchTaskRun(id, 'two', { autoResumes: 1 }), true);
  assert.equal(task().runs[1]?.autoResumes, 1);
  assert.equal(runs.patchTaskRun(id, 'gone', {}), false);
  assert.throws(() => runs.appendRunRecord(at[0], at[1], 'gone', runOf('one')), { code: 'TASK_NOT_FOUND' });
});

test('older runs move to the archive once they are over, and pages reach into it', async () => {
  const { at, id, runs, page, task } = newTask();
  runs.appendRunRecord(...at, runOf('r0', { status: 'running', startedAt: 0 }));
  for (const run of many(1, 51)) runs.appendRunRecord(...at, run);
  // r0 is the one run beyond the newest 50, but it is still running, so nothing moves and 51 stay.
  assert.deepEqual([task().runs.length, task().archivedRuns], [51, undefined]);
  runs.patchTaskRun(id, 'r0', { status: 'failed' });
  // The patch alone archives nothing; adding a new run does. r51 makes 52 runs and moves r0 and
  // r1, then r52 to r59 move one each: 2 + 8 = 10.
  for (const run of many(51, 60)) runs.appendRunRecord(...at, run);
  assert.deepEqual([task().runs.length, task().archivedRuns], [50, 10]);
  // Counted from the newest of 60, the page ends at 60 - 48 = 12 and begins at 8. r8 and r9 come
  // from the archive, r10 and r11 from the task.
  assert.deepEqual(await page({ runs: { offset: 48, limit: 4 } }), ['r8', 'r9', 'r10', 'r11']);
  // A negative offset becomes 0 and a negative limit 1, which leaves the newest run.
  assert.deepEqual(await page({ runs: { offset: -3, limit: -1 } }), ['r59']);
  // The limit is cut to 200, still more than the 60 runs that exist.
  assert.equal((await page({ runs: { limit: 500 } })).length, 60);
  assert.equal((await page({})).length, 50);
  assert.equal(runs.findTaskRun(task(), 'r3')?.startedAt, 3);
});

test('half a line that a full disk left costs no record', () => {
  const { archive, at, id, runs, tasks } = newTask();
  mkdirSync(dirname(archive));
  // The second line has no line feed at its end. The next append must begin with one, or r0 would
  // be glued to the fragment and lost with it.
  writeFileSync(archive, `${JSON.stringify(runOf('early'))}\n{"runId":"ha`);
  for (const run of many(0, 52)) runs.appendRunRecord(...at, run);
  // A second record with the id r0. The first one read wins, so its start time stays 0, not 99.
  appendFileSync(archive, `${JSON.stringify(runOf('r0', { startedAt: 99 }))}\n`);
  const archived = tasks.archive.readArchivedRuns(id);
  assert.deepEqual(idsOf(archived), ['early', 'r0', 'r1']);
  assert.equal(archived[1]?.startedAt, 0);
});

test('an archive that can’t be written leaves the runs with their task', () => {
  const { archive, at, runs, task } = newTask();
  // A plain file takes the place of the archive folder, so creating the folder fails and no run
  // may leave the task.
  writeFileSync(dirname(archive), '');
  for (const run of many(0, 52)) runs.appendRunRecord(...at, run);
  assert.equal(task().runs.length, 52);
});

const running = (nodeStates: Record<string, TaskNodeState>, more: Partial<TaskRunRecord> = {}) =>
  runOf('run', { status: 'running', nodeStates, ...more });
const allDone = { start: 'done', write: 'done', end: 'done' } as const;
const card = { nodeId: 'check', question: '?' };

for (const [what, run, expected] of [
  ['all steps done', running(allDone), { status: 'success', finishedAt: NOW }],
  [
    'nothing left but its end, and a step that a branch passed by',
    running({ write: 'done', clean: 'pending', end: 'running' }),
    { status: 'success', nodeStates: { write: 'done', clean: 'pending', end: 'done' } },
  ],
  [
    'a step at work',
    running({ collect: 'done', clean: 'running' }, { pendingHumanConfirm: card }),
    {
      status: 'cancelled',
      interrupted: true,
      autoResumePending: true,
      resumeNodeId: 'clean',
      pendingHumanConfirm: undefined,
    },
  ],
  [
    'a person to wait for',
    running({ check: 'running' }, { pendingHumanConfirm: { ...card, parked: true } }),
    { status: 'running', finishedAt: undefined },
  ],
  [
    'an old failure that was none',
    runOf('run', { status: 'failed', nodeStates: allDone, error: '进程退出，运行被标记为失败' }),
    { status: 'success', error: undefined },
  ],
  [
    'a real failure',
    runOf('run', { status: 'failed', nodeStates: allDone, error: 'No balance' }),
    { status: 'failed', error: 'No balance' },
  ],
] as const) {
  test(`a start settles a run with ${what}`, () => {
    const { at, open, runs } = newTask();
    runs.appendRunRecord(...at, run);
    flushCoalescedWritesSync();
    const { runs: later, tasks } = open();
    // A record that is left alone isn't counted, so the expected number follows from whether the
    // status changes.
    assert.equal(later.reconcileOrphanRuns(), expected.status === run.status ? 0 : 1);
    const [settled] = tasks.taskAt(...at).runs;
    // Laying the expected fields over the record must change nothing. An expected `undefined`
    // removes its key, so it passes only where the record has no such field.
    assert.deepEqual(present({ ...settled, ...expected }), settled);
  });
}

test('runs that are still driven stay, others are told to the windows', () => {
  const { at, runs, task } = newTask();
  for (const id of ['live', 'stale']) runs.appendRunRecord(...at, { ...running({ clean: 'running' }), runId: id });
  const reconciled = runs.reconcileStaleRunningRuns(['live']);
  assert.deepEqual(
    reconciled.map(({ taskId, runId, status, interrupted }) => [taskId, runId, status, interrupted]),
    [[task().id, 'stale', 'cancelled', true]],
  );
  assert.equal(task().runs[0]?.status, 'running');
});

test('nothing works any more in a run that was over when the store opened', () => {
  const { at, open, runs } = newTask();
  runs.appendRunRecord(...at, runOf('one', { status: 'failed', nodeStates: { collect: 'failed', clean: 'running' } }));
  flushCoalescedWritesSync();
  assert.deepEqual(open().tasks.taskAt(...at).runs[0]?.nodeStates, { collect: 'failed', clean: 'cancelled' });
});

// The rows follow the order of precedence. 'gone' is no step of the workflow, so the failed step
// is taken, even though another was cancelled. In the last row the run is neither interrupted nor
// cancelled, so its running step doesn't count as stopped.
for (const [what, run, expected] of [
  ['was at work', { resumeNodeId: 'write', nodeStates: { clean: 'failed' } }, 'write'],
  ['failed', { resumeNodeId: 'gone', nodeStates: { clean: 'cancelled', write: 'failed' } }, 'write'],
  ['was stopped', { nodeStates: { clean: 'cancelled' } }, 'clean'],
  ['still counts as running', { status: 'cancelled', nodeStates: { clean: 'running' } }, 'clean'],
  ['was next', { interrupted: true, nodeStates: { collect: 'done', clean: 'pending', write: 'pending' } }, 'clean'],
  ['is none', { status: 'failed', nodeStates: { clean: 'running' } }, undefined],
] as const) {
  test(`a run goes on at the step that ${what}`, () => {
    assert.equal(resumeNodeOf({ workflowDef: workflow }, runOf('run', run)), expected);
  });
}

// The second text has 13 characters and ends in the 6 of 'Report', so the first text begins at 7.
// The third doesn't end in it, so the whole text is kept.
for (const [triggerMessage, rootTriggerMessage, kept] of [
  ['Report', 'Report', {}],
  ['Again\n\nReport', 'Report', { rootTriggerAt: 7 }],
  ['Again', 'Report', { rootTriggerMessage: 'Report' }],
] as const) {
  test(`"${triggerMessage}" keeps the first text of its line of reruns`, () => {
    const stored = compactRunTrigger(runOf('run', { triggerMessage, rootTriggerMessage }));
    assert.deepEqual(stored, runOf('run', { triggerMessage, ...kept }));
    assert.equal(runRootTrigger(stored), 'Report');
  });
}
