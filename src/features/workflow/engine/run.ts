// The record of one run of a workflow: saved whole after each finished step, and all that a later attempt needs.

import type { WorkflowNode } from '../document/definition.ts';

export type WorkflowRunId = `wfrun_${string}`;
/** "pending" is what hosts show before the engine has the run. */
export type RunStatus = 'pending' | 'running' | 'waiting_human' | 'success' | 'failed' | 'cancelled';

/**
 * One flat map for each run, shared by all its steps: the inputs, each step's `node_<id>_result` and `outputKey`. Names
 * that begin with two underscores are bookkeeping.
 */
export type RunVariables = Record<string, unknown>;

export interface Checkpoint {
  readonly variables: Readonly<RunVariables>;
  /** In the order in which they finished. */
  readonly completedNodes: readonly string[];
}

export interface WorkflowRun {
  readonly id: WorkflowRunId;
  readonly workflowId: string;
  status: RunStatus;
  /** Milliseconds since 1970, as `completedAt`. */
  readonly startedAt: number;
  completedAt?: number | undefined;
  /** Why it failed or was cancelled. */
  error?: string | undefined;
  /** Entered last; after a failure, the step that failed. */
  currentNodeId?: string | undefined;
  readonly idempotencyKey: string;
  /** The run that this one does again, and from which step on. */
  readonly rerunOf?: { readonly runId: string; readonly nodeId?: string } | undefined;
  /** Stores may list runs without it. */
  checkpoint?: Checkpoint | undefined;
  /** The application was closed while it ran. */
  interrupted?: boolean | undefined;
}

export const isOver = ({ status }: Pick<WorkflowRun, 'status'>): boolean =>
  status === 'success' || status === 'failed' || status === 'cancelled';

/** Names of the variables that the engine and its hosts keep for themselves. */
export const VARIABLE = {
  userMessage: '__userMessage',
  /** Variable names that hold outside data, each with its source. */
  external: '__external',
  interjections: '__run_interjections',
  revisions: '__human_revision_by_node',
  revisionHistory: '__human_revision_history',
  handoffFiles: '__node_handoff_files',
  choiceGate: '__choice_gate',
  agentQuestions: '__agent_human_input',
  executedTools: '__node_executed_tools',
  /** What helpers of unfinished steps had reached. */
  scaleOut: '__scale_out',
  governance: '__gov',
  workingDirectory: '__workflowWorkingDirectory',
} as const;

type Suffix = 'result' | 'data' | 'shards' | 'human_reply' | 'task_human_replies' | 'choice' | 'last_rejection';

/** The name of a variable that belongs to one step. */
export const nodeVariable = (node: Pick<WorkflowNode, 'id'>, suffix: Suffix): string => `node_${node.id}_${suffix}`;
export const branchChoiceKey = (node: Pick<WorkflowNode, 'id'>): string => `__branch_${node.id}_next`;
