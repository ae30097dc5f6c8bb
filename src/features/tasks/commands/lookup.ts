// Finds the tasks that a window means: one by any of its ids, or those of a list.

import type { MissingTask, TaskQuery } from '../../../bridge/requests/tasks.ts';
import type { TaskLocation, TaskWorkspace, WorkspaceTask } from '../store/task.ts';
import { tasksIn } from '../store/tree.ts';

export interface LocatedTask extends TaskLocation {
  readonly workspaceName: string;
  readonly departmentName: string;
}

/**
 * The workspace and department ids narrow the search, while the task, session and run ids are
 * alternatives: the first task in tree order that matches one of them is the answer.
 */
export function lookupWorkspaceTask(
  tree: readonly TaskWorkspace[],
  { workspaceId, departmentId, taskId, groupSessionId, runId }: Omit<TaskQuery, 'runs'>,
): LocatedTask | MissingTask {
  // Each id is tested for being non-empty first. Without that, an empty session id in the query
  // would match a task whose own is empty.
  const isMeant = ({ id, groupSessionId: session, runs }: WorkspaceTask) =>
    (taskId && id === taskId) ||
    (groupSessionId && session === groupSessionId) ||
    (runId && runs.some((run) => run.runId === runId));
  const workspaces = workspaceId ? tree.filter(({ id }) => id === workspaceId) : tree;
  if (workspaceId && workspaces.length === 0) return { missing: 'workspace' };
  for (const { id, name, departments: all } of workspaces) {
    const departments = departmentId ? all.filter((department) => department.id === departmentId) : all;
    // Told only when the workspace was named as well. With a department id alone, the other
    // workspaces simply lack it, so the loop has to go on, and a fruitless search ends as a
    // missing task.
    if (workspaceId && departmentId && departments.length === 0) return { missing: 'department' };
    for (const department of departments) {
      const task = department.tasks.find(isMeant);
      if (task) {
        const names = { workspaceName: name, departmentName: department.name };
        return { workspaceId: id, departmentId: department.id, ...names, task };
      }
    }
  }
  return { missing: 'task' };
}

export interface TaskFilter {
  readonly words: string;
  readonly limit: number;
  /** Empty: tasks of any chain, and of none. */
  readonly chainId: string;
}

/** The tree with no more than so many tasks: the last changed of those that are meant. */
export function lastChanged(
  tree: readonly TaskWorkspace[],
  { words, limit, chainId }: TaskFilter,
): readonly TaskWorkspace[] {
  // Empty words leave an empty string, which every name includes, so they filter nothing out.
  const sought = words.trim().toLowerCase();
  const meant = [...tasksIn(tree)]
    .map(({ task }) => task)
    .filter(({ name, chain }) => name.toLowerCase().includes(sought) && (chainId === '' || chain?.id === chainId));
  // Holds the task objects themselves, and the filter below compares by identity, so tasksIn has
  // to yield the tree's own objects. With changes at 5, 9 and 7 and a limit of 2, the tasks of 9
  // and 7 are kept.
  const shown = new Set(meant.toSorted((one, other) => other.updatedAt - one.updatedAt).slice(0, limit));
  // Tasks keep their order in the tree, not the order of change, and departments left without
  // tasks stay in it.
  return tree.map((workspace) => ({
    ...workspace,
    departments: workspace.departments.map((department) => ({
      ...department,
      tasks: department.tasks.filter((task) => shown.has(task)),
    })),
  }));
}
