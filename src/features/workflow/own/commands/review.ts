// Has the project manager sum up what the steps of a run have made. Whoever wants it otherwise says so, and gets the next version.

import { CodedError } from '../../../../base/codedError.ts';
import { text } from '../../../../base/loose.ts';
import { getLocale, t } from '../../../../base/texts/translate.ts';
import type { Sent } from '../../../../bridge/requests/index.ts';
import { type LlmNeeds, llmOnce } from '../../../../core/models/calls/llmOnce.ts';
import { PM_ROLE_ID } from '../../../conversations/roles/projectManager.ts';

const TIMEOUT_MS = 120_000;

/**
 * Keeps nothing between calls: for the next version the caller sends the previous summary back
 * along with the wish.
 */
export async function reviewResults(
  llm: LlmNeeds,
  asked: Sent<'WORKFLOW_PM_REVIEW'>,
): Promise<{ readonly summary: string }> {
  // After trimming, blank and missing words are both empty, so plain truth tests suffice below.
  const [results, instruction, prior] = [asked.results, asked.instruction, asked.priorSummary].map((words) =>
    text(words).trim(),
  );
  if (!results) throw new CodedError('NOTHING_TO_REVIEW', t('没有可复盘的产出'));
  // Empty parts are filtered out before joining. With results alone, three parts remain: the two
  // opening sentences and the results.
  const prompt = [
    '你是 Quorvane 的项目经理。下面是一次工作流运行里各节点的产出。',
    '请从项目经理的角度写一份结构清楚、条理分明、可以直接使用的总结，用 Markdown，需要时用小标题、要点和表格。',
    prior && `【上一版总结】\n${prior}`,
    instruction && `【请按以下修正意见重做这一版总结】\n${instruction}`,
    `【各节点产出】\n${results}`,
  ];
  const summary = await llmOnce(llm, {
    ...{ purpose: 'pm-summary', roleId: PM_ROLE_ID, thinkingTask: 'pm_summary', responseLocale: getLocale() },
    prompt: prompt.filter(Boolean).join('\n'),
    timeoutMs: TIMEOUT_MS,
  });
  // Only the prior summary decides the pass: a wish without one is still logged as "first". The
  // texts themselves stay out of the log.
  llm.log.info('workflow', 'PM 复盘总结完成', {
    hasInstruction: Boolean(instruction),
    pass: prior ? 'revise' : 'first',
  });
  return { summary };
}
