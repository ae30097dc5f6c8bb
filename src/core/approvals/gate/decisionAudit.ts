// The audit trail's lines about approvals: who let which call run, who refused it, and why.

import { type AuditEntry, audit } from '../../../base/log/auditTrail.ts';
import type { CheckedAsk } from './ask.ts';
import type { Outcome } from './prepare.ts';

export function auditDecision(ask: CheckedAsk, actor: string, { approved, reason, source }: Outcome): void {
  // What the application decides by itself is the system's doing.
  const known = actor === 'auto' ? 'system' : actor;
  auditApproval(ask, { actor: known, result: approved ? 'allow' : 'deny', reason, source });
}

/** A request that ended without a decision, or whose decision reached nobody. */
export const auditFailure = (ask: CheckedAsk, reason: string): void =>
  auditApproval(ask, { actor: 'system', result: 'fail', reason });

function auditApproval(ask: CheckedAsk, entry: Pick<AuditEntry, 'actor' | 'result' | 'reason' | 'source'>): void {
  const reason = [ask.toolName, entry.reason].filter(Boolean).join(' · ');
  const sessionId = ask.conversationId ?? ask.sessionId;
  audit({ ...entry, action: 'approval.decision', subject: ask.subject, reason, sessionId });
}
