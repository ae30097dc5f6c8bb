// What became of a run and of its steps, in the few words that lists and summaries show.

export const NODE_VERDICT_STATUSES = Object.freeze([
  'passed',
  'passed_with_notes',
  'accepted_by_human',
  'skipped',
  'not_checked',
  'failed',
  /** It fails, but the run goes on. */
  'failed_advisory',
] as const);
export type NodeVerdictStatus = (typeof NODE_VERDICT_STATUSES)[number];

/** "blocked" waits for a person. */
export const RESULT_OUTCOMES = Object.freeze(['progress', 'ready', 'blocked', 'failed', 'dropped'] as const);
export type ResultOutcome = (typeof RESULT_OUTCOMES)[number];

/** How much of what a person did is kept. */
export const HUMAN_ACTION_MAX_CHARS = 1000;

export interface NodeVerdict {
  readonly status: NodeVerdictStatus;
  /** Nobody was there: the run accepted the result by itself. */
  readonly unattended?: boolean;
}

const OF_VERDICT: Readonly<Record<NodeVerdictStatus, ResultOutcome>> = {
  passed: 'ready',
  passed_with_notes: 'ready',
  not_checked: 'ready',
  accepted_by_human: 'ready',
  failed_advisory: 'blocked',
  skipped: 'dropped',
  failed: 'failed',
};

export function nodeOutcome(verdict: NodeVerdict | undefined, nodeState?: string): ResultOutcome {
  if (nodeState === 'failed') return 'failed';
  if (verdict?.status === 'accepted_by_human' && verdict.unattended) return 'blocked';
  const known = verdict && Object.hasOwn(OF_VERDICT, verdict.status) ? OF_VERDICT[verdict.status] : undefined;
  return known ?? (nodeState === 'done' ? 'ready' : 'progress');
}

export interface RunSummary {
  readonly status: string;
  /** The application was closed while it ran. */
  readonly interrupted?: boolean | undefined;
  readonly verdict?: { readonly overall?: string } | undefined;
  /** By step id. */
  readonly nodeVerdicts?: Readonly<Record<string, NodeVerdictStatus>> | undefined;
  readonly pendingHumanConfirm?: unknown;
}

export function runOutcome(run: RunSummary): ResultOutcome {
  const { status, interrupted, verdict, nodeVerdicts = {}, pendingHumanConfirm } = run;
  if (status === 'failed') return 'failed';
  if (status === 'cancelled') return interrupted ? 'blocked' : 'dropped';
  if (status !== 'success') return pendingHumanConfirm ? 'blocked' : 'progress';
  if (verdict?.overall === 'pending') return 'progress';
  const needsPerson = Object.values(nodeVerdicts).some((one) =>
    ['failed', 'blocked'].includes(nodeOutcome({ status: one })),
  );
  return needsPerson || verdict?.overall === 'unqualified' ? 'blocked' : 'ready';
}
