// The tasks whose workflow an agent can start.

import { t } from '../../base/texts/translate.ts';

/** What is used of the application's workspaces. */
export interface WorkplaceTree {
  readonly id: string;
  readonly name: string;
  readonly departments: readonly {
    readonly id: string;
    readonly name: string;
    readonly description?: string;
    readonly tasks: readonly WorkplaceTask[];
  }[];
}

export interface WorkplaceTask {
  readonly id: string;
  readonly name: string;
  readonly members: readonly string[];
  readonly runs: readonly unknown[];
  readonly workflowDef?:
    | { readonly description?: string; readonly nodes: readonly { readonly type: string }[] }
    | undefined;
}

export interface RunnableWorkflow {
  readonly taskId: string;
  readonly workspaceId: string;
  readonly departmentId: string;
  readonly name: string;
  readonly department: string;
  readonly workspace: string;
  readonly nodeCount: number;
  readonly memberCount: number;
  readonly description: string;
  readonly lastRunCount: number;
}

/** Steps that need somebody at the window. */
const unsupported = new Set(['loop', 'collab', 'delegate']);

export const hasUnsupportedSteps = ({ workflowDef }: WorkplaceTask): boolean =>
  workflowDef?.nodes.some(({ type }) => unsupported.has(type)) ?? false;

export const listRunnableWorkflows = (workspaces: readonly WorkplaceTree[]): readonly RunnableWorkflow[] =>
  workspaces.flatMap((workspace) =>
    workspace.departments.flatMap((department) =>
      department.tasks
        .filter((task) => task.workflowDef && task.workflowDef.nodes.length > 0 && !hasUnsupportedSteps(task))
        .map(({ id, members, name, runs, workflowDef }) => ({
          taskId: id,
          workspaceId: workspace.id,
          departmentId: department.id,
          name: name || t('未命名任务'),
          department: department.name,
          workspace: workspace.name,
          nodeCount: workflowDef?.nodes.length ?? 0,
          memberCount: members.length,
          description: workflowDef?.description ?? '',
          lastRunCount: runs.length,
        })),
    ),
  );
