// The answer to a permission request, as the agent's process and the runtime service take it. Whatever is malformed or
// contradicts itself becomes a denial or the narrowest allowance, never more than the person gave.

import type { DesktopFrame } from '../../../../agent/contract.ts';
import { present, text } from '../../../base/loose.ts';
import {
  APPROVAL_REASON_MAX,
  type ApprovalDecision,
  isAllowDecision,
  isApprovalDecision,
} from '../../approvals/decisions.ts';
import type { DecisionDetail } from '../session.ts';

export interface NormalizedDecision {
  readonly allow: boolean;
  readonly decision: ApprovalDecision;
  /** Only with a denial. */
  readonly reason?: string;
  /** Only with "allow_prefix". */
  readonly prefix?: readonly string[];
}

const MAX_PREFIX_WORDS = 16;
const PREFIX_WORD = /^[^\0-\x1f\x7f]{1,256}$/;

/** The command words, trimmed; nothing when a single one can't be used. */
export function cleanPermissionPrefix(value: unknown): string[] | undefined {
  if (!Array.isArray(value) || value.length === 0 || value.length > MAX_PREFIX_WORDS) return undefined;
  const words = value.map((word) => text(word).trim());
  return words.every((word) => PREFIX_WORD.test(word)) ? words : undefined;
}

export function normalizePermissionDecision(approved: boolean, detail: DecisionDetail = {}): NormalizedDecision {
  const decision = agreedDecision(approved === true, detail.decision);
  if (!isAllowDecision(decision)) return present({ allow: false, decision, reason: cleanReason(detail.reason) });
  if (decision !== 'allow_prefix') return { allow: true, decision };
  const prefix = cleanPermissionPrefix(detail.prefix);
  return prefix ? { allow: true, decision, prefix } : { allow: true, decision: 'allow_once' };
}

function agreedDecision(isAllowed: boolean, given: unknown): ApprovalDecision {
  const decision = isApprovalDecision(given) ? given : isAllowed ? 'allow_once' : 'deny_continue';
  return isAllowDecision(decision) === isAllowed ? decision : 'deny_continue';
}

const cleanReason = (reason: unknown): string | undefined =>
  text(reason)
    .replace(/[\0-\x08\x0b\x0c\x0e-\x1f\x7f\u2028\u2029]/g, '')
    .trim()
    .slice(0, APPROVAL_REASON_MAX) || undefined;

/** Only an agent that declares "approval_decisions_v2" learns more than yes, no and "for this session". */
export const buildControlResponseFrame = (
  requestId: string,
  approved: boolean,
  detail: DecisionDetail | undefined,
  takesDecisions: boolean,
): Extract<DesktopFrame, { readonly type: 'control_response' }> => {
  const decided = normalizePermissionDecision(approved, detail);
  return {
    type: 'control_response',
    request_id: requestId,
    behavior: decided.allow ? 'allow' : 'deny',
    ...decisionFields(decided, takesDecisions),
  };
};

/** The same answer for the runtime service, which refuses a call without `session_key`. */
export const buildApprovalResolveBody = (
  sessionId: string,
  requestId: string,
  approved: boolean,
  detail: DecisionDetail | undefined,
  takesDecisions: boolean,
) => {
  const decided = normalizePermissionDecision(approved, detail);
  return {
    session_key: sessionId,
    session_id: sessionId,
    request_id: requestId,
    choice: decided.allow ? 'allow' : 'deny',
    ...decisionFields(decided, takesDecisions),
  };
};

const decisionFields = ({ decision, reason, prefix }: NormalizedDecision, takesDecisions: boolean) =>
  present({
    remember_for_session: decision === 'allow_session' ? (true as const) : undefined,
    reason,
    decision: takesDecisions ? decision : undefined,
    prefix: takesDecisions ? prefix : undefined,
  });
