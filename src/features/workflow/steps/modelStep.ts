// Steps that an employee does: one turn, a turn for each of several tasks side by side, or a turn for each round of a loop.

import { record, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import { isDataContractNode } from '../contract/contract.ts';
import { acceptsCondition } from '../document/condition.ts';
import { type NodeConfig, nameOf, type ParallelTask } from '../document/definition.ts';
import { applyInterjectionsToText } from '../engine/interjections.ts';
import { applyHumanRevisionToText } from '../engine/revisions.ts';
import { type RunVariables, VARIABLE } from '../engine/run.ts';
import { runScaleOutNode, sharingOf } from '../scale-out/scaleOut.ts';
import { evaluateCondition } from './conditions.ts';
import { runDataNode } from './dataStep.ts';
import { interpolateForModel } from './interpolate.ts';
import { askOpenQuestions } from './questions.ts';
import { buildStepContext, type Step } from './stepContext.ts';

const DEFAULT_ROUNDS = 10;
const MAX_ROUNDS = 50;

/** The step's task with everything that people said about it. */
export function promptOf(
  { live, node }: Step,
  { prompt, goal }: Pick<NodeConfig, 'prompt' | 'goal'> = node.config ?? {},
  variables: RunVariables = live.variables,
  task?: string,
): string {
  const filled = interpolateForModel(text(prompt) || text(goal), variables, { live, node }, task);
  return applyInterjectionsToText(applyHumanRevisionToText(filled, variables, node.id), variables);
}

export async function runLlmNode(step: Step): Promise<string> {
  const { live, node } = step;
  await askOpenQuestions(step);
  // All is put together only now, so that what people said while the step waited for its seat counts.
  return await live.withSeats(node, 1, async () => {
    const prompt = promptOf(step);
    const sharing = sharingOf(step);
    if (!sharing) return await askEmployee(step, prompt);
    return await runScaleOutNode(step, prompt, (message, signal) => askEmployee(step, message, signal), sharing);
  });
}

async function askEmployee(step: Step, prompt: string, signal = step.live.signal): Promise<string> {
  const { live, node } = step;
  const { config = {} } = node;
  const context = { ...buildStepContext(step), signal };
  if (isDataContractNode(config)) return await runDataNode(step, prompt, config.roleId, context);
  return await live.executors.llmCall(prompt, config.roleId, context, config.model);
}

/** Lets a person choose when the employee offers several ways. */
export async function gateChoice(step: Step, output: unknown): Promise<unknown> {
  const { live, node } = step;
  const { choiceGate } = live.executors;
  if (!choiceGate || typeof output !== 'string' || isDataContractNode(node.config)) return output;
  live.signal.throwIfAborted();
  const { variables } = live;
  let wait: Disposable | undefined;
  const park = async () => {
    variables[VARIABLE.choiceGate] = { ...record(variables[VARIABLE.choiceGate]), [node.id]: { output } };
    wait ??= live.beginWait(node);
    await live.checkpoint();
  };
  try {
    return await choiceGate(output, buildStepContext(step), park);
  } finally {
    // Of a run that failed elsewhere, a retry asks for the same choice.
    if (!live.isStopped) {
      const { [node.id]: _, ...others } = record(variables[VARIABLE.choiceGate]);
      variables[VARIABLE.choiceGate] = others;
    }
    wait?.[Symbol.dispose]();
  }
}

/** What the employee offered before the process ended, while a person was choosing. */
export const parkedOutput = ({ live: { variables }, node }: Step): unknown =>
  record(record(variables[VARIABLE.choiceGate])[node.id]).output;

/** All tasks end before a failure of one counts: work that is paid for isn't left alone. */
export async function runParallelNode(step: Step): Promise<string> {
  const tasks = step.node.config?.tasks ?? [];
  const outcomes = await Promise.allSettled(tasks.map((task, at) => runTask(step, task, at)));
  const outputs = outcomes.map((outcome) => {
    if (outcome.status === 'rejected') throw outcome.reason;
    return outcome.value;
  });
  return outputs.map((output, at) => `【${titleOf(tasks[at], at)}】\n${output}`).join('\n\n');
}

const titleOf = (task: ParallelTask | undefined, at: number) =>
  text(task?.name) || text(task?.roleId) || String(at + 1);

async function runTask(step: Step, task: ParallelTask, at: number): Promise<string> {
  const { live, node } = step;
  const key = task.id ?? String(at);
  const { roleId, model } = task;
  using _work = live.beginWork();
  await askOpenQuestions(step, key);
  const work = () => {
    const prompt = promptOf(step, task.prompt || task.goal ? task : node.config, live.variables, key);
    return live.executors.llmCall(prompt, roleId, buildStepContext(step, { key, roleId }), model);
  };
  return await live.withSeats(node, 1, work, key);
}

/** Repeats one turn, each with the result of the last, until the condition holds. */
export async function runLoopNode(step: Step): Promise<string> {
  const { live, node } = step;
  const { exitCondition, maxIterations = DEFAULT_ROUNDS, roleId, model } = node.config ?? {};
  const p0 = nameOf(node);
  if (!acceptsCondition(text(exitCondition)))
    throw new Error(t('「{p0}」的结束条件读不懂，循环不会停，没有执行', { p0 }));
  await askOpenQuestions(step);
  const rounds = Math.min(Math.max(1, Math.floor(maxIterations)), MAX_ROUNDS);
  let result = '';
  for (let iteration = 1; iteration <= rounds; iteration++) {
    result = await live.withSeats(node, 1, async () => {
      const prompt = promptOf(step, node.config, { ...live.snapshot(), result, iteration });
      const last = result === '' ? '' : `\n\n${t('上一轮的结果：')}\n${result}`;
      return await live.executors.llmCall(prompt + last, roleId, buildStepContext(step), model);
    });
    if (evaluateCondition(exitCondition, { ...live.snapshot(), result, iteration })) return result;
  }
  throw new Error(t('「{p0}」做了 {p1} 轮仍没有达到结束条件，已停下；请检查条件或每一轮的目标', { p0, p1: rounds }));
}
