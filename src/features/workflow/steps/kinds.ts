// What each type of step does. The employees, tools and people themselves are the host's.

import { parse, stringify } from 'yaml';
import { record, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import { isOutputKey, type NodeType, nameOf } from '../document/definition.ts';
import { BRANCH_JUDGE_END } from '../engine/executors.ts';
import { branchChoiceKey } from '../engine/run.ts';
import { evaluateCondition } from './conditions.ts';
import { runConfirmNode, runWaitNode } from './humanStep.ts';
import { interpolateForModel, interpolateObject, interpolateObjectForModel } from './interpolate.ts';
import { gateChoice, parkedOutput, promptOf, runLlmNode, runLoopNode, runParallelNode } from './modelStep.ts';
import { runningStep, type Step } from './stepContext.ts';

/** Gives the step's result. */
const kinds: Readonly<Record<NodeType, (step: Step) => unknown>> = {
  start: () => undefined,
  end: () => undefined,
  // An output already parked is used instead of asking the employee again; either way it goes
  // through `gateChoice`.
  llm_call: async (step) => await gateChoice(step, parkedOutput(step) ?? (await runLlmNode(step))),
  tool_call: callTool,
  branch: chooseBranch,
  human_confirm: runConfirmNode,
  wait_until: runWaitNode,
  parallel: runParallelNode,
  loop: runLoopNode,
  multi_agent: runTeam,
  collab: collaborate,
  delegate: delegate,
};

/**
 * Awaiting here lets plain functions such as `start` stand beside async ones in the table.
 */
export const executeNode = async (step: Step): Promise<unknown> => await kinds[step.node.type](step);

/**
 * The arguments are filled without cutting, and a field named `sql` is filled as a query. Unlike
 * the kinds below that call on employees, this one takes no seat.
 */
async function callTool(step: Step): Promise<unknown> {
  const { live, node } = step;
  const { toolName, input } = node.config ?? {};
  const filled = interpolateObject(record(input), live.variables, live.home.warn);
  return await live.executors.toolCall(text(toolName), filled, runningStep(step));
}

/**
 * The order of `next` carries meaning: first the step for true, then the one for false. With
 * `next` of ["a"] and a condition that doesn't hold, the choice is an empty string.
 */
async function chooseBranch(step: Step): Promise<string> {
  const { live, node } = step;
  const { condition, branchJudge } = node.config ?? {};
  const [ifTrue = '', ifFalse = ''] = node.next;
  // Kept as a function so that the condition isn't evaluated when a judge decides. An unreadable
  // condition leads to `ifFalse`, but one that takes too long throws.
  const byCondition = () => (evaluateCondition(condition, live.variables) ? ifTrue : ifFalse);
  const choice = branchJudge ? await judge(step, [ifTrue, ifFalse]) : byCondition();
  live.variables[branchChoiceKey(node)] = choice;
  return choice;
}

async function judge(step: Step, slots: readonly string[]): Promise<string> {
  const { live, node } = step;
  const { criteria, roleId } = node.config?.branchJudge ?? {};
  // An empty slot becomes `BRANCH_JUDGE_END`, so the judge can choose to end there, and equal
  // slots are offered once: ["a", ""] gives "a" and the end mark, ["a", "a"] just "a".
  const nextIds = [...new Set(slots.map((id) => id || BRANCH_JUDGE_END))];
  const question = {
    ...{ nodeId: node.id, roleId, nextIds, signal: live.signal },
    criteria: interpolateForModel(text(criteria), live.variables, step),
  };
  const choice = await live.withSeats(node, 1, () => live.executors.branchJudge(question));
  // An answer that wasn't offered fails the step, so no unknown id is stored as the branch's
  // choice.
  if (nextIds.includes(choice)) return choice;
  throw new Error(t('「{p0}」没有选出下一步：{p1} 不在可选的步骤里', { p0: nameOf(node), p1: String(choice) }));
}

async function runTeam(step: Step): Promise<unknown> {
  const { live, node } = step;
  const { mode, roleIds = [], input, maxConcurrency } = node.config ?? {};
  // The team takes one seat as a whole, whatever `maxConcurrency` or the number of roles. `goal`
  // stands after the filled input and replaces a `goal` given there.
  return await live.withSeats(node, 1, () =>
    live.executors.multiAgent({
      ...{ mode: mode ?? 'sequential', roleIds, maxConcurrency },
      input: { ...interpolateObjectForModel(record(input), step), goal: promptOf(step) },
      step: runningStep(step),
    }),
  );
}

async function collaborate(step: Step): Promise<string> {
  const { live, node } = step;
  const { collab } = live.executors;
  if (!collab) throw new Error(missingEngine.collab());
  const { config = {} } = node;
  // Filled where it holds texts, so that no value adds steps to the document.
  const document = typeof config.yaml === 'string' ? { yaml: parse(config.yaml) } : {};
  // The parsed tree replaces the `yaml` text before filling, so a value with line breaks and
  // dashes stays one string in the tree.
  const settings = interpolateObjectForModel({ ...config, ...document }, step);
  // The engine gets `yaml` as text again.
  if (settings.yaml) settings.yaml = stringify(settings.yaml);
  const result = await live.withSeats(node, 1, () => collab({ ...settings, nodeId: node.id, signal: live.signal }));
  // Fails only when nothing succeeded and something went wrong: 1 success with 3 errors passes,
  // and so does 0 with 0.
  if (result.successCount === 0 && result.errorCount > 0) {
    throw new Error(t('「{p0}」的协作步骤全部失败（{p1} 步）', { p0: nameOf(node), p1: result.errorCount }));
  }
  // The whole result goes under the step's own key, while later code gets only `finalOutput` as
  // the step's result.
  if (isOutputKey(config.outputKey)) live.variables[config.outputKey] = result;
  return result.finalOutput;
}

/**
 * The check for the executor comes before a seat is asked for, so a host without it fails at once.
 */
async function delegate(step: Step): Promise<string> {
  const { live, node } = step;
  const { delegate: hand } = live.executors;
  if (!hand) throw new Error(missingEngine.delegate());
  const { roleId: role, model, toolsets, picked } = node.config ?? {};
  const options = { role, model, toolsets, picked, nodeId: node.id, signal: live.signal };
  return await live.withSeats(node, 1, () => hand({ ...options, goal: promptOf(step) }));
}

/** Why a workflow with such a step can't run here. */
export const missingEngine = {
  // Functions, so that the text is translated when it is needed and not once on loading.
  collab: () =>
    t(
      '工作流含 collab 节点，但当前引擎栈未注册 quorvane-agent。请启用 quorvane-agent 引擎，或把 collab 节点改为 multi_agent / parallel。',
    ),
  delegate: () =>
    t(
      '工作流含 delegate 节点，但当前引擎栈未注册 quorvane-agent。请启用 quorvane-agent 引擎，或把 delegate 节点改为 llm_call。',
    ),
} as const;
