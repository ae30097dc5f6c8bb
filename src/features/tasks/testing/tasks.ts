// Tasks as people have them, for tests and measurements.

import { silentLog } from '../../../base/log/log.ts';
import type { AccountScope } from '../../../core/accounts/accountScope.ts';
import type { WorkflowDefinition } from '../../workflow/document/definition.ts';
import type { TaskRunRecord } from '../runs/runRecord.ts';
import { TaskStore } from '../store/taskStore.ts';

/**
 * Builds a fixed workflow, finished runs of it, and a store filled with tasks that use both.
 * `storeWith` goes through the store's own methods, so its records have the shape that the store
 * gives them.
 */
const goal = '把上个季度的销售数据整理成一份报告：按地区和产品汇总，找出下滑的原因，给出下一步建议。';

/**
 * Seven nodes in a straight line: each step leads to the next in the list, and `check`, at index
 * 4, finds nothing at index 5 and leads to `end`.
 */
export const workflow: WorkflowDefinition = {
  id: 'wf_report',
  name: '季度报告',
  description: goal.repeat(4),
  version: 1,
  nodes: [
    { id: 'start', type: 'start', next: ['collect'] },
    ...['collect', 'clean', 'analyse', 'write', 'check'].map((id, index, ids) => ({
      id,
      type: 'llm_call' as const,
      name: `第 ${index + 1} 步`,
      next: [ids[index + 1] ?? 'end'],
      config: { roleId: 'general_assistant', goal: goal.repeat(3) },
    })),
    { id: 'end', type: 'end', next: [] },
  ],
};

/**
 * `fields` is spread last, so a test can override any default, such as the status.
 */
export const runOf = (runId: string, fields: Partial<TaskRunRecord> = {}): TaskRunRecord => ({
  runId,
  status: 'success',
  startedAt: 1,
  triggerMessage: goal,
  nodeStates: Object.fromEntries(workflow.nodes.map(({ id }) => [id, 'done'])),
  ...fields,
});

/** One department with so many tasks, each with two runs. */
export function storeWith(scope: Pick<AccountScope, 'accountPath'>, count: number) {
  const tasks = new TaskStore({ scope, log: silentLog });
  const workspaceId = tasks.createWorkspace('我的工作区').id;
  const departmentId = tasks.createDepartment(workspaceId, '销售').id;
  for (let index = 0; index < count; index++) {
    tasks.createTask(workspaceId, departmentId, `季度报告 ${index}`, { workflowDef: workflow });
  }
  // Runs are set for all tasks in one change. Nothing here waits for the disk; callers that read
  // the file need `saved()` first.
  tasks.changeTasks((task) => ({ ...task, runs: [runOf(`${task.id}-1`), runOf(`${task.id}-2`)] }));
  return { tasks, workspaceId, departmentId };
}
