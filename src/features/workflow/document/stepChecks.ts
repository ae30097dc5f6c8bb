// What each step must say for itself before it may run.

import { isRecord, list, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import { acceptsCondition, conditionField } from './condition.ts';
import { isNumericNode, lacksDataSource } from './dataSources.ts';
import { type NodeConfig, nameOf, type WorkflowNode } from './definition.ts';
import type { WorkflowCompileError } from './findings.ts';
import type { WorkflowGraph } from './graph.ts';

/**
 * What differs from check to check; `structural` adds the other three fields.
 */
type Fault = Omit<WorkflowCompileError, 'nodeId' | 'level' | 'category'>;

/**
 * Blank text counts as nothing said: "  " gives false.
 */
const says = (value: unknown): boolean => text(value).trim() !== '';

/**
 * Shared by `llm_call` and `delegate`, and by `loop` for its rounds. A goal or a prompt is enough.
 */
const task = {
  isThere: ({ goal, prompt }: NodeConfig) => says(goal) || says(prompt),
  fault: (p0: string): Fault => ({
    code: 'task_missing',
    message: t('「{p0}」没有写要做什么', { p0 }),
    fix: t('写上这一步的目标'),
  }),
};

/** Without it, a step of the type has nothing to do. */
const NEEDS: Partial<
  Record<WorkflowNode['type'], { isThere(config: NodeConfig): boolean; fault(name: string): Fault }>
> = {
  llm_call: task,
  delegate: task,
  tool_call: {
    isThere: ({ toolName }) => says(toolName),
    fault: (p0) => ({
      code: 'tool_missing',
      message: t('「{p0}」没有选工具', { p0 }),
      fix: t('选一个要调用的工具'),
    }),
  },
  branch: {
    // One of the two is enough: a written condition, or a record that describes the judge.
    isThere: ({ condition, branchJudge }) => says(condition) || isRecord(branchJudge),
    fault: (p0) => ({
      code: 'condition_missing',
      message: t('「{p0}」没有写按什么选下一步', { p0 }),
      fix: t('写上条件，或交给一位员工判断'),
    }),
  },
  loop: {
    // Both are needed, and whichever is missing, the finding is the same.
    isThere: (config) => says(config.exitCondition) && task.isThere(config),
    fault: (p0) => ({
      code: 'condition_missing',
      message: t('「{p0}」没有写每一轮做什么，或什么时候停', { p0 }),
      fix: t('写上每一轮的目标和停止的条件'),
    }),
  },
  multi_agent: {
    // One id that is not blank is enough: `['', 'a']` passes, while `[]` and `['']` do not.
    isThere: ({ roleIds }) => list(roleIds).some(says),
    fault: (p0) => ({
      code: 'members_missing',
      message: t('「{p0}」没有选由谁来做', { p0 }),
      fix: t('至少选一位员工'),
    }),
  },
  parallel: {
    isThere: ({ tasks }) => list(tasks).length > 0,
    fault: (p0) => ({
      code: 'task_missing',
      message: t('「{p0}」没有要同时做的事', { p0 }),
      fix: t('至少加一件要做的事'),
    }),
  },
};

/**
 * The checks do not exclude each other, so one step can bring several findings. A type without an
 * entry in `NEEDS` skips the first check; the others run for each step.
 */
export function stepFindings(node: WorkflowNode, graph: WorkflowGraph): WorkflowCompileError[] {
  const { id: nodeId, type, config = {} } = node;
  const need = NEEDS[type];
  return [
    ...(need && !need.isThere(config) ? [structural(nodeId, need.fault(nameOf(node)))] : []),
    ...conditionFaults(node),
    ...dataFindings(node),
    ...(writesUnconfirmed(node, graph) ? [unconfirmedWrite(node)] : []),
  ];
}

/**
 * `Fault` has no `nodeId`, `level` or `category`, so the spread cannot replace what is set here.
 */
const structural = (nodeId: string, fault: Fault): WorkflowCompileError => ({
  nodeId,
  ...fault,
  level: 'error',
  category: 'structure',
});

function conditionFaults(node: WorkflowNode): WorkflowCompileError[] {
  const field = conditionField(node);
  // Where the step has no condition field, the text is empty and the next line ends the check.
  const condition = text(field && node.config?.[field]);
  // A blank condition is no syntax fault: where the type needs one, `NEEDS` reports it, and the
  // user does not get two findings for one gap.
  if (condition.trim() === '' || acceptsCondition(condition)) return [];
  // Of a long condition the message shows the first 120 characters.
  const message = t('「{p0}」的条件不能这样写：{p1}', { p0: nameOf(node), p1: condition.slice(0, 120) });
  // The example goes in as a parameter, so it stays the same in every translation of the sentence.
  const fix = t('条件里只用变量、数字、引号里的文字和比较，例如 {p0}', { p0: 'amount > 1000 && city == "上海"' });
  return [structural(node.id, { code: 'condition_invalid', message, fix })];
}

/** Numbers without a source would be made up. */
function dataFindings(node: WorkflowNode): WorkflowCompileError[] {
  // Built without `structural`, because the category is another one and the level varies: an error
  // for a numeric step, otherwise a warning.
  if (!lacksDataSource(node)) return [];
  return [
    {
      nodeId: node.id,
      code: 'data_source_missing',
      message: t('「{p0}」需要真实数据，但没有说从哪里取', { p0: nameOf(node) }),
      fix: t('选一个数据来源，或在它前面加一步由人提供数据'),
      level: isNumericNode(node) ? 'error' : 'warning',
      category: 'authenticity',
    },
  ];
}

/** The step writes outside, and some way leads to it past every person. */
export function writesUnconfirmed({ id, config }: WorkflowNode, graph: WorkflowGraph): boolean {
  // A step without `sideEffect` has no `businessKey` and so writes nothing outside. Only a literal
  // `true` waives the confirmation; the text "true" does not.
  const { businessKey, autoApprove } = config?.sideEffect ?? {};
  if (!says(businessKey) || autoApprove === true) return false;
  const before = graph.predecessorsOf(id);
  // Looks at direct predecessors only, and all of them must be confirmations: after a
  // `human_confirm` and an `llm_call` the write is unconfirmed. The check for none is needed
  // because `some` gives false on an empty list.
  return before.length === 0 || before.some(({ type }) => type !== 'human_confirm');
}

const unconfirmedWrite = (node: WorkflowNode): WorkflowCompileError =>
  structural(node.id, {
    code: 'side_effect_unconfirmed',
    message: t('「{p0}」会对外写入，前面却没有人确认', { p0: nameOf(node) }),
    fix: t('在它前面加一步人工确认'),
  });
