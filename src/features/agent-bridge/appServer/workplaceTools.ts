// Who works here and on what.

import { text } from '../../../base/loose.ts';
import { i18nKey, t } from '../../../base/texts/translate.ts';
import type { AiEmployee } from '../aiEmployees.ts';
import type { RealtimeTaskItem } from '../liveTasks.ts';
import type { WorkplaceTree } from '../runnableWorkflows.ts';
import type { AppTool } from './appTool.ts';

/**
 * A neighbour that is left out counts as one with nothing to list, so its tool answers `ok` with
 * an empty list.
 */
export interface WorkplaceNeighbours {
  readonly listWorkspaces?: () => readonly WorkplaceTree[];
  readonly listAiEmployees?: () => Promise<readonly AiEmployee[]>;
  readonly listTasks?: () => Promise<readonly RealtimeTaskItem[]>;
}

/**
 * How many tasks one answer of `list_tasks` holds at most.
 */
const MOST_TASKS = 120;

export const workplaceTools = (neighbours: WorkplaceNeighbours): readonly AppTool[] => [
  {
    name: 'list_departments',
    description: "The departments of the user's workspaces.",
    properties: {},
    quiet: true,
    failure: i18nKey('读取部门失败'),
    run: () => {
      // Flattens workspaces into one list of departments, each naming its workspace. An empty name
      // is replaced as well as a missing one, while `description` gets its default only when it is
      // undefined.
      const departments = (neighbours.listWorkspaces?.() ?? []).flatMap((workspace) =>
        workspace.departments.map(({ description = '', id, name, tasks }) => ({
          id,
          name: name || t('未命名部门'),
          description,
          taskCount: tasks.length,
          workspace: workspace.name,
          workspaceId: workspace.id,
        })),
      );
      return {
        answer: { ok: true, departments },
        summary: t('IM 查询了部门列表（{p0} 个）', { p0: departments.length }),
      };
    },
  },
  {
    name: 'list_ai_employees',
    description: 'The AI employees of the application.',
    properties: {},
    quiet: true,
    failure: i18nKey('读取 AI 员工失败'),
    run: async () => {
      // The `?.` gives undefined when there is no neighbour, and awaiting that is harmless, so
      // `??` supplies the empty list.
      const employees = (await neighbours.listAiEmployees?.()) ?? [];
      return { answer: { ok: true, employees }, summary: t('IM 查询了 AI 员工（{p0} 个）', { p0: employees.length }) };
    },
  },
  {
    name: 'list_tasks',
    description: 'What runs now, what ran lately and what is scheduled.',
    properties: { scope: { type: 'string', enum: ['all', 'workflow', 'kanban', 'cron'] } },
    quiet: true,
    failure: i18nKey('读取任务失败'),
    run: async (input) => {
      const scope = text(input.scope);
      const all = (await neighbours.listTasks?.()) ?? [];
      // No scope and `all` both mean everything. Another scope has to equal a task's `source`, so
      // an unknown word gives an empty list and no error.
      const wanted = scope === '' || scope === 'all' ? all : all.filter(({ source }) => source === scope);
      // Cut after filtering, so the limit applies to the wanted tasks alone. Of 150 tasks with 30
      // from `cron`, scope `cron` gives all 30, while `all` gives 120 and `truncated`.
      const tasks = wanted.slice(0, MOST_TASKS);
      // `p1` names the scope in the summary and stays an empty string when none was given.
      const summary = t('IM 查询了任务列表（{p0} 条{p1}）', {
        p0: tasks.length,
        p1: scope && t('，{p0}', { p0: scope }),
      });
      return { answer: { ok: true, tasks, ...(wanted.length > MOST_TASKS && { truncated: true }) }, summary };
    },
  },
];
