// What becomes of runs that a process left behind when it ended: those whose steps were all done count as successful, the
// others as broken off. One that waits for a person goes on waiting.

import { present } from '../../../base/loose.ts';
import type { WorkspaceTask } from '../store/task.ts';
import { mapped } from '../store/tree.ts';
import { compactRunTrigger, isFinished, isParkedChoiceRun, type TaskRunRecord } from './runRecord.ts';

/** Of older versions, for a run that the end of the process broke off. */
const FAILED_BY_EXIT = /进程退出.*标记为失败/;

/** For whoever looks into the file; windows don't show it. */
const NODES_DONE = '节点全部 done，恢复为 success（修 cleanupPersistTimer 旧 bug）';

type NodeStates = TaskRunRecord['nodeStates'];
type Settling = (run: TaskRunRecord, task: WorkspaceTask) => TaskRunRecord;

/** For each start and each look at a changed file: records in the form that the rest counts on. */
export function normalizeRuns(task: WorkspaceTask): WorkspaceTask {
  const runs = mapped(task.runs, (run) => settleStoppedRunNodes(endBegunResume(compactRunTrigger(run))));
  return runs === task.runs ? task : { ...task, runs };
}

/** Whoever had begun to go on with it is gone. */
const endBegunResume = (run: TaskRunRecord): TaskRunRecord =>
  run.autoResumePending === 'begun' ? staysBrokenOff(run) : run;

/** It doesn't go on by itself any more. */
export function staysBrokenOff(run: TaskRunRecord): TaskRunRecord {
  if (!run.autoResumePending) return run;
  const { autoResumePending: _, ...others } = run;
  return others;
}

/** Nothing works any more in a run that is over. */
function settleStoppedRunNodes(run: TaskRunRecord): TaskRunRecord {
  if (!isFinished(run) || !Object.values(run.nodeStates).includes('running')) return run;
  return { ...run, nodeStates: endedNodes(run.nodeStates, run.status) };
}

/** What was under way when the run ended so. In one that succeeded that was only its end. */
export function endedNodes(nodeStates: NodeStates, status: TaskRunRecord['status']): NodeStates {
  const ended = status === 'success' ? 'done' : 'cancelled';
  return Object.fromEntries(Object.entries(nodeStates).map(([id, state]) => [id, state === 'running' ? ended : state]));
}

/** For the start, when no run can be alive. */
export const settledAtStart =
  (reason: string, now: number): Settling =>
  (run, task) => {
    if (run.status === 'failed' && FAILED_BY_EXIT.test(run.error ?? '') && allNodesDone(run)) {
      const { error: _, ...others } = run;
      return { ...others, status: 'success', reconciledReason: '节点全部 done，自旧 bug 受害者回升为 success' };
    }
    if (run.status !== 'running' || run.finishedAt || isParkedChoiceRun(run)) return run;
    // The application may have been gone for days. While a run goes on, each of its steps changes the task.
    if (!allNodesDone(run)) return markRunInterrupted(run, task, reason, Math.max(run.startedAt, task.updatedAt));
    const reconciledReason = `${reason}: ${NODES_DONE}`;
    return { ...run, ...succeeded(run), finishedAt: now, reconciledReason };
  };

/** For a process that still drives the runs with these ids. */
export const settledUnlessLive =
  (liveRunIds: ReadonlySet<string>, now: number): Settling =>
  (run, task) => {
    if (run.status !== 'running' || liveRunIds.has(run.runId) || isParkedChoiceRun(run)) return run;
    if (!allNodesDone(run)) return markRunInterrupted(run, task, 'process-interrupted', now);
    const reconciledReason = NODES_DONE;
    return { ...run, ...succeeded(run), finishedAt: run.finishedAt ?? now, reconciledReason };
  };

/** It may go on by itself, at the step where it was. */
export function markRunInterrupted(
  run: TaskRunRecord,
  { workflowDef }: Pick<WorkspaceTask, 'workflowDef'>,
  reason: string,
  brokenOffAt: number,
): TaskRunRecord {
  const { pendingHumanConfirm: _, pendingHumanConfirms: __, error: ___, ...others } = run;
  const steps = workflowDef?.nodes.filter(({ type }) => type !== 'start' && type !== 'end') ?? [];
  return present({
    ...others,
    status: 'cancelled',
    finishedAt: run.finishedAt ?? brokenOffAt,
    interrupted: true,
    autoResumePending: true,
    resumeNodeId: steps.find(({ id }) => ['running', 'failed'].includes(run.nodeStates[id] ?? ''))?.id,
    reconciledReason: reason,
  });
}

const succeeded = ({ nodeStates }: TaskRunRecord) =>
  ({ status: 'success', nodeStates: endedNodes(nodeStates, 'success') }) as const;

/** The end begins only when all that leads there is done. What a branch has passed by never begins. */
export function allNodesDone({ nodeStates }: Pick<TaskRunRecord, 'nodeStates'>): boolean {
  const { end, wf_end = end, ...steps } = nodeStates;
  return (wf_end === 'done' || wf_end === 'running') && !Object.values(steps).includes('running');
}
