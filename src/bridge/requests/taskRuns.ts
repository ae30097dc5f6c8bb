// Runs of tasks: what happens in them, as it happens, and what a person can do meanwhile and afterwards.

import type { I18nMsg } from '../../base/texts/messages.ts';
import type { StartedRun } from './taskCommands.ts';
import type { HumanConfirmRequest, RunSpend, RunVerdict, TaskNodeState } from './tasks.ts';
import type { ToolCallRecord, Utterance } from './transcripts.ts';

interface OfRun {
  readonly runId: string;
}
/** Also a card of the run itself, which belongs to no step. */
interface OfCard extends OfRun {
  readonly nodeId: string;
}

export interface TaskRunRequests {
  /** Begins a new run at this step; what came before it counts as done. */
  WORKSPACE_TASK_RUN_RERUN: {
    asks: OfCard & {
      readonly workspaceId: string;
      readonly departmentId: string;
      readonly taskId: string;
      /** What is to change. */
      readonly message?: string;
    };
    gets: StartedRun;
  };
  WORKSPACE_TASK_RUN_CONFIRM: { asks: OfCard & CardReply; gets: CardAnswered };
  /** Somebody has begun to answer: the card no longer answers itself. */
  WORKSPACE_TASK_RUN_HOLD: {
    asks: OfCard & { readonly kind?: 'dependency' };
    gets: { readonly ok: boolean };
  };
  /** Sets up what a step lacks, or has it go on without. */
  WORKSPACE_TASK_RUN_SET_UP: {
    asks: OfCard & {
      readonly action: 'apply' | 'skip';
      /** By the form's keys. */
      readonly values?: Readonly<Record<string, string>>;
    };
    gets: { readonly ok: boolean; readonly error?: string; readonly stale?: true };
  };
  /** Takes back what a step of a finished run did to its files, or that step and all after it. */
  WORKSPACE_TASK_RUN_ROLLBACK: {
    asks: OfCard & { readonly mode: 'retry_node' | 'rerun_from'; readonly dryRun?: boolean };
    gets: RolledBack;
  };
  /**
   * What was said in a run, with what is being written now and the cards that wait for set-up. Of each step the newest lines,
   * or all of one.
   */
  WORKSPACE_TASK_RUN_TRANSCRIPT: { asks: OfRun & { readonly nodeId?: string }; gets: RunTranscript };
  /** What the run has made so far: results for people, and what only served to make them. */
  WORKSPACE_TASK_RUN_FILES: { asks: OfRun; gets: RunFiles };
  WORKSPACE_TASK_RUN_VERDICT_GET: {
    asks: OfRun;
    gets: { readonly verdict?: RunVerdict; readonly nodeVerdicts: Readonly<Record<string, NodeVerdict>> };
  };
}

export interface TaskRunPushes {
  /** To all windows. */
  WORKSPACE_TASK_RUN_EVENT: TaskRunEvent;
}

export interface CardReply {
  readonly approved: boolean;
  readonly reply?: string;
  readonly selectedOption?: string;
  /** Earlier steps that are to be done again. */
  readonly targetNodeIds?: readonly string[];
}

export interface CardAnswered {
  readonly ok: boolean;
  /** It was answered before, or its run is over. */
  readonly stale?: true;
}

export interface RolledBack {
  readonly ok: boolean;
  readonly error?: string;
  /** Paths within the run's folder. */
  readonly restored: readonly string[];
  /** Changed, but nobody can tell by which step. They stay as they are. */
  readonly unattributed: readonly string[];
  readonly unrestorable: readonly { readonly path: string; readonly reason: string }[];
}

export interface RunFiles {
  readonly deliverables: readonly RunFile[];
  readonly intermediates: readonly RunFile[];
}

export interface RunFile {
  /** Absolute. */
  readonly path: string;
  /** In bytes. */
  readonly size: number;
}

export interface RunTranscript {
  readonly utterances: readonly Utterance[];
  /** By step id, how many lines before them are left out. */
  readonly earlier: Readonly<Record<string, number>>;
  readonly dependencies: readonly DependencyRequest[];
}

/** By step id. */
export type NodeStates = Readonly<Record<string, TaskNodeState>>;

/** What happens in a run. `at` is in milliseconds since 1970. */
export type TaskRunEvent = OfRun & { readonly groupSessionId: string; readonly at?: number } & TaskRunNews;

interface OfNode {
  readonly nodeId: string;
  readonly nodeName?: string;
  readonly nodeStates?: NodeStates;
}

export type TaskRunNews =
  | { readonly kind: 'run-started' | 'run-completed'; readonly nodeStates: NodeStates }
  | { readonly kind: 'run-failed'; readonly nodeStates: NodeStates; readonly error: string }
  | {
      readonly kind: 'run-cancelled';
      readonly nodeStates: NodeStates;
      /** By the end of the application; otherwise somebody stopped it. */
      readonly interrupted?: boolean;
      readonly workspaceId?: string;
      readonly departmentId?: string;
      readonly taskId?: string;
      readonly taskName?: string;
    }
  | (OfNode & { readonly kind: 'node-entered' | 'node-completed' })
  | (OfNode & { readonly kind: 'node-failed'; readonly error: string })
  | (OfNode & { readonly kind: 'node-rerun'; readonly rerunReason: string; readonly rerunFeedback?: string })
  /** Somebody said something, or begins to: then it is empty, and its end comes under the same id. */
  | {
      readonly kind: 'utterance';
      readonly utterance: Utterance;
      readonly nodeId?: string;
      readonly nodeStates?: NodeStates;
    }
  | {
      readonly kind: 'utterance-delta';
      readonly nodeId?: string;
      readonly delta: UtteranceDelta;
      readonly nodeStates?: NodeStates;
    }
  | {
      readonly kind: 'utterance-dropped';
      readonly nodeId?: string;
      readonly delta: Pick<UtteranceDelta, 'utteranceId'>;
    }
  | (OfNode & { readonly kind: 'human-confirm-requested'; readonly humanConfirm: HumanConfirmRequest })
  | {
      readonly kind: 'human-confirm-held' | 'human-confirm-resolved' | 'dependency-resolved';
      readonly nodeId: string;
    }
  | (OfNode & {
      readonly kind: 'human-reminder';
      readonly reminder: {
        readonly kind: 'remind' | 'escalate';
        readonly escalateTo?: string;
        readonly question: string;
      };
    })
  | (OfNode & { readonly kind: 'dependency-requested'; readonly dependencyRequest: DependencyRequest })
  | (OfNode & { readonly kind: 'node-shared'; readonly sharing: StepSharing })
  | { readonly kind: 'run-verdict'; readonly runVerdict: RunVerdict }
  | { readonly kind: 'run-spend'; readonly spend: RunSpend }
  | { readonly kind: 'node-meter'; readonly nodeId: string; readonly meter: NodeMeter }
  | { readonly kind: 'node-verdict'; readonly nodeId: string; readonly nodeVerdict: NodeVerdict }
  | {
      readonly kind: 'governance-flag';
      readonly nodeId: string;
      readonly flag: { readonly code: string; readonly text: string };
    };

/** How the helpers of an employee come along who share its step. */
export interface StepSharing {
  /** At work at the moment. */
  readonly helpers: number;
  /** Parts of the work: all, and those that are done. */
  readonly shards: number;
  readonly done: number;
  readonly parts?: readonly {
    readonly label: string;
    readonly status: 'pending' | 'running' | 'completed' | 'failed';
    /** The tool that its helper uses, and on what. */
    readonly activity?: string;
  }[];
}

export interface UtteranceDelta {
  readonly utteranceId: string;
  /** The whole text. */
  readonly content?: string;
  /** Takes the place of all from `offset` on. */
  readonly text?: string;
  readonly offset?: number;
  /** Those that changed. */
  readonly toolCalls?: readonly ToolCallRecord[];
  readonly runtimeEvent?: { readonly kind: string; readonly at?: number; readonly [field: string]: unknown };
}

export interface NodeLimits {
  readonly steps: number;
  readonly tools: number;
  readonly machineMs: number;
}

/** What a step has used, and what it may. */
export interface NodeMeter extends NodeLimits {
  readonly limits: NodeLimits;
}

/** What the result of a step is worth. */
export interface NodeVerdict {
  readonly nodeId: string;
  readonly status:
    | 'passed'
    | 'passed_with_notes'
    | 'accepted_by_human'
    | 'skipped'
    | 'not_checked'
    | 'failed'
    | 'failed_advisory';
  /** How often it was looked at. */
  readonly attempts: number;
  readonly checkedAt: number;
  readonly criteria: readonly { readonly text: string; readonly met: boolean | 'partial'; readonly evidence: string }[];
  /** Requirements that it sees to. */
  readonly coveredItems: readonly string[];
  readonly missing: readonly string[];
  readonly offScope: readonly string[];
  /** It lost sight of what the whole is for. */
  readonly drift: boolean;
  readonly unusedInputs: readonly string[];
  /** What a person is to do. */
  readonly humanAction?: string;
  readonly notes?: readonly string[];
  /** The same, to be said in another language. */
  readonly notesI18n?: readonly I18nMsg[];
  /** Files that the step changed. */
  readonly files?: readonly string[];
  /** Nobody was there: it counts as accepted. */
  readonly unattended?: boolean;
}

/** What a step lacks. */
export interface DependencyRequest {
  readonly runId: string;
  readonly nodeId: string;
  readonly nodeName: string;
  readonly asks: readonly DependencyAskDto[];
  /** Of the form, as JSON schema; without properties when nothing is to be typed. */
  readonly schema: Readonly<Record<string, unknown>>;
  /** Why the last attempt failed. */
  readonly error?: string;
  readonly requestedAt: number;
  readonly autoReleaseAt?: number;
  readonly autoReleaseHeld?: boolean;
  readonly autoReleaseLabel?: string;
}

export interface DependencyAskDto {
  /** The requirement's. */
  readonly key: string;
  readonly kind: string;
  readonly title: string;
  readonly why: string;
  /** What to do, or where to get it. */
  readonly where?: string | undefined;
  readonly links?: readonly { readonly label: string; readonly url: string }[];
  /** Somebody has to sign in with this connector's service. */
  readonly oauthConnectorId?: string;
  /** Only a yes is wanted. */
  readonly confirm?: true;
}
