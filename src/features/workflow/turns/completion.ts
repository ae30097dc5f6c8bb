// What a step hands on when its employee has finished. A turn that ended before its time hands on nothing: it fails, and what
// was written by then stays with the error.

import { CodedError } from '../../../base/codedError.ts';
import { explainPayloadOverflow } from '../../../base/errors/payloadOverflow.ts';
import { t } from '../../../base/texts/translate.ts';
import type { TurnOutcome } from '../../../core/engines/protocol/turnEnd.ts';
import { DATA_BLOCK_START } from '../contract/dataBlock.ts';

export interface TurnEnd {
  readonly finalMessage?: string | undefined;
  readonly outcome?: Partial<TurnOutcome> | undefined;
}

const TOOL_LOOP_HALT = 'tool_loop_halt';

export class IncompleteTurnError extends CodedError {
  /** For the run's record, and for whoever tries again. */
  readonly partialOutput: string;
  /** As the engine calls it; some kinds pass by themselves. */
  readonly failureKind: string | undefined;

  constructor(reason: string, partialOutput: string, failureKind?: string) {
    super('WORKFLOW_TURN_INCOMPLETE', t('当前步骤未完成，已停止向下游交付：{reason}', { reason }));
    this.partialOutput = partialOutput;
    this.failureKind = failureKind;
  }
}

const isBlank = (text: string) => text.trim() === '';
const hasData = (text: string) => text.includes(DATA_BLOCK_START);

/** `streamed`: all that the employee wrote. `answer`: without what it wrote between its tools. */
export function workflowCompletionText(
  { finalMessage: final = '', outcome }: TurnEnd,
  streamed: string,
  answer = streamed,
): string {
  const orFinal = (text: string) =>
    !isBlank(final) && (isBlank(text) || (hasData(final) && !hasData(text))) ? final : text;
  if (outcome && isIncomplete(outcome)) {
    throw new IncompleteTurnError(reasonOf(outcome), orFinal(streamed), outcome.failure?.kind);
  }
  const keepsData = hasData(answer) || !hasData(streamed);
  return orFinal(!isBlank(answer) && keepsData ? answer : streamed);
}

export const isIncomplete = ({ completed, partial, failure, exitReason }: Partial<TurnOutcome>): boolean =>
  completed === false || partial === true || failure !== undefined || exitReason === TOOL_LOOP_HALT;

function reasonOf({ failure, exitReason }: Partial<TurnOutcome>): string {
  if (exitReason === TOOL_LOOP_HALT) return t('工具连续失败保护已中止本轮');
  const { message } = failure ?? {};
  if (message && message !== exitReason) return explainPayloadOverflow(message) ?? message;
  return t('运行时只返回了部分结果');
}
