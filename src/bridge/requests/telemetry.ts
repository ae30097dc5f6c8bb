// What people handed to the system: chat messages, runs and scheduled work, each as one task. Whether a finished one did
// what they wanted is theirs to say. The records wait on this device until the vendor's service has them.

export interface TelemetryRequests {
  /** Of the signed-in user, newest first, at most 50. */
  TELEMETRY_TASKS: {
    asks: { readonly scope?: string; readonly runId?: string };
    gets: readonly TaskSummary[];
  };
  TELEMETRY_ACCEPTANCE: {
    asks: { readonly rootTaskId: string; readonly decision: TaskDecision };
    gets: TaskSummary;
  };
  TELEMETRY_DIAGNOSTICS: { gets: TelemetryDiagnostics };
}

export type TaskStatus = 'accepted' | 'success' | 'failed' | 'cancelled' | 'timeout';
export type TaskDecision = 'passed' | 'rejected';

export interface TaskSummary {
  readonly rootTaskId: string;
  /** The conversation's id; of other work "task:", "workflow:" or "cron:" and an id. */
  readonly scope: string;
  readonly runId: string | null;
  /** The run that people see: one that is tried again has several tasks. */
  readonly executorRunId: string | null;
  /** ISO time. */
  readonly acceptedAt: string;
  readonly status: TaskStatus;
  readonly acceptance: 'pending' | TaskDecision;
}

export interface TelemetryDiagnostics {
  /** Events that the service doesn't have yet. */
  readonly pending: number;
  readonly pendingForCurrentUser: number;
  /** Events that it refused for good. */
  readonly rejected: number;
  /** Tasks that the last exit of the application broke off. */
  readonly unresolved: number;
  /** ISO time of the next attempt after a failed one. */
  readonly retryAt: string | null;
  /** What went wrong, and how often. */
  readonly counters: Readonly<Record<string, number>>;
}
