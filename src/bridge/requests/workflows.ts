// Workflows that are being written. Those that people keep are in `ownWorkflows.ts`.

import type { TasksFromGoal } from './taskCommands.ts';

export interface WorkflowRequests {
  /** Writes a workflow for what somebody wants done. It isn't stored. Stopped, it fails with "GENERATION_CANCELLED". */
  WORKFLOW_GENERATE: {
    asks: { readonly requirement: string; readonly mode?: WorkflowMode };
    gets: DraftedWorkflow;
  };
  /** Adds words to a generation: it starts again with them, or takes them too late. */
  WORKFLOW_GENERATE_INTERJECT: {
    asks: { readonly generationId: string; readonly message: string };
    gets: { readonly ok: false } | { readonly ok: true; readonly mode: 'restart' | 'append' };
  };
  WORKFLOW_GENERATE_CANCEL: { asks: { readonly generationId: string }; gets: { readonly ok: boolean } };
  /** What would keep a workflow from running, each with a way out. */
  WORKFLOW_PREFLIGHT: { asks: { readonly workflow: DraftedWorkflow }; gets: PreflightResult };
  /** Asks where to save all that helps to understand a run, also one of a task. It holds no secrets. */
  WORKFLOW_RUN_EXPORT_DIAG: {
    asks: { readonly runId: string };
    gets:
      | { readonly ok: true; readonly filePath: string; readonly bytes: number }
      | { readonly ok: false; readonly canceled: true };
  };
}

export interface WorkflowPushes {
  /** To the window that asked. The first comes at once and names the generation. */
  WORKFLOW_GENERATE_PROGRESS: GenerationProgress;
  /** To all windows, while tasks are made of a goal. */
  CONVERSATION_HANDOFF_STAGE: HandoffStage;
}

export type HandoffStage = { readonly generationId: string; readonly goal: string } & (
  | ({ readonly stage: 'design' } & Required<Pick<GenerationProgress, 'chars' | 'preview' | 'task'>>)
  | { readonly stage: 'created'; readonly made: TasksFromGoal }
  | { readonly stage: 'failed'; readonly error: string }
  | { readonly stage: 'cancelled' }
);

/** "standard" keeps the work on this computer; otherwise the machines of the team share it. */
export type WorkflowMode = 'standard' | 'cluster';

export interface GenerationProgress {
  readonly generationId: string;
  /** Written so far. */
  readonly chars: number;
  readonly preview?: WorkflowPreview;
  /** Of several that a goal becomes, the one that is being written; from 0. */
  readonly task?: number;
  /** It begins anew, with what somebody added. */
  readonly regenerating?: true;
  /** What the goal demands is being read, or compared with the steps. */
  readonly requirements?: RequirementProgress;
}

/** How far the work on a checklist has come. */
export interface RequirementProgress {
  readonly stage: 'extract' | 'merge' | 'coverage';
  readonly done?: number;
  readonly total?: number;
}

/** What can be seen of a workflow while a model writes it. */
export interface WorkflowPreview {
  readonly name?: string;
  readonly description?: string;
  readonly nodes: readonly PreviewNode[];
}

export interface PreviewNode {
  readonly id: string;
  readonly type: string;
  readonly name: string;
  readonly roleId?: string;
  readonly deliverable?: string;
  readonly autoScaleOut?: true;
  readonly modelTier?: string;
  readonly next?: readonly string[];
}

/** A whole workflow, as far as pages read it. They give it back as it is. */
export interface DraftedWorkflow {
  readonly id: string;
  readonly name: string;
  readonly description?: string;
  readonly nodes: readonly DraftedStep[];
}

export interface DraftedStep {
  readonly id: string;
  readonly type: string;
  readonly name?: string;
  readonly next: readonly string[];
  readonly config?: {
    readonly roleId?: string;
    readonly goal?: string;
    readonly deliverable?: string;
    readonly question?: string;
    readonly isSystemPmo?: boolean;
  };
}

export interface WorkflowIssue {
  readonly code: string;
  readonly category: string;
  /** Absent when it concerns the whole workflow. */
  readonly nodeId?: string;
  readonly message: string;
  readonly fix: string;
}

export interface PreflightResult {
  readonly ok: boolean;
  readonly seatCap: number;
  /** The employees that the workflow needs. */
  readonly headcount: readonly string[];
  readonly errors: readonly WorkflowIssue[];
  readonly warnings: readonly WorkflowIssue[];
  /** With the work on fewer employees it would pass. */
  readonly canMergeRoles: boolean;
}
