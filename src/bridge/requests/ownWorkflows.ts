// The account's own workflows, which people keep and run again and again, and their runs.

import type { CardAnswered, CardReply, RunFile, StepSharing } from './taskRuns.ts';
import type { HumanConfirmRequest, TaskNodeState } from './tasks.ts';
import type { ToolCallRecord } from './transcripts.ts';
import type { DraftedWorkflow } from './workflows.ts';

interface OfRun {
  readonly runId: string;
}

export interface OwnWorkflowRequests {
  /** The last changed first. */
  WORKFLOW_LIST: { gets: readonly OwnWorkflowSummary[] };
  WORKFLOW_GET: { asks: { readonly workflowId: string }; gets: OwnWorkflow | null };
  /** Takes the place of the one with its id, or is added. Refused as long as it couldn't run. */
  WORKFLOW_SAVE: { asks: DraftedWorkflow; gets: OwnWorkflow };
  /** Its runs are stopped; what they made stays. */
  WORKFLOW_REMOVE: { asks: { readonly workflowId: string }; gets: { readonly ok: true } };
  WORKFLOW_START: {
    asks: {
      readonly workflowId: string;
      /** By the keys of its inputs; "input" is what people want this time. */
      readonly input?: Readonly<Record<string, string>>;
      /** Goes through all steps without doing anything. */
      readonly dryRun?: boolean;
      /** Of what it would cost: the real cost is compared with it. */
      readonly estimateId?: string;
    };
    gets: OwnRun;
  };
  /** Goes on at the step that failed or was broken off; what came before it counts as done. */
  WORKFLOW_RETRY: { asks: OfRun; gets: OwnRun };
  WORKFLOW_CANCEL: { asks: OfRun; gets: { readonly ok: boolean } };
  /** Adds words for those at work and all later steps. Refused while nobody could take them. */
  WORKFLOW_INTERJECT: {
    asks: OfRun & { readonly message: string };
    gets: { readonly ok: false } | { readonly ok: true; readonly mode: 'steer' | 'queued' };
  };
  /** `nodeId` is that of the card. */
  WORKFLOW_CONFIRM: { asks: OfRun & CardReply & { readonly nodeId: string }; gets: CardAnswered };
  /** Somebody has looked what became of a write that was broken off. */
  WORKFLOW_SIDE_EFFECT_SETTLE: {
    asks: { readonly effectKey: string; readonly outcome: 'succeeded' | 'failed'; readonly note?: string };
    gets: { readonly ok: true };
  };
  WORKFLOW_RUN_GET: { asks: OfRun; gets: OwnRun | null };
  /** Newest first: 100, or as many as `limit` says. */
  WORKFLOW_RUN_LIST: {
    asks: { readonly workflowId?: string; readonly limit?: number };
    gets: readonly OwnRunSummary[];
  };
  /** The project manager sums up what the steps have made. */
  WORKFLOW_PM_REVIEW: {
    asks: { readonly results: string; readonly instruction?: string; readonly priorSummary?: string };
    gets: { readonly summary: string };
  };
}

export interface OwnWorkflowPushes {
  /** To all windows. */
  WORKFLOW_EVENT: WorkflowRunEvent;
}

export interface OwnWorkflowSummary {
  readonly id: string;
  readonly name: string;
  readonly description?: string | undefined;
  /** Milliseconds since 1970, as all times here. */
  readonly updatedAt: number;
  /** The newest. */
  readonly run?: OwnRunSummary | undefined;
}

export interface OwnWorkflow extends DraftedWorkflow {
  readonly updatedAt?: number;
  /** What people are asked before a run. */
  readonly inputs?: readonly WorkflowInputField[];
}

export interface WorkflowInputField {
  readonly key: string;
  readonly label?: string;
  readonly defaultValue?: unknown;
}

export interface OwnRunSummary {
  readonly id: string;
  readonly workflowId: string;
  readonly status: 'pending' | 'running' | 'waiting_human' | 'success' | 'failed' | 'cancelled';
  readonly startedAt: number;
  readonly completedAt?: number | undefined;
  /** The end of the application broke it off. */
  readonly interrupted?: boolean | undefined;
}

export interface OwnRun extends OwnRunSummary {
  readonly error?: string | undefined;
  /** What people wanted this time. */
  readonly request: string;
  readonly isDryRun: boolean;
  /** Where its steps work; files that they name without a folder lie there. */
  readonly folder?: string | undefined;
  /** By id; steps that haven't begun are absent. */
  readonly steps: Readonly<Record<string, OwnStep>>;
  readonly cards: readonly HumanConfirmRequest[];
  /** Its results. */
  readonly files: readonly RunFile[];
  /** A person has to look what became of them before it can go on. */
  readonly brokenWrites: readonly BrokenWrite[];
}

export interface OwnStep {
  readonly state: TaskNodeState;
  /** What came of it, or as much as is written. */
  readonly text: string;
  readonly toolCalls?: readonly ToolCallRecord[] | undefined;
  readonly error?: string | undefined;
  readonly usage?: StepUsage | undefined;
  /** Where helpers of its employee share it. */
  readonly sharing?: StepSharing | undefined;
}

export interface StepUsage {
  readonly tokensIn: number;
  readonly tokensOut: number;
  readonly costCny: number;
  readonly cacheReadTokens?: number | undefined;
  readonly durationMs: number;
}

/** A write to a system outside that began and has no end. */
export interface BrokenWrite {
  readonly effectKey: string;
  readonly nodeId: string;
  /** Names what was to be written, such as an order. */
  readonly businessKey: string;
  readonly updatedAt: number;
}

/** What happens in a run. `kind` is the engine's word, or "node:token", "human-confirm-resolved" or "node:dispatched". */
export interface WorkflowRunEvent extends OfRun {
  readonly kind: string;
  readonly workflowId: string;
  readonly at: number;
  readonly taskName?: string | undefined;
  readonly nodeId?: string | undefined;
  readonly nodeName?: string | undefined;
  readonly error?: string | undefined;
  readonly interrupted?: boolean | undefined;
  /** Of "node:token": what was written since the last one. */
  readonly delta?: string | undefined;
  readonly result?: unknown;
  readonly usage?: StepUsage | undefined;
  readonly [field: string]: unknown;
}
