/*
 * Follows one task run through a restart and then through the computer's sleep. The task store and
 * run records are real and live in a fresh temporary folder, while run control, chat, timeline,
 * service and pause are small fakes. The fakes push what they are asked into one shared list,
 * `steps`, so a single comparison checks both the values and their order. The second half wakes
 * the host and reads the run states back from the store, so it depends on the records that the
 * first half added.
 */
import assert from 'node:assert/strict';
import { EventEmitter } from 'node:events';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { silentLog as log } from '../../base/log/log.ts';
import type { Conversation } from '../../features/conversations/conversation.ts';
import type { StartTaskRunRequest } from '../../features/tasks/runs/runControl.ts';
import { TaskRuns } from '../../features/tasks/runs/taskRuns.ts';
import { TaskStore } from '../../features/tasks/store/taskStore.ts';
import { runOf, workflow } from '../../features/tasks/testing/tasks.ts';
import { type InterruptedRunNeeds, resumeInterruptedRuns } from './interruptedRuns.ts';

test('after a start the broken-off run goes on, once the service is there; after sleep only what is driven still runs', async () => {
  const home = mkdtempSync(join(tmpdir(), 'interrupted-'));
  const tasks = new TaskStore({ scope: { accountPath: (...names) => join(home, ...names) }, log });
  const taskRuns = new TaskRuns({ tasks, log });
  const { id: workspaceId } = tasks.createWorkspace('Ours');
  const { id: departmentId } = tasks.createDepartment(workspaceId, 'Sales');
  const { id: taskId } = tasks.createTask(workspaceId, departmentId, 'Report', { workflowDef: workflow });
  const at = [workspaceId, departmentId, taskId] as const;
  // Shared by all three runs: still running, with the node 'clean' under way. That node is where
  // going on must begin.
  const running = { status: 'running', startedAt: Date.now(), nodeStates: { clean: 'running' } } as const;
  taskRuns.appendRunRecord(...at, runOf('old', running));
  // Plays the restart: 'old' has nobody who drives it, and its record is put right before resuming
  // looks at it.
  taskRuns.reconcileOrphanRuns();

  const steps: unknown[] = [];
  const host = new EventEmitter();
  const runs: InterruptedRunNeeds['runs'] = {
    async startTaskRun(request: StartTaskRunRequest) {
      steps.push(request.rerunFrom, request.autoResumes);
      // Two running records, of which `activeRunIds` names only 'new'. 'lost' is there to be found
      // after the sleep.
      for (const id of ['new', 'lost']) taskRuns.appendRunRecord(...at, runOf(id, running));
      return { runId: 'new', groupSessionId: '' };
    },
    hasRerunSource: async () => true,
    getActiveRunIdForTask: () => 'new',
    changeSpendLimit: () => {},
    cancel: async () => ({ ok: false }),
    activeRunIds: () => ['new'],
    interruptedAfterExternal: async () => false,
  };
  // The fake `waitReady` pushes its word and compares the new length with zero, so it answers
  // true.
  await resumeInterruptedRuns({
    ...{ tasks, taskRuns, runs },
    desktop: { log, host: host as never },
    conversations: { findByTaskId: async (id) => ({ id: `chat of ${id}` }) as Conversation },
    timeline: { writeTimelineEntry: async (chat) => void steps.push(chat) },
    yelvoApiBridge: { waitReady: async () => steps.push('waited') > 0 },
    // Notes the length of the pause and returns at once, so the test doesn't really wait five
    // seconds.
    rest: async (ms) => steps.push(ms),
  });
  const rerunFrom = { runId: 'old', nodeId: 'clean', continueInterrupted: true };
  // First the service, then the pause, then the start with its two entries, and the chat's note
  // last. The 1 is the count of automatic resumes for this first attempt.
  assert.deepEqual(steps, ['waited', 5000, rerunFrom, 1, `chat of ${taskId}`]);

  // The listener runs within `emit`, so the states can be read right after it. 'new' is kept
  // because it is active, 'lost' is cancelled.
  host.emit('resume');
  const states = tasks.taskAt(...at).runs.map(({ runId, status }) => `${runId} ${status}`);
  assert.deepEqual(states, ['old cancelled', 'new running', 'lost cancelled']);
});
