// What an employee needs to know in the middle of its step: how it asks, who waits meanwhile, and how it hears the answer.

import { t } from '../../../base/texts/translate.ts';
import { WAIT_HUMAN_SENTINEL } from '../../conversations/replies/waitHuman.ts';
import type { StepContext } from '../engine/executors.ts';
import { closeCarried } from './sessionCarry.ts';
import type { CarriedSession } from './turn.ts';

/** Goes with the step's task. */
export const whenToAsk = (): string =>
  t('只有缺少必须由用户提供、又不能合理假设的信息时，才在回复末尾另起一行写 {p0}，并在前面说清楚要什么。', {
    p0: WAIT_HUMAN_SENTINEL,
  });

export interface AskedInReply {
  /** Without the mark. */
  readonly text: string;
  readonly options: readonly string[];
}

/** The session waits along; when no answer comes, nobody needs it. */
export async function askPersonInStep(
  { nodeName }: Pick<StepContext, 'nodeName'>,
  waitForHumanInput: NonNullable<StepContext['waitForHumanInput']>,
  { options, text }: AskedInReply,
  carried: CarriedSession | undefined,
): Promise<string> {
  try {
    return await waitForHumanInput({
      question: t('「{p0}」需要你回答后才能继续', { p0: nodeName }),
      detail: text,
      ...(options.length > 0 && { options }),
    });
  } catch (error) {
    if (carried) closeCarried(carried);
    throw error;
  }
}

/** `task` and `reply` are for a session that doesn't remember them. */
export function answerMessage(answer: string, before?: { readonly task: string; readonly reply: string }): string {
  const answered = [t('【用户的回答】'), answer, '', t('请按这个回答接着完成这一步，直接给最终交付物。')].join('\n');
  return before ? [before.task, `${t('【你刚才说】')}\n${before.reply}`, answered].join('\n\n') : answered;
}
