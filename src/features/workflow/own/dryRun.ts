// Goes through the steps of a workflow without doing anything: people see its road before it costs something.

import { t } from '../../../base/texts/translate.ts';
import type { WorkflowExecutors } from '../engine/executors.ts';

const HEAD_CHARS = 80;
const INPUT_CHARS = 120;
const GOAL_CHARS = 60;

/**
 * Each executor answers at once with made-up text that names what would have been called, so the
 * engine can walk on as in a real run.
 */
export const dryRunExecutors = (): WorkflowExecutors => ({
  async llmCall(prompt, roleId = 'default') {
    // The ellipsis appears only when something was cut: 80 characters stay as they are, 81 become
    // 80 and "…".
    const head = prompt.length > HEAD_CHARS ? `${prompt.slice(0, HEAD_CHARS)}…` : prompt;
    return t('[dry-run] LLM({p0}) 模拟输出：{head}', { p0: roleId, head });
  },
  toolCall: async (toolName, input) => `[dry-run] tool(${toolName}) ${JSON.stringify(input).slice(0, INPUT_CHARS)}`,
  multiAgent: async ({ mode, roleIds }) =>
    t('[dry-run] multiAgent({p0}, {p1}) 已模拟', { p0: mode, p1: roleIds.join('+') }),
  // Approves straight away, or the dry run would stop and wait for a person.
  humanConfirm: async () => true,
  // Takes the first next step that has an id, so one branch is shown and not all of them.
  branchJudge: async ({ nextIds }) => nextIds.find((id) => id !== '') ?? '',
  collab: async () => ({
    finalOutput: t('[dry-run] collab 模拟输出'),
    successCount: 1,
    errorCount: 0,
    raw: { dryRun: true },
  }),
  delegate: async ({ goal, role = 'leaf' }) =>
    t('[dry-run] delegate({p0}) 模拟完成：{p1}', { p0: role, p1: goal.slice(0, GOAL_CHARS) }),
});
