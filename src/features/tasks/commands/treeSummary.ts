// What lists of tasks show, without all that a task carries.

import { canonicalJson } from '../../../base/canonicalJson.ts';
import { sha256Hex } from '../../../base/digest.ts';
import { present, text } from '../../../base/loose.ts';
import { headOf } from '../../../base/texts/clip.ts';
import type {
  PublishedProcessSummary,
  RunSummary,
  StepSummary,
  TaskSummary,
  WorkflowSummary,
  WorkspaceSummary,
} from '../../../bridge/requests/tasks.ts';
import type { WorkflowNode } from '../../workflow/document/definition.ts';
import { taskRunCount } from '../runs/pages.ts';
import { openCards, type TaskRunRecord } from '../runs/runRecord.ts';
import type { TaskWorkspace, WorkspaceTask } from '../store/task.ts';

/**
 * Applies to the description of a workflow; that of a department goes out whole.
 */
const SUMMARY_DESCRIPTION_CHARS = 500;
/**
 * Counted from the end of the list of runs. Older runs are added to these when they have open
 * cards.
 */
const SUMMARY_RECENT_RUNS = 3;

export const summarizeWorkspaceTree = (workspaces: readonly TaskWorkspace[]): readonly WorkspaceSummary[] =>
  workspaces.map(({ id, name, departments }) => ({
    id,
    name,
    departments: departments.map((department) => ({
      id: department.id,
      name: department.name,
      description: department.description,
      tasks: department.tasks.map(taskSummary),
      templates: department.templates.map((template) => ({ id: template.id, name: template.name })),
    })),
  }));

/**
 * Runs are cut down twice: `isShown` picks which of them go along, and `runSummary` picks what
 * each one tells. `runCount` is taken from the task itself, not from the filtered list.
 */
export function taskSummary(task: WorkspaceTask): TaskSummary {
  const { runs, publishedProcess, workflowDef } = task;
  // With 10 runs the bound is 7, so indexes 7, 8 and 9 are shown, and index 2 only if it has an
  // open card. With 2 runs the bound is -1 and both are shown.
  const isShown = (run: TaskRunRecord, index: number) =>
    index >= runs.length - SUMMARY_RECENT_RUNS || openCards(run).length > 0;
  return present({
    id: task.id,
    name: task.name,
    departmentId: task.departmentId,
    chain: task.chain,
    chainCronMembers: task.chainCronMembers,
    origin: task.origin,
    workFolderId: task.workFolderId,
    groupSessionId: task.groupSessionId,
    members: task.members,
    createdAt: task.createdAt,
    updatedAt: task.updatedAt,
    publishedProcess: publishedProcess && publishedSummary(publishedProcess, workflowDef?.nodes ?? []),
    workflowDef: workflowDef && workflowSummary(workflowDef),
    runCount: taskRunCount(task),
    runs: runs.filter(isShown).map(runSummary),
  });
}

/**
 * A workflow without a description is treated as having an empty one, so `headOf` gets a string in
 * either case.
 */
function workflowSummary(workflow: NonNullable<WorkspaceTask['workflowDef']>): WorkflowSummary {
  const { id, name, description = '', origin, authority, nodes } = workflow;
  return present({
    id,
    name,
    description: headOf(description, SUMMARY_DESCRIPTION_CHARS),
    origin,
    authority,
    nodes: nodes.map(stepSummary),
  });
}

function stepSummary({ id, type, name, next, config }: WorkflowNode): StepSummary {
  // The role is the only part of a step's config that goes into the summary; without one there is
  // no config at all.
  const roleId = text(config?.roleId);
  return present({ id, type, name, next, config: roleId ? { roleId } : undefined });
}

export function runSummary(run: TaskRunRecord): RunSummary {
  // `nodeErrors` and `error` go along only with the status `failed`. A run in any other state
  // keeps them out of the summary even if it has them.
  const { runId, status, startedAt, finishedAt, interrupted, nodeStates, verdict, nodeErrors, error } = run;
  const { autoResumePending, pendingHumanConfirm, pendingHumanConfirms, spend } = run;
  return present({
    ...{ runId, status, startedAt, finishedAt, interrupted, nodeStates, pendingHumanConfirm, pendingHumanConfirms },
    autoResumePending,
    verdict,
    spend,
    ...(status === 'failed' && { nodeErrors, error }),
  });
}

/**
 * `sig` was stored with the published version and is compared with one worked out from the steps
 * as they are now. Renaming a step is enough to make it outdated, as the name is part of the node.
 * `taskSummary` passes an empty list for a task that has no workflow any more.
 */
export const publishedSummary = (
  { id, version, sig, publishedAt }: NonNullable<WorkspaceTask['publishedProcess']>,
  nodes: readonly WorkflowNode[],
): PublishedProcessSummary => ({ id, version, publishedAt, outdated: sig !== workflowNodesSig(nodes) });

/** The same for the same steps. */
export const workflowNodesSig = (nodes: readonly WorkflowNode[]): string => sha256Hex(canonicalJson(nodes));
