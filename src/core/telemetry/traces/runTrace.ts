// What one run of a workflow did: each attempt at each step, what went in and came out, and what it cost.

/** Times are milliseconds since 1970, money is in CNY. Texts are cut, and secrets in them masked. */
export interface RunTrace {
  runId: string;
  workflowId: string;
  workflowName?: string;
  templateId?: string;
  /** As the workflow had it when the run began; it names the process that the workflow was made from. */
  authority?: { processId?: string; processVersion?: unknown; [field: string]: unknown };
  status: 'running' | 'success' | 'failed' | 'cancelled';
  startedAt: number;
  completedAt?: number;
  /** By step id. */
  nodes: Record<string, TracedNode>;
  seatEvents: TracedSeatEvent[];
  totals: TracedTotals;
  /** Until then it is kept, once the run has ended. */
  retentionUntil?: number;
  /** The run that this one does again, and from which step on. */
  rerunOf?: { runId: string; nodeId?: string };
  error?: string;
  /** Variables that held a secret when the run ended, by name. */
  secretLeaks?: string[];
}

export interface TracedTotals {
  tokensIn: number;
  tokensOut: number;
  /** Those of `tokensIn` that providers still had from earlier calls. */
  cacheReadTokens?: number;
  costCny: number;
  durationMs?: number;
}

export interface TracedNode {
  nodeId: string;
  name: string;
  type: string;
  roleId?: string;
  model?: string;
  toolsets?: string[];
  /** Where the step's settings come from. */
  provenance?: unknown;
  /** The oldest first, the newest is the current one. */
  attempts: TracedAttempt[];
}

export interface TracedAttempt {
  startedAt: number;
  completedAt?: number;
  durationMs?: number;
  status: 'running' | 'done' | 'failed' | 'rerun';
  tokensIn?: number;
  tokensOut?: number;
  cacheReadTokens?: number;
  costCny?: number;
  /** The one that answered last. */
  model?: string;
  /** What it was asked last. */
  prompt?: string;
  /** As they were when the attempt began. */
  variables?: Record<string, unknown>;
  output?: unknown;
  error?: string;
  /** Why it was done again. */
  note?: string;
  /** The agent's session, and whether it is kept while a turn still runs. */
  sessionId?: string;
  midTurnPersist?: boolean;
  flags?: TracedFlag[];
  /** The last check of the data that it handed in. */
  dataCheck?: { ok: boolean; problems: string[] };
  scaleOut?: TracedScaleOut[];
}

export interface TracedFlag {
  level: string;
  code: string;
  message: string;
  /** An excerpt of what was found. */
  sample?: string;
  /** Who found it. */
  source?: string;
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

/** Sums of many small costs gather errors far behind the point. */
export const inCny = (cost: number): number => Math.round(cost * 1e6) / 1e6;
