// The tasks of workspaces, as pages show them.

import type { I18nMsg } from '../../base/texts/messages.ts';

export interface TaskRequests {
  /**
   * All workspaces with what lists show of their tasks: all, or the last changed ones whose name holds these words, or those
   * of one chain.
   */
  WORKSPACE_TREE_SUMMARY: {
    asks: { readonly words?: string; readonly limit?: number; readonly chainId?: string };
    gets: readonly WorkspaceSummary[];
  };
  /** One task with its newest runs. Any of its ids finds it. */
  WORKSPACE_TASK_GET: { asks: TaskQuery; gets: FoundTask | MissingTask };
}

export interface WorkspaceSummary {
  readonly id: string;
  readonly name: string;
  readonly departments: readonly DepartmentSummary[];
}

export interface DepartmentSummary {
  readonly id: string;
  readonly name: string;
  readonly description: string;
  readonly tasks: readonly TaskSummary[];
  readonly templates: readonly { readonly id: string; readonly name: string }[];
}

/** What lists show of a task. */
export interface TaskSummary {
  readonly id: string;
  readonly name: string;
  readonly departmentId: string;
  readonly chain?: TaskChain;
  readonly chainCronMembers?: readonly ChainJob[];
  readonly origin?: TaskOrigin;
  readonly workFolderId?: string;
  readonly groupSessionId: string;
  readonly members: readonly string[];
  /** Milliseconds since 1970, as all times here. */
  readonly createdAt: number;
  readonly updatedAt: number;
  readonly publishedProcess?: PublishedProcessSummary;
  /** Only damaged or very old tasks have none. */
  readonly workflowDef?: WorkflowSummary;
  /** Those in the archive too. */
  readonly runCount: number;
  /** The last ones, and each that asks somebody; oldest first. */
  readonly runs: readonly RunSummary[];
}

export interface PublishedProcessSummary {
  readonly id: string;
  readonly version: string;
  readonly publishedAt: number;
  /** The task's steps have changed since. */
  readonly outdated: boolean;
}

export interface WorkflowSummary {
  readonly id: string;
  readonly name: string;
  /** Its beginning. */
  readonly description: string;
  readonly origin?: Readonly<Record<string, unknown>>;
  readonly authority?: Readonly<Record<string, unknown>>;
  readonly nodes: readonly StepSummary[];
}

export interface StepSummary {
  readonly id: string;
  readonly type: string;
  readonly name?: string;
  readonly next: readonly string[];
  readonly config?: {
    readonly roleId?: string;
    /** The project manager sums up what the others have made. */
    readonly isSystemPmo?: boolean;
  };
}

export interface RunSummary {
  readonly runId: string;
  readonly status: TaskRunStatus;
  readonly startedAt: number;
  readonly finishedAt?: number;
  /** The application ended while it ran. */
  readonly interrupted?: boolean;
  /** It goes on by itself soon after a start. */
  readonly autoResumePending?: boolean | 'begun';
  /** By step. */
  readonly nodeStates: Readonly<Record<string, TaskNodeState>>;
  readonly pendingHumanConfirm?: HumanConfirmRequest;
  readonly pendingHumanConfirms?: readonly HumanConfirmRequest[];
  readonly verdict?: RunVerdict;
  readonly spend?: RunSpend;
  /** Only of a failed run, as `error`. */
  readonly nodeErrors?: Readonly<Record<string, string>>;
  readonly error?: string;
}

/** Absent ids match nothing; without any, there is no task to find. */
export interface TaskQuery {
  readonly workspaceId?: string;
  readonly departmentId?: string;
  readonly taskId?: string;
  readonly groupSessionId?: string;
  readonly runId?: string;
  /** A page of its runs, counted from the newest, in place of the newest ones. */
  readonly runs?: { readonly offset?: number; readonly limit?: number };
}

export interface FoundTask {
  readonly workspaceId: string;
  readonly departmentId: string;
  readonly workspaceName: string;
  readonly departmentName: string;
  readonly task: TaskDetail;
}

export interface MissingTask {
  readonly missing: 'workspace' | 'department' | 'task';
}

interface RunRequest {
  /** As employees get it. */
  readonly triggerMessage: string;
  /** The user's own words, where that holds more. */
  readonly said?: string;
}

export interface TaskDetail extends Omit<TaskSummary, 'workflowDef' | 'runs' | 'publishedProcess'> {
  readonly workflowDef?: Omit<WorkflowSummary, 'description'> & { readonly description?: string };
  readonly runs: readonly (RunSummary & RunRequest)[];
}

/** "pending" until it begins. */
export type TaskRunStatus = 'pending' | 'running' | 'success' | 'failed' | 'cancelled';
/** "cancelled": it was stopped, or broken off. */
export type TaskNodeState = 'pending' | 'running' | 'done' | 'failed' | 'cancelled';

/** Who made a task. */
export interface TaskOrigin {
  /** For example "expert-team". */
  readonly kind?: string;
  /** The page that its chat opens. */
  readonly route?: string;
  readonly [field: string]: unknown;
}

/** A task's or a scheduled job's place in a chain of tasks that follow each other. */
export interface TaskChain {
  /** The same for all its stages. */
  readonly id: string;
  readonly title: string;
  /** Counted from 0. */
  readonly index: number;
  readonly total: number;
  /** "cron" are scheduled jobs. */
  readonly kind: 'super' | 'cron';
  /** Ids of the tasks that come before. */
  readonly dependsOn?: readonly string[];
  /** A person starts this stage. */
  readonly manualStart?: boolean;
  /** Of a job, as `autoEnable`. */
  readonly cronJobId?: string;
  /** The job is switched on once these tasks are done. */
  readonly autoEnable?: {
    readonly afterTaskIds: readonly string[];
    readonly enabled: boolean;
    readonly enabledAt?: number;
    readonly error?: string;
  };
  /** When the round began that is under way. */
  readonly roundAt?: number;
}

export interface ChainJob {
  readonly name: string;
  /** In words. */
  readonly schedule: string;
  readonly cron: string;
  readonly chain: TaskChain;
}

/** A card that asks a person to confirm, choose or reply. */
export interface HumanConfirmRequest {
  /** The step that asks; "#" and a number follow when it asks several things. */
  readonly nodeId: string;
  readonly question: string;
  readonly detail?: string;
  readonly options?: readonly string[];
  readonly choices?: readonly {
    readonly label: string;
    readonly title?: string;
    readonly summary?: string;
    readonly recommended?: boolean;
  }[];
  readonly source?: string;
  readonly approveLabel?: string;
  readonly rejectLabel?: string;
  readonly approveEffect?: string;
  readonly rejectEffect?: string;
  /** Whoever approves has to write something. */
  readonly requireComment?: boolean;
  /** What counts when nobody answers. */
  readonly unattended?: {
    readonly approved?: boolean;
    readonly selectedOption?: string;
    readonly reply?: string;
    readonly label?: string;
    readonly action?: string;
    /** It waits for a person, however long. */
    readonly manual?: boolean;
  };
  readonly autoReleaseAt?: number;
  readonly autoReleaseLabel?: string;
  /** Somebody is about to answer. */
  readonly autoReleaseHeld?: boolean;
  /** The application ended while it waited: the answer goes on from there. */
  readonly parked?: boolean;
}

/** What the finished run is worth. */
export interface RunVerdict {
  readonly overall: 'qualified' | 'unqualified' | 'not_applicable' | 'pending';
  /** Whether it reached what was asked. Older runs may lack these. */
  readonly goal?: VerdictGate;
  /** Whether it kept to what it may. */
  readonly process?: VerdictGate;
  /** Whether its data and files are right. */
  readonly quality?: VerdictGate;
  /** Steps that are worth doing again. */
  readonly suggestedRedoNodeIds?: readonly string[];
  /** Milliseconds since 1970. */
  readonly computedAt?: number;
  /** What the user thinks of it. */
  readonly userAcceptance?: 'passed' | 'rejected';
}

export interface VerdictGate {
  readonly pass: boolean;
  readonly summary: string;
  /** The same, to be said in another language. */
  readonly summaryI18n?: readonly I18nMsg[];
  readonly details: readonly GateDetail[];
}

export interface GateDetail {
  readonly text: string;
  readonly textI18n?: readonly I18nMsg[];
  readonly nodeId?: string;
}

/** In Orvel; 0 is no limit. */
export interface RunSpend {
  readonly limitOrvel: number;
  readonly usedOrvel: number;
  readonly grants: number;
}
