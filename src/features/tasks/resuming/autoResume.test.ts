/*
 * Plays the end and the new start of the application in one process. crashed() lets one store
 * write tasks with running runs to disk, opens a second store on the same folder and has the runs
 * left over there marked as interrupted. start() then runs autoResumeInterruptedRuns with
 * dependencies that work on this second store and put what they do into the list "told". Most
 * tests compare that list, so they check the order of events along with the texts.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { flushCoalescedWritesSync } from '../../../base/files/coalescedWrite.ts';
import { silentLog as log } from '../../../base/log/log.ts';
import type { TaskRunRecord } from '../runs/runRecord.ts';
import { TaskRuns } from '../runs/taskRuns.ts';
import { TaskStore } from '../store/taskStore.ts';
import { tasksIn } from '../store/tree.ts';
import { runOf, workflow } from '../testing/tasks.ts';
import { type AutoResumeDeps, autoResumeInterruptedRuns } from './autoResume.ts';

const HOUR = 3_600_000;
/**
 * A fixed time far from zero, so that runs can lie more than a day back.
 */
const NOW = 1000 * HOUR;
const im = { platform: 'feishu', chatId: 'c1' };

/** The application as it was when it ended, each task with these runs. Starting it again resumes what it can. */
function crashed(tasksWith: Readonly<Record<string, readonly Partial<TaskRunRecord>[]>>, diedAt = NOW) {
  const home = mkdtempSync(join(tmpdir(), 'auto-resume-'));
  const scope = { accountPath: (...names: string[]) => join(home, ...names) };
  const before = new TaskStore({ scope, log, now: () => diedAt });
  const { id: workspaceId } = before.createWorkspace('Ours');
  const { id: departmentId } = before.createDepartment(workspaceId, 'Sales');
  for (const [name, runs] of Object.entries(tasksWith)) {
    const task = before.createTask(workspaceId, departmentId, name, { workflowDef: workflow });
    const records = runs.map((run, index) =>
      runOf(`${name}-${index}`, { status: 'running', nodeStates: { collect: 'done', clean: 'running' }, ...run }),
    );
    before.change(task, { runs: records });
  }
  // The store gathers its writes. Without this flush the second store could read the folder before
  // the runs are in it.
  flushCoalescedWritesSync();

  const tasks = new TaskStore({ scope, log, now: () => NOW });
  const taskRuns = new TaskRuns({ tasks, log, now: () => NOW });
  // Turns runs that still say "running" into interrupted ones with autoResumePending set to true,
  // the only ones that are picked up later.
  taskRuns.reconcileOrphanRuns();
  const told: string[] = [];
  const start = (more: Partial<AutoResumeDeps> = {}) =>
    autoResumeInterruptedRuns({
      listTasks: () => tasksIn(tasks.listWorkspaces()),
      async patchRun({ task }, runId, patch) {
        taskRuns.patchTaskRun(task.id, runId, patch);
        // The dependency promises that the patch is on disk when it ends, and the check in resume
        // below relies on it.
        await tasks.saved();
      },
      externalUncertain: async () => false,
      async resume({ task, ...at }, run, nodeId, autoResumes) {
        const runId = `${run.runId}+`;
        // The next process must not offer it again, whatever happens from here on.
        const onDisk = new TaskStore({ scope, log }).findTaskLocation(task.id)?.task.runs;
        assert.equal(onDisk?.find((one) => one.runId === run.runId)?.autoResumePending, undefined);
        const record = runOf(runId, { status: 'running', startedAt: NOW, autoResumes });
        // The new run starts at NOW and so becomes the task's latest. A second start() looks at
        // the latest run only and leaves the old one alone.
        taskRuns.appendRunRecord(at.workspaceId, at.departmentId, task.id, record);
        told.push(`${run.runId} from ${nodeId}, ${autoResumes}`);
        return { runId };
      },
      note: async ({ task }, text) => told.push(`${task.name}: ${text}`),
      im: {
        relink: (runId, taskName) => void told.push(`IM follows ${runId} of ${taskName}`),
        push: async (_, text) => {
          told.push(`IM: ${text}`);
          // Each push fails after it has been noted, so every test with a chat also shows that
          // such a failure stops nothing.
          throw new Error('offline');
        },
      },
      log,
      now: () => NOW,
      ...more,
    });
  const runsOf = (name: string) =>
    [...tasksIn(tasks.listWorkspaces())].find(({ task }) => task.name === name)?.task.runs;
  return { home, start, told, tasks, runsOf };
}

test('interrupted runs go on by themselves, the oldest first, each once', async () => {
  const { runsOf, start, told } = crashed({
    late: [{ startedAt: 5, imOrigin: im }],
    early: [{ startedAt: 2, autoResumes: 1 }],
    finished: [{ startedAt: 1 }, { startedAt: 3, status: 'success' }],
  });
  // "early" comes first by its start, 2 before 5, and its count goes from 1 to 2. "finished" is
  // passed over because its latest run succeeded. By their starts these runs would be 1000 hours
  // old, but age counts from finishedAt where a run has one.
  await start();
  await start();
  assert.deepEqual(told, [
    'early-0 from clean, 2',
    'early: 应用重启后已自动从「第 2 步」接着跑',
    'late-0 from clean, 1',
    'late: 应用重启后已自动从「第 2 步」接着跑',
    'IM follows late-0+ of late',
    'IM: 「late」被应用重启打断了，已自动从中断处接着跑。',
  ]);
  assert.deepEqual(runsOf('late')?.at(-1)?.imOrigin, im);
  assert.equal(runsOf('late')?.[0]?.autoResumePending, undefined);
});

test('people see that a run will go on by itself, until it is clear that it does not', async () => {
  const { runsOf, start } = crashed({ report: [{ startedAt: NOW - HOUR }] });
  const willGoOn = () => runsOf('report')?.[0]?.autoResumePending;
  const seen = [willGoOn()];
  // push returns the new length, so this notes the mark in the middle of the check and also
  // answers that something outside may have changed. The run is then given up and the mark goes.
  const externalUncertain = async () => seen.push(willGoOn()) > 0;
  await start({ externalUncertain });
  assert.deepEqual([...seen, willGoOn()], [true, 'begun', undefined]);
});

// The third case rejects instead of answering: when nobody can tell whether the step acted
// outside, that counts as a yes.
for (const [what, run, more, reason] of [
  ['was interrupted long ago', {}, { diedAt: NOW - 25 * HOUR }, '被打断已经超过 24 小时，情况可能有变'],
  ['went on twice already', { autoResumes: 2 }, {}, '连续两次自动接着跑后又被打断了'],
  [
    'may have acted outside',
    {},
    { externalUncertain: () => Promise.reject(new Error('?')) },
    '中断前这一步已经做过对外操作，结果不确定，需要你先核对',
  ],
  ["can't start", {}, { resume: () => Promise.reject(new Error('任务不存在')) }, '自动接着跑没能启动：任务不存在'],
] as const) {
  test(`a run that ${what} waits for a person, and the chat says why`, async () => {
    const { diedAt, ...deps } = { diedAt: NOW, ...more };
    // The run starts an hour before the end. With the end 25 hours back it is past the limit of
    // 24, in the other cases well within it.
    const { start, told } = crashed({ report: [{ ...run, startedAt: diedAt - HOUR, imOrigin: im }] }, diedAt);
    await start(deps);
    // The first start cleared the mark, so this one must add no second message.
    await start(deps);
    assert.deepEqual(told, [
      `report: 应用重启打断了这次运行，没有自动接着跑：${reason}。确认后点「继续任务」从「第 2 步」接着做`,
      `IM: 「report」被应用重启打断了，没法自动接着跑：${reason}。请到电脑上的 Quorvane 里点「继续任务」。`,
    ]);
  });
}

test('a task that somebody started meanwhile is left alone, and so is a run without a step to go on from', async () => {
  const { start, tasks, told } = crashed({
    first: [{ startedAt: 1 }],
    second: [{ startedAt: 2 }],
    steps: [{ startedAt: 3, nodeStates: { collect: 'done' } }],
  });
  await start({
    // This is called once "first" goes on, while "second" still waits its turn. The run added here
    // is then the latest of "second", which no longer qualifies. "steps" has no step at work and
    // drops out without a message.
    note: async () => {
      tasks.changeTasks((task) =>
        task.name === 'second' ? { ...task, runs: [...task.runs, runOf('by hand', { startedAt: NOW })] } : task,
      );
    },
  });
  assert.deepEqual(told, ['first-0 from clean, 1']);
});

test('on a disk that takes nothing, no run begins that the next start would begin again', async () => {
  const { home, start, told } = crashed({ report: [{ startedAt: NOW - HOUR }] });
  // Writes still waiting have to be out before the folder goes. With a plain file in its place
  // nothing can be saved below it, so the patch that comes before resume fails.
  flushCoalescedWritesSync();
  rmSync(home, { recursive: true });
  writeFileSync(home, '');
  await start();
  // The text must begin with the note, since a run that had begun would have put its own entry
  // first.
  assert.match(told.join(), /^report: .*没有自动接着跑：自动接着跑没能启动/);
});
