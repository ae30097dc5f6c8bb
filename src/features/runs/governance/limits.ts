// How far a step may go before somebody is asked, and how much of what it did is kept, checked and shown. Times are in
// milliseconds, texts in characters.

const MINUTE = 60_000;
const MB = 1024 * 1024;

/** Of one turn. */
export const NODE_MAX_STEPS = 40;
/** Of one attempt at a step, as its time. */
export const NODE_MAX_TOOL_CALLS = 80;
export const NODE_MAX_MACHINE_MS = 60 * MINUTE;
/** The employee is told to finish at the limit, and stopped this much later. */
export const NODE_TOOL_CALLS_GRACE = 8;
export const NODE_TIME_GRACE_MS = 5 * MINUTE;
/** A run may take as much for each of its steps. */
export const RUN_BUDGET_PER_NODE_MS = 60 * MINUTE;

/** What the judge of a step gets to read, in all and of each part. */
export const ACCEPTANCE_EVIDENCE_MAX_CHARS = 42_000;
export const ACCEPTANCE_REQUEST_MAX_CHARS = 6000;
export const ACCEPTANCE_OUTPUT_MAX_CHARS = 8000;
export const ACCEPTANCE_FILE_HEAD_CHARS = 2000;
export const ACCEPTANCE_DELIVERABLE_CHARS = 8000;
export const ACCEPTANCE_SCRIPT_HEAD_CHARS = 600;
/** Of each sheet. */
export const ACCEPTANCE_TABLE_ROWS = 6;
/** Less than this is no result. */
export const ABNORMAL_OUTPUT_MIN_CHARS = 200;
/** Files that a verdict names. */
export const VERDICT_FILES_MAX = 50;

/** Calls in a row, or failed ones, with tools that the step wasn't planned with. */
export const OFF_PLAN_STREAK = 3;
export const OFF_PLAN_FAILS = 2;
export const REMINDER_MAX_PER_REASON = 2;
/** A tool that failed so often: the employee is told to take another one, then to do it in a simpler way. */
export const DEGRADE_ALT_TOOL_AT = 2;
export const DEGRADE_SIMPLIFY_AT = 3;

export const TOOL_MEMORY_MAX_ENTRIES = 500;
export const TOOL_MEMORY_SUMMARY_CHARS = 500;
/** The web changes. */
export const WEB_RESULT_TTL_MS = 30 * MINUTE;
/** Earlier results that a step is told of. */
export const ANCHOR_PRIOR_RESULTS_MAX = 20;
export const GOV_FLAGS_MAX = 500;

export const SNAPSHOT_MAX_FILE_BYTES = 50 * MB;
export const SNAPSHOT_MAX_TOTAL_BYTES = 500 * MB;

/** What a qualified run may have of each. */
export const GATE_DUPLICATE_CALL_MAX_RATIO = 0.1;
export const GATE_OVERREACH_MAX = 0;
export const GATE_INFO_LOSS_MAX = 0;

/** Failures that pass by themselves. */
export const TRANSIENT_RETRY_MAX = 3;
export const TRANSIENT_BACKOFF_MS = 15_000;
