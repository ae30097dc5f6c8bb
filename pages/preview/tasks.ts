// What the account of the preview has handed to its employees.

import type { TaskDecision, TaskSummary, TelemetryDiagnostics } from '../../src/bridge/requests/telemetry.ts';
import type { Surroundings } from './windowServices.ts';

export function scriptedTasks({ conversations }: Pick<Surroundings, 'conversations'>) {
  // The position of a status also sets its task's id, age and chat, so a new status belongs at the
  // end.
  const statuses = ['accepted', 'success', 'failed', 'success', 'cancelled', 'timeout'] as const;
  // Each task is an hour older than the one before. Only task-3, the second success, has been
  // accepted from the start.
  let tasks = statuses.map(
    (status, index): TaskSummary => ({
      rootTaskId: `task-${index}`,
      scope: '',
      runId: null,
      executorRunId: null,
      acceptedAt: new Date(Date.now() - index * 3_600_000).toISOString(),
      status,
      acceptance: index === 3 ? 'passed' : 'pending',
    }),
  );
  const diagnostics: TelemetryDiagnostics = {
    ...{ pending: 3, pendingForCurrentUser: 3, rejected: 0, unresolved: 0 },
    retryAt: null,
    counters: {},
  };
  // The stored scope stays empty; tasks() works it out from the chats of the moment. With two
  // chats, tasks 0 and 1 belong to the first, 2 and 3 to the second, and 4 and 5 get 'gone'.
  return {
    // Two of each chat.
    tasks: async () =>
      tasks.map((task, index) => ({ ...task, scope: conversations()[Math.floor(index / 2)]?.id ?? 'gone' })),
    accept: async (rootTaskId: string, acceptance: TaskDecision) => {
      // An unknown id changes nothing, and the answer is then undefined.
      tasks = tasks.map((task) => (task.rootTaskId === rootTaskId ? { ...task, acceptance } : task));
      return tasks.find((task) => task.rootTaskId === rootTaskId);
    },
    diagnostics: async () => diagnostics,
  };
}
