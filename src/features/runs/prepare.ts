// Puts together what a run of a task needs before its first step: its own copy of the steps, its folders, its place in the
// task's chat, and what it goes on from.

import { join } from 'node:path';
import { CodedError } from '../../base/codedError.ts';
import { t } from '../../base/texts/translate.ts';
import type { TranscriptStore } from '../conversations/transcripts/transcriptStore.ts';
import type { TaskRunPersister } from '../tasks/resuming/snapshots.ts';
import { taskRunSourceIds } from '../tasks/resuming/sourceRuns.ts';
import { taskOutputDirectory } from '../tasks/runFiles/outputFolder.ts';
import { workflowWorkspacePath } from '../tasks/runFiles/runFolder.ts';
import { resolveTaskWorkingRoot } from '../tasks/runFiles/workingRoot.ts';
import type { StartTaskRunRequest } from '../tasks/runs/runControl.ts';
import { runRootTrigger, type TaskRunRecord } from '../tasks/runs/runRecord.ts';
import type { TaskRuns } from '../tasks/runs/taskRuns.ts';
import { newGroupSessionId, type TaskLocation, type WorkspaceTask } from '../tasks/store/task.ts';
import type { TaskStore } from '../tasks/store/taskStore.ts';
import type { WorkFolderStore } from '../work-folders/workFolderStore.ts';
import { FROM_PACKAGE, type WorkflowDefinition } from '../workflow/document/definition.ts';
import { PLAN_FOLDER, withPlanFolder } from '../workflow/plans/reading/planFolder.ts';
import { fillTexts } from '../workflow/steps/interpolate.ts';
import type { RequestedOutputScope } from './governance/needs.ts';
import { requestedOutputDirs, requestedOutputScope } from './governance/requestedOutput.ts';

export interface PreparationNeeds {
  readonly tasks: Pick<TaskStore, 'findTaskLocation' | 'setTaskGroupSession'>;
  readonly taskRuns: Pick<TaskRuns, 'findTaskRun'>;
  readonly runSnapshots: Pick<TaskRunPersister, 'loadById'>;
  readonly transcripts: Pick<TranscriptStore, 'getTranscript' | 'readTranscript'>;
  readonly workFolders: Pick<WorkFolderStore, 'get' | 'superTaskDirectory'>;
  /** Where tasks without a folder work. */
  readonly defaultFolder: () => string;
}

export interface PreparedRun {
  readonly request: StartTaskRunRequest;
  readonly task: WorkspaceTask;
  readonly groupSessionId: string;
  /** The run's own copy. */
  readonly workflow: WorkflowDefinition;
  readonly startedAt: number;
  /** The request as it was first given, without what later runs and other tasks added. */
  readonly rootTriggerMessage: string;
  readonly folders: RunFolders;
  readonly requestedOutput: RequestedOutputScope;
  /** Those of its folders in which steps may write unasked. */
  readonly writableOutputDirs: readonly string[];
  /** How much of the group's transcript is older than the run. */
  readonly transcriptFrom: number;
  /** What is known of the run that this one does again, or goes on with. */
  readonly earlier?: TaskRunRecord | undefined;
}

export interface RunFolders {
  readonly workingRoot: string;
  /** What the tasks of one plan share. */
  readonly sharedDataDir?: string | undefined;
  /** Where somebody wants the results. */
  readonly outputDir?: string | undefined;
  /** Of the runs whose results count in this one. */
  readonly sourceRunDirs: readonly string[];
}

/** Only a task with steps can run. */
export function runnableTask(
  tasks: Pick<TaskStore, 'findTaskLocation'>,
  taskId: string,
): TaskLocation & { readonly task: { readonly workflowDef: Readonly<WorkflowDefinition> } } {
  const at = tasks.findTaskLocation(taskId);
  if (!at) throw new CodedError('TASK_NOT_FOUND', t('任务不存在：{p0}', { p0: taskId }));
  const { workflowDef } = at.task;
  if (!workflowDef) throw new CodedError('TASK_WITHOUT_WORKFLOW', t('这个任务还没有工作流，先生成步骤再运行'));
  return { ...at, task: { ...at.task, workflowDef } };
}

/** `asked` is what the request said before others added to it. */
export async function prepareRun(
  needs: PreparationNeeds,
  request: StartTaskRunRequest,
  asked: string,
  now: number,
): Promise<PreparedRun> {
  const { runSnapshots, tasks, taskRuns, transcripts, workFolders } = needs;
  const { rerunFrom, resume, taskId } = request;
  const { workspaceId, departmentId, task } = runnableTask(tasks, taskId);
  const groupSessionId = task.groupSessionId || newGroupSessionId(taskId);
  if (!task.groupSessionId) tasks.setTaskGroupSession(workspaceId, departmentId, taskId, groupSessionId);
  await transcripts.readTranscript(groupSessionId);

  const earlierId = rerunFrom?.runId ?? resume?.parked.runId;
  const earlier = earlierId === undefined ? undefined : taskRuns.findTaskRun(task, earlierId);
  const rootTriggerMessage = earlier ? runRootTrigger(earlier) : asked;
  const sourceRunId = rerunFrom?.runId ?? resume?.parked.rerunOfRunId;
  const sourceIds = sourceRunId === undefined ? [] : await taskRunSourceIds(runSnapshots, sourceRunId);

  const workingRoot = (await resolveTaskWorkingRoot(workFolders, task)) ?? needs.defaultFolder();
  const sharedDataDir = planFolderOf(task, workingRoot);
  const startedAt = resume?.parked.startedAt ?? now;
  const outputDirs = requestedOutputDirs(rootTriggerMessage);
  return {
    request,
    task,
    groupSessionId,
    workflow: ownCopy(task.workflowDef, sharedDataDir),
    startedAt,
    earlier,
    rootTriggerMessage,
    folders: {
      workingRoot,
      sharedDataDir,
      outputDir: await taskOutputDirectory(workFolders, task),
      sourceRunDirs: sourceIds.map((id) => workflowWorkspacePath(workingRoot, id)),
    },
    writableOutputDirs: requestedOutputDirs(wordsOfOurs(task, rootTriggerMessage)),
    requestedOutput: await requestedOutputScope(outputDirs, startedAt, runSnapshots, sourceRunId),
    transcriptFrom: resume?.parked.transcriptFrom ?? transcripts.getTranscript(groupSessionId).length,
  };
}

/** Whoever made a package that was imported opens no folder of this computer: its words stand in the task's goal and name. */
function wordsOfOurs({ name, workflowDef }: WorkspaceTask, request: string): string {
  if (workflowDef?.origin?.kind !== FROM_PACKAGE) return request;
  const linesOf = (words: string) => words.split('\n').map((line) => line.trim());
  const theirs = new Set([workflowDef.description ?? '', workflowDef.name, name].flatMap(linesOf));
  return linesOf(request)
    .filter((line) => !theirs.has(line))
    .join('\n');
}

/** Steps of a written plan name a folder that all its tasks share. */
function planFolderOf({ id, chain, workflowDef }: WorkspaceTask, workingRoot: string): string | undefined {
  if (!JSON.stringify(workflowDef).includes(PLAN_FOLDER)) return undefined;
  return join(workingRoot, 'requirements', 'plan-data', chain?.id ?? id);
}

/** Values that people give while it runs are written into it. */
function ownCopy(workflow: Readonly<WorkflowDefinition>, planFolder: string | undefined): WorkflowDefinition {
  const copy = structuredClone(workflow) as WorkflowDefinition;
  if (planFolder === undefined) return copy;
  return fillTexts({ ...copy }, (text) => withPlanFolder(text, planFolder)) as unknown as WorkflowDefinition;
}
