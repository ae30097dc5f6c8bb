// What the events of task runs and workflow runs mean for whoever watches from outside.

export interface RunKinds {
  readonly start: string;
  readonly success: string;
  readonly failure: string;
  /** After these the run is over; success and failure among them. */
  readonly terminal: ReadonlySet<string>;
  /** A step waits for a person. */
  readonly waiting: ReadonlySet<string>;
  /** A step goes on. */
  readonly active: ReadonlySet<string>;
}

export const TASK_RUN_KINDS: RunKinds = {
  start: 'run-started',
  success: 'run-completed',
  failure: 'run-failed',
  terminal: new Set(['run-completed', 'run-failed', 'run-cancelled']),
  waiting: new Set(['human-confirm-requested']),
  active: new Set(['human-confirm-resolved', 'node-completed', 'node-failed', 'node-rerun', 'utterance']),
};

export const WORKFLOW_RUN_KINDS: RunKinds = {
  start: 'run:started',
  success: 'run:completed',
  failure: 'run:failed',
  terminal: new Set(['run:completed', 'run:failed', 'run:cancelled']),
  waiting: new Set(['node:waiting_human']),
  active: new Set(['human-confirm-resolved', 'node:entered', 'node:completed', 'node:failed', 'node:rerun']),
};

/** Comes with every piece of text, so it says only that the run is alive. */
export const NODE_TOKEN = 'node:token';
