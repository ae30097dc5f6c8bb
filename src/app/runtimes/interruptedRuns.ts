// Runs of tasks that nobody drives any more: after a start they go on by themselves, after the computer's sleep their
// records are put right.

import { setTimeout as wait } from 'node:timers/promises';
import { messageOf } from '../../base/errors/messageOf.ts';
import type { Log } from '../../base/log/log.ts';
import type { YelvoApiBridge } from '../../core/models/runtimeBridge/bridge.ts';
import type { ConversationStore } from '../../features/conversations/conversationStore.ts';
import type { Timeline } from '../../features/conversations/turns/windows/timeline.ts';
import { rerunTaskFromNode } from '../../features/tasks/commands/start.ts';
import { autoResumeInterruptedRuns } from '../../features/tasks/resuming/autoResume.ts';
import type { TaskRunControl, TaskRunSigns } from '../../features/tasks/runs/runControl.ts';
import { tasksIn } from '../../features/tasks/store/tree.ts';
import type { Host } from '../../host/index.ts';
import type { Tasks } from './tasks.ts';

/**
 * The most that resuming waits for the service, handed to `waitReady`.
 */
const MAX_WAIT_FOR_SERVICE_MS = 60_000;
/** People come first. */
const REST_MS = 5000;

export interface InterruptedRunNeeds extends Pick<Tasks, 'tasks' | 'taskRuns'> {
  readonly desktop: { readonly host: Pick<Host, 'on'>; readonly log: Log };
  readonly conversations: Pick<ConversationStore, 'findByTaskId'>;
  readonly timeline: Pick<Timeline, 'writeTimelineEntry'>;
  readonly yelvoApiBridge: Pick<YelvoApiBridge, 'waitReady'>;
  readonly runs: TaskRunControl & TaskRunSigns;
  /** A task may have ended right before the application did: the next one of its chain is still to begin. */
  readonly advanceChains?: () => Promise<void>;
  /**
   * The pause before resuming. Left out, it is a real timer; the test passes one that returns at
   * once.
   */
  readonly rest?: (ms: number) => Promise<unknown>;
}

/**
 * Does two jobs: it attaches the repair after sleep for as long as the application runs, and once
 * goes through the interrupted runs. Failures of the second job end in the log, because
 * `initRuntimes` doesn't await this function.
 */
export async function resumeInterruptedRuns(needs: InterruptedRunNeeds): Promise<void> {
  const { advanceChains, conversations, desktop, rest = wait, runs, taskRuns, tasks, timeline, yelvoApiBridge } = needs;
  const { host, log } = desktop;
  // Attached before the first wait, so a sleep during the start is covered too. The active runs
  // are asked for at each waking: records that say running but aren't among them are put right.
  host.on('resume', () => taskRuns.reconcileStaleRunningRuns(runs.activeRunIds()));
  try {
    await yelvoApiBridge.waitReady(MAX_WAIT_FOR_SERVICE_MS);
    await rest(REST_MS);
    await autoResumeInterruptedRuns({
      listTasks: () => tasksIn(tasks.listWorkspaces()),
      // Waits for `saved` after the patch, so that resuming doesn't move on before the store has
      // finished saving.
      async patchRun({ task }, runId, patch) {
        taskRuns.patchTaskRun(task.id, runId, patch);
        await tasks.saved();
      },
      externalUncertain: (run) => runs.interruptedAfterExternal(run),
      // Goes through the same command as a rerun from a node. In the test, run 'old' with node
      // 'clean' reaches `startTaskRun` as a `rerunFrom` with `continueInterrupted` set.
      resume: ({ workspaceId, departmentId, task }, { runId }, nodeId, autoResumes) => {
        const request = { workspaceId, departmentId, taskId: task.id, runId, nodeId, autoResumes };
        return rerunTaskFromNode({ tasks, taskRuns, runs, log }, request);
      },
      // A task without a chat gets no note, and the run goes on all the same.
      async note({ task }, text) {
        const chat = await conversations.findByTaskId(task.id);
        if (chat) await timeline.writeTimelineEntry(chat.id, 'auto-resume', text);
      },
      log,
    });
    // Comes after the interrupted runs have been dealt with. An error before this point skips it
    // as well.
    await advanceChains?.();
  } catch (error) {
    log.warn('auto-resume', '重启后自动接着跑失败', { error: messageOf(error) });
  }
}
