// What the account of the preview has handed to its employees.

import type { TaskDecision, TaskSummary, TelemetryDiagnostics } from '../../src/bridge/requests/telemetry.ts';

export function scriptedTasks() {
  const statuses = ['accepted', 'success', 'failed', 'success', 'cancelled', 'timeout'] as const;
  let tasks = statuses.map(
    (status, index): TaskSummary => ({
      rootTaskId: `task-${index}`,
      scope: `chat-${index + 1}`,
      runId: null,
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
  return {
    tasks: async () => tasks,
    accept: async (rootTaskId: string, acceptance: TaskDecision) => {
      tasks = tasks.map((task) => (task.rootTaskId === rootTaskId ? { ...task, acceptance } : task));
      return tasks.find((task) => task.rootTaskId === rootTaskId);
    },
    diagnostics: async () => diagnostics,
  };
}
