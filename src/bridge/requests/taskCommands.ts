// What people do with workspaces, departments, templates and tasks. Departments and tasks are found by their ids alone.

import type { TaskDetail, WorkflowSummary } from './tasks.ts';

/** Where a task stands among all workspaces. */
interface TaskPlace {
  readonly workspaceId: string;
  readonly departmentId: string;
  readonly taskId: string;
}

export interface TaskCommandRequests {
  WORKSPACE_CREATE: { asks: { readonly name: string }; gets: { readonly id: string } };
  /** Without a workspace it joins the first one, which is made when there is none. */
  WORKSPACE_DEPARTMENT_CREATE: {
    asks: { readonly workspaceId?: string; readonly name: string; readonly description?: string };
    gets: { readonly id: string };
  };
  WORKSPACE_DEPARTMENT_UPDATE: {
    asks: { readonly departmentId: string; readonly name?: string; readonly description?: string };
    gets: { readonly id: string };
  };
  /** With its tasks, all that belongs to them, and its templates. */
  WORKSPACE_DEPARTMENT_DELETE: { asks: { readonly departmentId: string }; gets: DeletedTasks };
  WORKSPACE_TEMPLATE_LIST: { asks: { readonly departmentId: string }; gets: readonly TemplateSummary[] };
  WORKSPACE_TEMPLATE_SAVE: { asks: { readonly taskId: string; readonly name: string }; gets: TemplateSummary };
  WORKSPACE_TEMPLATE_DELETE: {
    asks: { readonly departmentId: string; readonly templateId: string };
    gets: { readonly ok: boolean };
  };
  /** All tasks that follow each other, and the scheduled jobs that were planned with them. */
  WORKSPACE_CHAIN_DELETE: { asks: { readonly chainId: string }; gets: DeletedChain };

  /** Without a department it joins the first one, which is made when there is none. */
  WORKSPACE_TASK_CREATE: {
    asks: {
      readonly departmentId?: string;
      readonly name: string;
      /** What it is to reach. */
      readonly description?: string;
      readonly members?: readonly string[];
    };
    gets: CreatedTask;
  };
  WORKSPACE_TASK_CREATE_FROM_TEMPLATE: {
    asks: Omit<TaskPlace, 'taskId'> & { readonly name: string; readonly templateId: string };
    gets: CreatedTask;
  };
  /**
   * Plans the tasks that a goal needs and makes them, with their checklists. `generationId` is new: by it words are added and
   * the planning is stopped, as with WORKFLOW_GENERATE. Stopped, it fails with "GENERATION_CANCELLED" and nothing is made.
   */
  WORKSPACE_TASK_CREATE_FROM_GOAL: {
    asks: {
      readonly goal: string;
      /** What was added to it before; the last word counts. */
      readonly additions?: readonly string[];
      readonly generationId: string;
      /** Without one that is there, they join the first one. */
      readonly departmentId?: string;
      /** Plans anew what was planned before for the same goal. */
      readonly regenerate?: boolean;
    };
    gets: TasksFromGoal;
  };
  WORKSPACE_TASK_RENAME: { asks: { readonly taskId: string; readonly name: string }; gets: { readonly name: string } };
  /** Into another department, of any workspace. */
  WORKSPACE_TASK_MOVE: {
    asks: { readonly taskId: string; readonly departmentId: string };
    gets: { readonly ok: true };
  };
  /** With its chat, its runs and its scheduled jobs. Results that it wrote for the user stay. */
  WORKSPACE_TASK_DELETE: { asks: { readonly taskId: string }; gets: DeletedTasks };
  /** As if it had never run. A run that is under way goes on. */
  WORKSPACE_TASK_RESET: { asks: { readonly taskId: string }; gets: { readonly ok: true } };
  /** How its steps may be split among helpers. */
  WORKSPACE_TASK_MODE_SET: {
    asks: { readonly taskId: string; readonly agentMode: 'single' | 'multi' | 'auto' };
    gets: { readonly ok: true };
  };
  WORKSPACE_TASK_WORKFLOW_SET: {
    asks: {
      readonly taskId: string;
      /** A whole workflow. */
      readonly workflowDef: WorkflowSummary;
      readonly members: readonly string[];
      /** Its runs were those of another workflow. */
      readonly clearRuns?: boolean;
    };
    /** What became of the task's checklist: "cleared" when no model could tell which step sees to which item. */
    gets: { readonly checklist: 'none' | 'rechecked' | 'cleared' };
  };
  WORKSPACE_TASK_RUN_START: {
    asks: TaskPlace & { readonly triggerMessage: string; readonly requestId?: string };
    gets: StartedRun;
  };
  /** Makes a verified process of its workflow, for other cases too. */
  WORKSPACE_TASK_PROMOTE_PROCESS: {
    asks: TaskPlace;
    gets: { readonly ok: true; readonly processId: string; readonly version: string };
  };
}

export interface TemplateSummary {
  readonly id: string;
  readonly name: string;
}

export interface StartedRun {
  readonly runId: string;
  readonly groupSessionId: string;
}

export interface CreatedTask extends TaskDetail {
  /** Its chat; empty when none could be made. */
  readonly conversationId: string;
}

export interface TasksFromGoal {
  /** In the order in which they are to be done. */
  readonly tasks: readonly CreatedTask[];
  readonly requirementsSummary: RequirementsSummary;
  /** The same goal was planned before, and that plan served again. */
  readonly isRepeated: boolean;
}

/** Numbers over all tasks of a goal. */
export interface RequirementsSummary {
  readonly itemCount: number;
  /** Items that no step sees to. */
  readonly uncovered: number;
  readonly omittedSections: number;
}

export interface DeletedTasks {
  /** Ids of the tasks. */
  readonly removed: readonly string[];
  readonly stoppedRunIds: readonly string[];
  readonly deletedCronJobs: readonly string[];
  readonly deletedConversationIds: readonly string[];
}

export interface DeletedChain extends Omit<DeletedTasks, 'removed'> {
  /** A task was deleted. */
  readonly ok: boolean;
  readonly deletedTaskIds: readonly string[];
  readonly failedCronJobs: readonly FailedJob[];
}

export interface FailedJob {
  readonly id: string;
  readonly name: string;
  readonly error: string;
}
