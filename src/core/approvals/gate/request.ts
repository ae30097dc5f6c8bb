// The pending approval as every window gets it: what the card shows and which decisions it offers. Fields that don't
// apply are absent.

import { randomUUID } from 'node:crypto';
import { clipMiddle } from '../../../base/texts/clip.ts';
import { t } from '../../../base/texts/translate.ts';
import type { ApprovalRequest, ReviewVerdict } from '../../../bridge/requests/approvals.ts';
import { dangerReason } from '../ruleEngine.ts';
import type { CheckedAsk } from './ask.ts';
import { offeredDecisions } from './effectiveDecision.ts';
import type { Preparation } from './prepare.ts';

export type { ApprovalRequest, ReviewVerdict };

/**
 * Limits only the copy of the subject that the card shows. The link targets are added after the
 * clipping, so a long subject can't push them out.
 */
const SUBJECT_DTO_MAX = 16_000;

export function requestFor(ask: CheckedAsk, preparation: Preparation, createdAt: number): ApprovalRequest {
  const { alwaysConfirm, userRequired, linkTargets, suggestedPrefix } = preparation;
  // The prefix is withheld when the call is dangerous or the user wants to be asked, because
  // sparedQuestion then gives up before it looks at what rules allow, and a new rule would spare
  // nothing.
  const request: ApprovalRequest = {
    id: `apv_${randomUUID()}`,
    runId: ask.runId,
    conversationId: ask.conversationId,
    sessionId: ask.sessionId,
    toolName: ask.toolName,
    subject: [clipMiddle(ask.subject, SUBJECT_DTO_MAX), ...linkTargets.map((path) => `→ ${path}`)].join('\n'),
    level: preparation.level,
    reason: reasonFor(ask, preparation),
    createdAt,
    subagentId: ask.subagentId,
    networkHost: ask.networkHost,
    justification: ask.justification,
    fileChanges: ask.fileChanges,
    connector: ask.connector,
    cwd: preparation.cwd,
    autoReleaseAt: ask.autoReleaseAt,
    autoReleaseLabel: ask.autoReleaseLabel,
    suggestedPrefix: alwaysConfirm || userRequired ? undefined : suggestedPrefix,
    availableDecisions: offeredDecisions(ask, preparation),
    consequence: ask.consequence?.cls,
    outsideStepIntent: ask.consequence?.note === 'external_unintended' || undefined,
  };
  // Drops undefined only, so false, 0 and empty texts would stay. That is why outsideStepIntent
  // turns false into undefined above. The cast restores the type that Object.fromEntries loses.
  return Object.fromEntries(Object.entries(request).filter(([, value]) => value !== undefined)) as typeof request;
}

/** What makes the call dangerous, and what the asker says. */
function reasonFor({ reason }: CheckedAsk, { alwaysConfirmReasons: dangers }: Preparation): string {
  // Dangers come first, on a line of their own, ahead of the asker's words.
  const told = dangers.length > 0 ? [dangerReason(dangers), reason] : [reason];
  // An empty reason is filtered out, so a call with no dangers and the reason '' gets the general
  // sentence instead of a blank card.
  return told.filter(Boolean).join('\n') || t('智能体请求执行需要授权的操作');
}
