// What does a run's work: the engine only says which step is next. Hosts build the set and hand it in with each run.

import type { DynamicRunRecord, DynamicRunRequest, TokenUsage } from '../scale-out/dynamicRun.ts';
import type { RunVariables, WorkflowRunId } from './run.ts';

export interface WorkflowExecutors {
  llmCall(prompt: string, roleId: string | undefined, step: StepContext, model: string | undefined): Promise<string>;
  toolCall(toolName: string, input: Readonly<Record<string, unknown>>, step: RunningStep): Promise<unknown>;
  /** Settles as not approved once the signal aborts. */
  humanConfirm(question: string, context: ConfirmContext): Promise<boolean | HumanDecision>;
  /** Lets a person choose among the options of a reply; gives the reply to keep. After `park` a restart goes on from here. */
  choiceGate?(output: string, step: StepContext, park: () => Promise<void>): Promise<string>;
  /** Gives one of `nextIds`, or `BRANCH_JUDGE_END` where that is among them. */
  branchJudge(question: BranchQuestion): Promise<string>;
  multiAgent(team: AgentTeam): Promise<unknown>;
  /** A workflow with such a step can't start without it, nor without `delegate`. */
  collab?(options: CollabOptions): Promise<CollabResult>;
  delegate?(options: DelegateOptions): Promise<string>;
  tierModel?(tier: string): MaybeLater<string | undefined>;
  tierFallbackModel?(tier: string, failedModel: string | undefined): MaybeLater<string | undefined>;
  /** Whether what a "wait_until" step waits for has come. */
  checkWaitCondition?(config: Readonly<Record<string, unknown>>): MaybeLater<boolean>;

  /** Runs helpers of one employee side by side. Without it every employee works alone. */
  dynamicRun?(request: DynamicRunRequest): Promise<DynamicRunRecord>;
  scaleOutEnabled?(): boolean;
  helperSpec?(roleId: string | undefined): MaybeLater<{ readonly roleName: string; readonly persona: string }>;
  boardRead?(board: string): MaybeLater<Readonly<Record<string, unknown>>>;
  boardWrite?(board: string, key: string, text: string): MaybeLater<void>;
  boardDrop?(board: string): MaybeLater<void>;
}

type MaybeLater<Value> = Value | Promise<Value>;

/** The answer of a branch judge that ends this path. */
export const BRANCH_JUDGE_END = '__end__';

/** The step that an executor works for. */
export interface RunningStep {
  readonly runId: WorkflowRunId;
  readonly nodeId: string;
  readonly nodeName: string;
  /** Aborts when the run ends early. */
  readonly signal: AbortSignal;
  /** Only where the step writes outside: the same for every attempt at the same write. */
  readonly idempotencyKey?: string;
}

/** What an employee learns about its step, and may ask of the run meanwhile. */
export interface StepContext extends RunningStep {
  readonly roleId: string | undefined;
  readonly modelTier: string | undefined;
  readonly workflowName: string;
  /** Counted from 1. */
  readonly step: { readonly index: number; readonly total: number };
  readonly pipeline: readonly PipelineStep[];
  readonly prev: NeighbourStep | undefined;
  readonly next: FollowingStep | undefined;
  /** The steps whose results reach this one. */
  readonly upstream: readonly UpstreamSummary[];
  /** Finished steps of all. */
  readonly progress: { readonly done: number; readonly total: number };
  /** Files that the next steps may read. */
  recordHandoffFiles(files: readonly unknown[]): void;
  /** Asks a person in the middle of the step and waits for the answer. */
  waitForHumanInput?(request: HumanInputRequest): Promise<string>;
  /** Tools that an earlier attempt at this step already ran. */
  readonly executedTools?: readonly string[] | undefined;
  recordExecutedTools(tools: readonly string[]): void;
  /** The reply's data are wanted in this form; whoever can, hands them to `onStructuredOutput`. */
  readonly outputSchema?: Readonly<Record<string, unknown>> | undefined;
  onStructuredOutput?(value: unknown): void;
}

export interface PipelineStep {
  readonly idx: number;
  readonly name: string;
  readonly roleId: string | undefined;
  readonly status: 'done' | 'current' | 'pending';
}

export interface NeighbourStep {
  readonly nodeName: string;
  readonly roleId: string | undefined;
  readonly outputPreview: string;
}

export interface FollowingStep {
  readonly nodeName: string;
  readonly roleId: string | undefined;
  /** What the next step is asked to do. */
  readonly expectedInputHint: string;
}

export interface UpstreamSummary {
  readonly nodeId: string;
  readonly nodeName: string;
  readonly roleId: string | undefined;
  readonly deliverable?: string;
  readonly files: readonly string[];
  readonly summary: string;
  readonly truncated: boolean;
  readonly outputPreview: string;
}

export interface HumanInputRequest {
  readonly requestId?: string;
  readonly question: string;
  readonly detail?: string;
  readonly options?: readonly string[];
  readonly [field: string]: unknown;
}

export interface ConfirmContext {
  readonly runId: WorkflowRunId;
  readonly workflowId: string;
  readonly nodeId: string;
  readonly nodeName: string;
  readonly inputSnapshot: Readonly<RunVariables>;
  readonly approveLabel: string | undefined;
  readonly rejectLabel: string | undefined;
  readonly approveEffect: string | undefined;
  readonly rejectEffect: string | undefined;
  readonly signal: AbortSignal;
  readonly requestId?: string;
  readonly detail?: string;
  readonly options?: readonly string[];
  readonly requireComment?: boolean;
}

/** What a person decided. A plain `true` or `false` says `approved` alone. */
export interface HumanDecision {
  readonly approved: boolean;
  readonly reply?: string | undefined;
  readonly selectedOption?: string | undefined;
  /** Milliseconds since 1970. */
  readonly respondedAt?: number | undefined;
  /** Earlier steps that are to be done again. */
  readonly targetNodeIds?: readonly string[] | undefined;
  /** Nobody answered: the card's default was taken. */
  readonly unattended?: boolean | undefined;
}

export interface BranchQuestion {
  readonly nodeId: string;
  readonly criteria: string;
  readonly roleId: string | undefined;
  readonly nextIds: readonly string[];
  readonly signal: AbortSignal;
}

export interface AgentTeam {
  readonly mode: string;
  readonly roleIds: readonly string[];
  readonly input: Readonly<Record<string, unknown>>;
  readonly maxConcurrency: number | undefined;
  readonly step: RunningStep;
}

/** The step's settings, with the run's variables filled in. */
export interface CollabOptions {
  readonly nodeId: string;
  readonly signal: AbortSignal;
  readonly [setting: string]: unknown;
}

export interface CollabResult {
  readonly finalOutput: string;
  readonly successCount: number;
  readonly errorCount: number;
  readonly raw: unknown;
}

export interface DelegateOptions {
  readonly goal: string;
  readonly role: string | undefined;
  readonly model: string | undefined;
  readonly toolsets: readonly string[] | undefined;
  readonly picked: { readonly connectorIds?: readonly string[]; readonly skillIds?: readonly string[] } | undefined;
  readonly nodeId: string;
  readonly signal: AbortSignal;
}

export type RerunReason = 'interject' | 'redo' | 'human_revision';

/** What executors say with an error, as properties of its own. */
export interface ErrorMarks {
  /** Do the step again instead of failing it. */
  readonly __workflowRerun?: boolean;
  /** "interject" when absent. */
  readonly __workflowRerunReason?: RerunReason;
  /** What the next attempt must follow. */
  readonly __workflowFeedback?: string;
  /** Neither another model nor another attempt would help. */
  readonly __workflowNoRetry?: boolean;
  /** What helpers had spent until they failed. */
  readonly __dynamicUsage?: TokenUsage;
}

export const marksOf = (error: unknown): ErrorMarks => (typeof error === 'object' && error !== null ? error : {});

/** Asks the engine to do the step again, following `feedback`. */
export const rerunError = (reason: RerunReason, feedback: string, message: string = reason): Error & ErrorMarks =>
  Object.assign(new Error(message), {
    __workflowRerun: true,
    __workflowRerunReason: reason,
    __workflowFeedback: feedback,
  });

/** One write to an outside system, by its effect key. */
export interface SideEffectRecord {
  readonly effectKey: string;
  /** The process, or the workflow where there is none. */
  readonly workflowId: string;
  readonly nodeId: string;
  readonly businessKey: string;
  readonly runId: WorkflowRunId;
  /** "started" and nothing after it: whether it was written is unknown. */
  readonly status: 'started' | 'succeeded' | 'failed';
  readonly updatedAt: number;
  /** The step's result. */
  readonly receipt?: unknown;
  readonly error?: string;
}

/** A record is on disk before `put` ends. */
export interface SideEffectLedger {
  get(effectKey: string): MaybeLater<SideEffectRecord | undefined>;
  put(record: SideEffectRecord): MaybeLater<void>;
}
