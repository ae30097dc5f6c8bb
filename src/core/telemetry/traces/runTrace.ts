// What one run of a workflow did: each attempt at each step, what went in and came out, and what it cost.

/** Times are milliseconds since 1970, money is in CNY. */
export interface RunTrace {
  runId: string;
  workflowId: string;
  status: 'running' | 'success' | 'failed' | 'cancelled';
  startedAt: number;
  completedAt?: number;
  /** By step id. */
  nodes: Record<string, TracedNode>;
  seatEvents: TracedSeatEvent[];
  totals: TracedTotals;
}

export interface TracedTotals {
  tokensIn: number;
  tokensOut: number;
  costCny: number;
  durationMs?: number;
}

export interface TracedNode {
  nodeId: string;
  name: string;
  type: string;
  roleId?: string;
  model?: string;
  /** The oldest first. */
  attempts: TracedAttempt[];
}

export interface TracedAttempt {
  startedAt: number;
  completedAt?: number;
  durationMs?: number;
  status: 'running' | 'done' | 'failed' | 'rerun';
  tokensIn?: number;
  tokensOut?: number;
  costCny?: number;
  /** The one that answered last. */
  model?: string;
  /** As they were when the attempt began. */
  variables?: Record<string, unknown>;
  output?: unknown;
  /** Why it was done again. */
  note?: string;
  scaleOut?: TracedScaleOut[];
}

export interface TracedScaleOut {
  phase: string;
  helpers?: number;
  helpersPeak?: number;
  [field: string]: unknown;
}

export interface TracedSeatEvent {
  action: string;
  nodeId?: string;
  at?: number;
  [field: string]: unknown;
}
