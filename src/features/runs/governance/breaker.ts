// A step has used what it may: a person decides whether it goes on.

import { CodedError } from '../../../base/codedError.ts';
import { headOf } from '../../../base/texts/clip.ts';
import { t } from '../../../base/texts/translate.ts';
import { GOVERNANCE_CONFIRM_OPTIONS } from '../../../bridge/vocabulary/longTaskCards.ts';
import { nameOf } from '../../workflow/document/definition.ts';
import type { ErrorMarks } from '../../workflow/engine/executors.ts';
import { stoppedError } from '../../workflow/stopped.ts';
import type { DeliveryDecision } from '../../workflow/turns/turnHooks.ts';
import { makeVerdict } from '../acceptance/acceptance.ts';
import { askCard } from '../cards/ask.ts';
import type { BreakerKind } from '../cards/breakerKind.ts';
import { handOn, lackingBefore } from './accept.ts';
import type { NodeAttempt } from './attempt.ts';
import { ABNORMAL_OUTPUT_MIN_CHARS } from './limits.ts';
import { limitsOf } from './meter.ts';
import type { RunGovernance } from './runGovernance.ts';
import { writtenBy } from './stepFiles.ts';
import { usageText } from './usage.ts';

/**
 * Puts a step that ran into its limit before a person and turns the answer into a delivery
 * decision. askAtLimit first flags and publishes the usage and records the breaker, then waits for
 * the card. More allowance leads to another turn, finishing goes through handOn like an accepted
 * result, and anything else fails the step. The meter is shared with the attempt, so a grant
 * outlasts this call.
 */
const SHOWN_OUTPUT_CHARS = 300;
const SHOWN_FILES = 10;

export async function askAtLimit(
  governance: RunGovernance,
  attempt: NodeAttempt,
  kind: BreakerKind,
  said: string,
): Promise<DeliveryDecision> {
  const { needs } = governance;
  const { meter, node, signal } = attempt;
  const { id: nodeId } = node;
  const used = usageText(kind, meter);
  governance.flag(nodeId, `breaker_${kind}`, used);
  governance.publishMeter(nodeId, meter, true);
  needs.recordBreaker({ scope: 'node', nodeId, kind, at: Date.now() });
  // Enough text or a single written file counts as a result. It decides only what happens when
  // nobody answers: finish with it, or stop the step.
  const hasResult = said.trim().length >= ABNORMAL_OUTPUT_MIN_CHARS || writtenBy(attempt).length > 0;
  const { choice, reply, unattended } = await askCard(needs, {
    ...{ cardId: nodeId, nodeName: nameOf(node), source: 'breaker', signal },
    question: t('「{node}」已用到这一步的上限（{limit}），还没做完。接下来怎么办？', {
      node: nameOf(node),
      limit: usageText(kind, limitsOf(meter)),
    }),
    detail: detailOf(governance, attempt, used, said),
    options: GOVERNANCE_CONFIRM_OPTIONS.breaker,
    ...{ approveChoice: 'grant', rejectChoice: 'stop_node', textChoice: 'instruct', textWhenApproved: true },
    unattended: hasResult
      ? { choice: 'finish', label: t('用已有的结果收尾，不多花费'), action: t('用已有的结果收尾') }
      : { choice: 'stop_node', label: t('停止这一步，不多花费'), action: t('停止这一步') },
  });
  // Cleared before the abort check, so that an aborted run doesn't leave the breaker recorded as
  // open.
  needs.recordBreaker(undefined);
  if (signal.aborted) return { action: 'fail', error: stoppedError() };
  if (choice === 'grant' || choice === 'instruct') {
    // Counted before persisting and publishing, so both carry the new grant.
    meter.grants += 1;
    governance.persist(true);
    governance.publishMeter(nodeId, meter, true);
    // An empty reply falls back to the standard request to finish the step.
    return {
      action: 'continue',
      message: reply || t('接着做完这一步：补上还缺的部分，再给出完整的交付。已经做好的不要重做。'),
    };
  }
  if (choice === 'finish') {
    // No judge ran for this verdict, hence 0 rounds; the gaps come from the last judgement, if
    // there was one.
    const missing = lackingBefore(governance, nodeId);
    const verdict = makeVerdict(nodeId, 'accepted_by_human', 0, Date.now(), undefined, { missing });
    return handOn(governance, attempt, unattended ? { ...verdict, unattended } : verdict, said);
  }
  // Unlike 'stop' on the acceptance card, this doesn't cancel the run; it returns an error marked
  // against retries.
  const error = new CodedError('GOVERNANCE_STEP_STOPPED', t('「{node}」用到上限后已停止', { node: nameOf(node) }));
  return { action: 'fail', error: Object.assign(error, { __workflowNoRetry: true } satisfies ErrorMarks) };
}

function detailOf(governance: RunGovernance, attempt: NodeAttempt, usage: string, said: string): string {
  const output = headOf(said.trim(), SHOWN_OUTPUT_CHARS);
  // Duplicates go before the cut, so a file written five times takes one of the ten places.
  const files = [...new Set(writtenBy(attempt))].slice(0, SHOWN_FILES).join('、');
  const missing = lackingBefore(governance, attempt.node.id).join('；');
  return [
    t('已用：{usage}', { usage }),
    output && t('目前的产出（摘要）：{p0}', { p0: output }),
    files && t('已写出的文件：{p0}', { p0: files }),
    missing && t('还缺：{p0}', { p0: missing }),
  ]
    .filter(Boolean)
    .join('\n');
}
