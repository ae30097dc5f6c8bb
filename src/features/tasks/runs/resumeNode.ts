// Where a run that stopped goes on.

import type { WorkflowNode } from '../../workflow/document/definition.ts';
import type { WorkspaceTask } from '../store/task.ts';
import type { TaskRunRecord } from './runRecord.ts';

/**
 * The step that was at work, else the first that failed, else the first that was stopped, else the one whose turn it was.
 * Nothing when there is none.
 */
export function resumeNodeOfRun(
  nodes: readonly Pick<WorkflowNode, 'id' | 'type'>[],
  { resumeNodeId, interrupted, status, nodeStates }: TaskRunRecord,
): string | undefined {
  const ids = nodes.filter(({ type }) => type !== 'start' && type !== 'end').map(({ id }) => id);
  const isStopped = interrupted === true || status === 'cancelled';
  const wasStopped = (id: string) => nodeStates[id] === 'cancelled' || (isStopped && nodeStates[id] === 'running');
  const isNext = (id: string, at: number) =>
    isStopped && nodeStates[id] === 'pending' && at > ids.findLastIndex((other) => nodeStates[other] === 'done');
  return (
    ids.find((id) => id === resumeNodeId) ??
    ids.find((id) => nodeStates[id] === 'failed') ??
    ids.find(wasStopped) ??
    ids.find(isNext)
  );
}

export const resumeNodeOf = (
  { workflowDef }: Pick<WorkspaceTask, 'workflowDef'>,
  run: TaskRunRecord,
): string | undefined => resumeNodeOfRun(workflowDef?.nodes ?? [], run);
