// The tasks of workspaces, with what their runs left behind.

import { onAppWillQuit } from '../../base/quitCleanups.ts';
import type { WorkspaceTasks } from '../../features/conversations/taskConversations.ts';
import { registerWorkspaceLookupHandlers } from '../../features/tasks/commands/register.ts';
import { BegunDeletions } from '../../features/tasks/deletion/begunDeletions.ts';
import { removeFromStore } from '../../features/tasks/deletion/cascade.ts';
import { type TaskTextNeeds, textsOfTasks } from '../../features/tasks/deletion/textsOfTasks.ts';
import { ParkedChoices } from '../../features/tasks/parkedChoice.ts';
import { taskRunPersister } from '../../features/tasks/resuming/snapshots.ts';
import { TaskRuns } from '../../features/tasks/runs/taskRuns.ts';
import type { WorkspaceTask } from '../../features/tasks/store/task.ts';
import { TaskStore } from '../../features/tasks/store/taskStore.ts';
import { isDynamicWorkflowTask, superTaskLocation } from '../../features/tasks/superTasks.ts';
import type { RuntimeNeeds } from './runtimeNeeds.ts';

/**
 * Taken from what `openTasks` returns, so a field added there reaches the users of this type by
 * itself.
 */
export type Tasks = ReturnType<typeof openTasks>;

export interface TasksNeeds extends RuntimeNeeds {
  /**
   * One repository serves two sides, the texts of tasks and the snapshots of runs, so it has to
   * satisfy what both of them ask for.
   */
  readonly memoryRepository: TaskTextNeeds['memoryRepository'] & Parameters<typeof taskRunPersister>[0];
}

/**
 * Builds the task store and what leans on it, in an order that matters: first the tasks whose
 * deletion had begun go, then orphaned runs are settled, and only then are the handlers registered
 * that can ask for tasks.
 */
export function openTasks({ desktop, handlers, memoryRepository, scope }: TasksNeeds) {
  const { log } = desktop;
  const tasks = new TaskStore({ scope, log });
  // Before anything else sees them.
  const begunDeletions = new BegunDeletions(scope, log);
  // These ids come from the record of begun deletions, not from the store. Taking them out here
  // keeps half-deleted tasks away from the reconciling of runs below and from the lookup handlers.
  const deletedIds = begunDeletions.all().map(({ taskId }) => taskId);
  removeFromStore({ tasks }, deletedIds);
  const taskRuns = new TaskRuns({ tasks, log });
  // Done once at opening, before `taskRuns` is handed out, so users of it start with the runs of
  // the last session already settled. The log stays silent when the count is 0.
  const settled = taskRuns.reconcileOrphanRuns();
  if (settled > 0) log.info('workspaceStore', '上次没有跑完的任务已结清', { count: settled });
  const runSnapshots = taskRunPersister(memoryRepository);
  // Snapshots have to leave before the key changes, while the scope still points to the old
  // account. A copy of the data and a quit need just a flush, since the account stays the same.
  scope.beforeAccountKeyChange(() => runSnapshots.leaveAccount());
  scope.beforeCopy(() => runSnapshots.flush());
  onAppWillQuit('task-run-snapshots', () => runSnapshots.flush());
  registerWorkspaceLookupHandlers(handlers, { tasks });
  return {
    tasks,
    taskRuns,
    runSnapshots,
    parkedChoices: new ParkedChoices(scope),
    begunDeletions,
    workspaceTasks: forConversations(tasks, begunDeletions),
    // The name inside the arrow function is the imported function: a property name makes no
    // variable, so this doesn't call itself. The caller then needs neither the store nor the
    // repository.
    textsOfTasks: () => textsOfTasks({ tasks, memoryRepository }),
  };
}

/** Each task has a group chat, and a super task's chat opens the task's page. */
const forConversations = (tasks: TaskStore, begunDeletions: BegunDeletions): WorkspaceTasks => ({
  // Conversations get this narrow view instead of the store, and each member looks things up when
  // called.
  listWorkspaces: () => tasks.listWorkspaces(),
  createWorkspace: (name) => tasks.createWorkspace(name),
  createDepartment: (...department) => tasks.createDepartment(...department),
  // A chat can outlive its task, so a lost task may be offered for restoring. If its id is among
  // the begun deletions, the answer is undefined and the store isn't asked; otherwise the deletion
  // would be undone. The record is consulted at each call, so deletions begun after the start
  // count too.
  restoreOrphanTask: (workspaceId, departmentId, lost) =>
    begunDeletions.has(lost.id) ? undefined : tasks.restoreOrphanTask(workspaceId, departmentId, lost),
  setTaskGroupSession: (...session) => tasks.setTaskGroupSession(...session),
  // It is one of those that the list gave.
  isDynamicWorkflowTask: (task) => isDynamicWorkflowTask(task as WorkspaceTask),
  // Depends on the task's id alone, so neither the store nor the begun deletions are consulted.
  superTaskLocation: (taskId) => superTaskLocation(taskId),
});
