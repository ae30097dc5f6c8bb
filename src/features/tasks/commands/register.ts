// What pages ask of workspaces and their tasks.

import { number, record, text } from '../../../base/loose.ts';
import type { Registrar } from '../../../bridge/handlers.ts';
import type { Sent } from '../../../bridge/requests/index.ts';
import { withRecentRuns } from '../runs/pages.ts';
import type { TaskStore } from '../store/taskStore.ts';
import { lastChanged, lookupWorkspaceTask } from './lookup.ts';
import { summarizeWorkspaceTree } from './treeSummary.ts';

export interface WorkspaceLookupNeeds {
  readonly tasks: Pick<TaskStore, 'listWorkspaces' | 'archive'>;
}

export function registerWorkspaceLookupHandlers({ handle }: Registrar, { tasks }: WorkspaceLookupNeeds): void {
  handle('WORKSPACE_TREE_SUMMARY', ({ words, limit }) =>
    summarizeWorkspaceTree(lastChanged(tasks.listWorkspaces(), text(words), number(limit, Number.POSITIVE_INFINITY))),
  );
  handle('WORKSPACE_TASK_GET', (query) => getTask(tasks, query));
}

function getTask(tasks: WorkspaceLookupNeeds['tasks'], sent: Sent<'WORKSPACE_TASK_GET'>) {
  const query = {
    workspaceId: text(sent.workspaceId),
    departmentId: text(sent.departmentId),
    taskId: text(sent.taskId),
    groupSessionId: text(sent.groupSessionId),
    runId: text(sent.runId),
  };
  const found = lookupWorkspaceTask(tasks.listWorkspaces(), query);
  if ('missing' in found) return found;
  return withRecentRuns(found, { runId: query.runId, runs: sent.runs ? record(sent.runs) : undefined }, tasks.archive);
}
