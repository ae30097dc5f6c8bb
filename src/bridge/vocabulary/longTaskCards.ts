// What a person can answer when a run of a task stops and asks: on its cards, in the main process and in the chat.

export type GovernanceCard = keyof typeof GOVERNANCE_CONFIRM_OPTIONS;
export type GovernanceOption = (typeof GOVERNANCE_CONFIRM_OPTIONS)[GovernanceCard][number];

/** By what made it stop, in the order in which they are offered. */
export const GOVERNANCE_CONFIRM_OPTIONS = {
  /** A step still isn't good enough after its revisions: take it, have it revised by the person's words, do it anew, end. */
  acceptance_failed: ['accept', 'revise', 'retry_node', 'stop'],
  /** A step has used what it may: allow as much again, go on as the person says, finish with what is there, end the step. */
  breaker: ['grant', 'instruct', 'finish', 'stop_node'],
  /** The run has used its time. */
  breaker_run: ['grant', 'stop_run'],
  /** The run has cost what it may. */
  breaker_spend: ['grant', 'stop_run'],
  /** A step before this one was skipped: skip this one too, or do it. */
  upstream_skipped: ['skip', 'run'],
} as const;

/** Whether the option counts as a yes. */
export const GOVERNANCE_OPTION_APPROVES: Readonly<Record<GovernanceOption, boolean>> = {
  accept: true,
  revise: false,
  retry_node: false,
  stop: false,
  grant: true,
  instruct: true,
  finish: true,
  stop_node: false,
  stop_run: false,
  skip: true,
  run: false,
};

/** The run's own cards belong to no step. */
export const RUN_BREAKER_NODE_ID = '__run_budget__';
export const RUN_SPEND_NODE_ID = '__run_spend__';
