// Workflows that the user has: which there are, and how one is started from a chat program.

import { messageOf } from '../../../base/errors/messageOf.ts';
import { text } from '../../../base/loose.ts';
import { i18nKey, t } from '../../../base/texts/translate.ts';
import { hasUnsupportedSteps, listRunnableWorkflows, type WorkplaceTree } from '../runnableWorkflows.ts';
import { type AppTool, aText, refused } from './appTool.ts';

export interface ImOrigin {
  readonly target: { readonly platform: string; readonly chatId: string };
}

/**
 * Every neighbour is optional. With no `listWorkspaces` there are simply no workflows, and with no
 * `runs` a start is refused. With no `imTurn` a run still starts but is linked to no chat.
 */
export interface WorkflowNeighbours {
  readonly listWorkspaces?: () => readonly WorkplaceTree[];
  readonly runs?: {
    startTaskRun(request: {
      readonly workspaceId: string;
      readonly departmentId: string;
      readonly taskId: string;
      readonly triggerMessage: string;
    }): Promise<{ readonly runId: string; readonly groupSessionId: string }>;
  };
  /** The message of a chat program that is being answered. */
  readonly imTurn?: {
    captureImRunOrigin(): ImOrigin | undefined;
    /** True: the run's questions and its result go to that chat. */
    attributeRunToActiveImTurn(kind: 'task', runId: string, name: string, origin: ImOrigin | undefined): boolean;
  };
  readonly patchTaskRun?: (taskId: string, runId: string, patch: { readonly imOrigin: ImOrigin['target'] }) => unknown;
}

export const workflowTools = (neighbours: WorkflowNeighbours): readonly AppTool[] => [
  {
    name: 'list_workflows',
    description: "The user's workflows that can be started with run_workflow.",
    properties: {},
    failure: i18nKey('读取工作流失败'),
    // Takes `lastRunCount` and `memberCount` out of each workflow, so the answer holds only the
    // other fields. The summary counts the same list.
    run: () => {
      const workflows = listRunnableWorkflows(neighbours.listWorkspaces?.() ?? []).map(
        ({ lastRunCount: _, memberCount: __, ...workflow }) => workflow,
      );
      const summary = t('IM 查询了工作流列表（{p0} 个可触发）', { p0: workflows.length });
      return { answer: { ok: true, workflows }, summary };
    },
  },
  {
    name: 'run_workflow',
    description: 'Starts one of the workflows of list_workflows. It runs by itself from then on: do not wait for it.',
    properties: {
      taskId: aText('As list_workflows gives it'),
      triggerMessage: aText('What it is about this time'),
    },
    required: ['taskId'],
    failure: i18nKey('启动工作流失败'),
    // Trimming turns a message of mere blanks into an empty one, for which `runWorkflow` then puts
    // its default text.
    run: ({ taskId, triggerMessage }) => runWorkflow(neighbours, text(taskId), text(triggerMessage).trim()),
  },
];

/**
 * Finds the task, starts it and, if a chat is being answered, ties the run to that chat. Each
 * expected failure comes back as a refusal instead of being thrown.
 */
async function runWorkflow(neighbours: WorkflowNeighbours, taskId: string, message: string) {
  const { imTurn, listWorkspaces, patchTaskRun, runs } = neighbours;
  if (!runs) return refused('orchestrator_not_ready');
  // Pairs each department with its workspace, because a start needs the ids of both besides the
  // task's. If two departments hold the same task id, the first one wins.
  const place = (listWorkspaces?.() ?? [])
    .flatMap(({ departments, id }) => departments.map((department) => ({ department, workspaceId: id })))
    .find(({ department }) => department.tasks.some(({ id }) => id === taskId));
  const task = place?.department.tasks.find(({ id }) => id === taskId);
  if (!place || !task) {
    const summary = t('IM 触发工作流失败：未找到任务 {taskId}', { taskId });
    return { ...refused(t('未找到该工作流任务')), summary, detail: { taskId } };
  }
  // The id comes from the caller and is looked up in the whole tree, so it may belong to a
  // workflow that can't run from here. That's why the steps are checked again before the start.
  if (hasUnsupportedSteps(task)) return refused(t('该工作流含暂不支持的节点（循环/协作/委派）'));
  const taskName = task.name || t('工作流');
  // Taken before the `await` below, since another message may be the active one by the time the
  // run has started.
  const origin = imTurn?.captureImRunOrigin();
  try {
    const { groupSessionId, runId } = await runs.startTaskRun({
      workspaceId: place.workspaceId,
      departmentId: place.department.id,
      taskId,
      triggerMessage: message || t('（IM 触发）请按工作流开始执行'),
    });
    // False also when there is no `imTurn`. Both the record's origin and the note in the answer
    // depend on it.
    const isLinked = imTurn?.attributeRunToActiveImTurn('task', runId, taskName, origin) ?? false;
    if (isLinked && origin) {
      const { chatId, platform } = origin.target;
      // Has a `try` of its own because the outer `catch` would report a failed start, though the
      // run is already going.
      try {
        patchTaskRun?.(taskId, runId, { imOrigin: { platform, chatId } });
      } catch {
        // The run goes on; only its record doesn't say where it came from.
      }
    }
    // Promises that questions and the result will arrive in this chat, so it goes into the answer
    // only when the run was linked. Otherwise `note` is left out altogether.
    const note = t(
      '已在电脑上开始运行。需要确认的步骤和最终结果会自动发到这个聊天，不用等待或反复查询，告诉用户稍后会收到即可。',
    );
    return {
      answer: { ok: true, runId, groupSessionId, taskName, ...(isLinked && { note }) },
      summary: t('IM 触发了工作流「{taskName}」', { taskName }),
      detail: { taskId, runId },
    };
  } catch (failure) {
    // An error with an empty message still needs words for the agent, hence the fallback.
    const error = messageOf(failure) || t('启动工作流失败');
    const summary = t('IM 触发工作流「{taskName}」失败', { taskName });
    return { ...refused(error), summary, detail: { taskId, error } };
  }
}
