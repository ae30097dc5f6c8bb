// Super tasks: tasks that a workflow does, not a talk among employees.

import { SUPER_TASKS_PLACE } from '../../bridge/vocabulary/places.ts';
import type { WorkspaceTask } from './store/task.ts';

type Task = Pick<WorkspaceTask, 'workflowDef' | 'origin'>;

/** It has a step of its own, whoever made it. */
export const isWorkflowTask = (task: Task | undefined): boolean =>
  task?.workflowDef?.nodes.some(({ type }) => type !== 'start' && type !== 'end') ?? false;

export const isDynamicWorkflowTask = (task: Task | undefined): boolean => isWorkflowTask(task) && !task?.origin;

/** The page of a super task, or of one of its runs. */
export function superTaskLocation(taskId: string, runId = ''): string {
  const run = runId && `&run=${encodeURIComponent(runId)}`;
  return `${SUPER_TASKS_PLACE}?task=${encodeURIComponent(taskId)}${run}`;
}
