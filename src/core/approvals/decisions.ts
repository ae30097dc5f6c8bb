// The decisions with which a person answers an approval request, and how an answer from a page is read.

import { type Loose, text } from '../../base/loose.ts';
import { t } from '../../base/texts/translate.ts';
import { APPROVAL_DECISIONS, type ApprovalDecision } from '../../bridge/vocabulary/approvals.ts';

export { APPROVAL_DECISIONS, type ApprovalDecision };

export const APPROVAL_REASON_MAX = 2000;

export type ParsedDecision =
  | {
      readonly ok: true;
      readonly requested: ApprovalDecision;
      /** Of refusals only: why, for the agent. */
      readonly reason?: string;
      /** Of "allow_prefix" only: the command words as they came, checked where the rule is written. */
      readonly prefix?: unknown;
    }
  | { readonly ok: false; readonly message: string };

export const isApprovalDecision = (value: unknown): value is ApprovalDecision =>
  APPROVAL_DECISIONS.some((decision) => decision === value);

export const isAllowDecision = (decision: ApprovalDecision): boolean => decision.startsWith('allow_');

/** Reads { decision } or, in the older form, { approved, rememberForSession }; with either a reason and a prefix. */
export function parseRespondDecision(answer: Loose): ParsedDecision {
  const requested = answer.decision ?? decisionOfFlags(answer);
  if (requested === undefined) return { ok: false, message: t('审批裁决参数不完整') };
  if (!isApprovalDecision(requested)) return { ok: false, message: t('审批决策不合法') };
  const allows = isAllowDecision(requested);
  if (typeof answer.approved === 'boolean' && answer.approved !== allows) {
    return { ok: false, message: t('审批决策与允许 / 拒绝标记不一致') };
  }
  const reason = allows ? '' : cleanDecisionReason(answer.reason);
  return {
    ok: true,
    requested,
    ...(reason && { reason }),
    ...(requested === 'allow_prefix' && { prefix: answer.prefix }),
  };
}

function decisionOfFlags({ approved, rememberForSession }: Loose): ApprovalDecision | undefined {
  if (typeof approved !== 'boolean') return undefined;
  if (!approved) return 'deny_continue';
  return rememberForSession === true ? 'allow_session' : 'allow_once';
}

/** Line feeds and tabs stay; other control characters mean nothing to an agent. */
const cleanDecisionReason = (reason: unknown): string =>
  text(reason)
    .replace(/[\0-\x08\x0b-\x1f\x7f]/g, '')
    .trim()
    .slice(0, APPROVAL_REASON_MAX);
