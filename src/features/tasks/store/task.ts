// What people keep their work in: workspaces, which hold departments, which hold tasks and templates of tasks. Records
// never change: only the store replaces them, so whoever wants to edit a workflow edits a copy (`structuredClone`).

import { randomUUID } from 'node:crypto';
import { t } from '../../../base/texts/translate.ts';
import type { ChainJob, TaskChain, TaskOrigin } from '../../../bridge/requests/tasks.ts';
import type { WorkflowDefinition } from '../../workflow/document/definition.ts';
import type { TaskRunRecord } from '../runs/runRecord.ts';

export type { ChainJob, TaskChain, TaskOrigin, TaskRunRecord, WorkflowDefinition };

export interface TaskWorkspace {
  readonly id: string;
  readonly name: string;
  readonly departments: readonly TaskDepartment[];
  /** Milliseconds since 1970, as all times here. Of the last change of anything in it. */
  readonly updatedAt: number;
}

export interface TaskDepartment {
  readonly id: string;
  readonly name: string;
  readonly description: string;
  readonly tasks: readonly WorkspaceTask[];
  readonly templates: readonly TaskTemplate[];
}

export interface WorkspaceTask {
  readonly id: string;
  readonly name: string;
  readonly departmentId: string;
  readonly origin?: TaskOrigin;
  /** The work folder in which it was made. */
  readonly workFolderId?: string;
  /** Only damaged or very old tasks have none. */
  readonly workflowDef?: Readonly<WorkflowDefinition>;
  /** Ids of the employees that work on it, each once. */
  readonly members: readonly string[];
  /** Its group's transcript; empty as long as there is none. */
  readonly groupSessionId: string;
  /** In the order in which they were added. Older ones lie in the archive. */
  readonly runs: readonly TaskRunRecord[];
  readonly archivedRuns?: number;
  readonly publishedProcess?: PublishedProcess;
  readonly spendLimitOrvel?: number;
  /** The work folder that gets its results. */
  readonly outputFolderId?: string;
  /** Absent: those of its chat count. Empty: none. */
  readonly connectorIds?: readonly string[];
  readonly requirementChecklistRef?: RequirementChecklistRef;
  readonly chain?: TaskChain;
  readonly chainCronMembers?: readonly ChainJob[];
  readonly createdAt: number;
  readonly updatedAt: number;
}

/** The verified process that was made of a task. */
export interface PublishedProcess {
  readonly id: string;
  readonly version: string;
  /** Of the steps as they were then. */
  readonly sig: string;
  readonly publishedAt: number;
}

/** Where the current version of a task's requirements lies. */
export interface RequirementChecklistRef {
  readonly path: string;
  readonly version: number;
  /** SHA-256 of its items. */
  readonly hash: string;
  readonly itemCount: number;
  readonly origin: string;
  /** A run works by it: it changes no more. */
  readonly frozenAt?: number;
}

/** A task to make others of. */
export interface TaskTemplate {
  readonly id: string;
  readonly name: string;
  readonly workflowDef?: Readonly<WorkflowDefinition>;
  readonly members: readonly string[];
  readonly createdAt: number;
}

/** Where a task lies. */
export interface TaskLocation {
  readonly workspaceId: string;
  readonly departmentId: string;
  readonly task: WorkspaceTask;
}

/** Ids of one kind are equally long: what belongs to a task is found by how its name begins. */
export const genId = (kind: 'ws' | 'dept' | 'task' | 'wf' | 'tpl' | 'chain'): string => `${kind}_${randomUUID()}`;

/** The transcript of a task's group. */
export const newGroupSessionId = (taskId: string): string => `gs_${taskId}_${randomUUID().slice(0, 6)}`;

/** The workflow of a task whose steps aren't known yet. */
export function skeletonWorkflow(name: string, description: string, now: number): WorkflowDefinition {
  return {
    id: genId('wf'),
    name,
    description,
    version: 1,
    nodes: [
      { id: 'wf_start', type: 'start', name: t('开始'), config: {}, next: ['wf_end'] },
      { id: 'wf_end', type: 'end', name: t('结束'), config: {}, next: [] },
    ],
    createdAt: now,
    updatedAt: now,
  };
}
