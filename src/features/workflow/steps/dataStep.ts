// A step that works with real numbers: what the employee hands in is checked against the step's contract, sent back once,
// and refused after that.

import { t } from '../../../base/texts/translate.ts';
import { dataContractTurn } from '../contract/contract.ts';
import { buildDataContractDirective } from '../contract/directive.ts';
import { isOutputKey, nameOf } from '../document/definition.ts';
import type { StepContext } from '../engine/executors.ts';
import { nodeVariable } from '../engine/run.ts';
import { buildStepContext, type Step } from './stepContext.ts';

/**
 * Returns the employee's words, while the checked data go to the step's `data` variable. It asks
 * twice at most, and throws when neither answer passes.
 */
export async function runDataNode(
  step: Step,
  prompt: string,
  roleId: string | undefined,
  stepContext: StepContext,
): Promise<string> {
  const { live, node } = step;
  const { config = {} } = node;
  const turn = dataContractTurn(config);
  const ask = (message: string, context: StepContext) =>
    live.executors.llmCall(message, roleId, turn.ctx(context), config.model);
  // Each attempt is reported, failed ones too, before anything is decided on it.
  const check = (reply: string, attempt: 1 | 2) => {
    const checked = turn.check(reply);
    live.emit('node:data_check', { node, attempt, ok: checked.ok, problems: checked.problems });
    return checked;
  };

  const upstream = upstreamKeys(step);
  // Upstream names are handed on only from two on; a single one gives an empty list.
  const directive = buildDataContractDirective(config, live.variables, upstream.length > 1 ? upstream : []);
  const message = `${prompt}\n${directive}`;
  let reply = await ask(message, stepContext);
  let checked = check(reply, 1);
  // Unavailable data skip the second try and end in the error below.
  if (!checked.ok && !checked.unavailable) {
    if (live.isStopped) throw new Error(t('工作流已停止'));
    // Built anew after the first answer, so the second ask carries `executedTools` as they stand
    // now and not those in `stepContext`.
    const { executedTools } = buildStepContext(step);
    const problems = checked.problems.map((problem) => `- ${problem.message}`);
    const feedback = [
      '',
      t('【系统对账没通过，请重做】'),
      ...problems,
      t('请回到数据源重新取数、用代码重新计算，修正后按原格式完整重交（含数据块）。不要只改数据块里的数字去凑平。'),
    ];
    // The first message is repeated whole, with the problems after it.
    reply = await ask(`${message}\n${feedback.join('\n')}`, { ...stepContext, executedTools });
    checked = check(reply, 2);
  }
  const p0 = nameOf(node);
  if (checked.unavailable) {
    const why = { p0, p1: checked.unavailable };
    throw new Error(t('「{p0}」拿不到真实数据：{p1}。补上数据来源（上传文件 / 连接器 / 知识库）后重跑这一步。', why));
  }
  if (!checked.ok) {
    const problems = checked.problems.map((problem) => problem.message).join('；');
    throw new Error(t('「{p0}」的数据没通过核对：{p1}', { p0, p1: problems }));
  }
  // Reached only with a passed check, so refused data never get into the variables.
  live.variables[nodeVariable(node, 'data')] = checked.data;
  return reply;
}

/**
 * Names the variable that holds each earlier step's output. With `outputKey` "sales" that is
 * "sales" once it has a value, else the step's `result` variable.
 */
function upstreamKeys({ live: { graph, variables }, node }: Step): string[] {
  return graph
    .predecessorsOf(node.id)
    .filter(({ type }) => type !== 'start')
    .map((before) => {
      const key = before.config?.outputKey;
      return isOutputKey(key) && variables[key] !== undefined ? key : nodeVariable(before, 'result');
    });
}
