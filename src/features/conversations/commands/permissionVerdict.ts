// A person's answer to the permission request of a running turn, given in the conversation. The approval gate decides when
// it holds the request; otherwise the answer goes straight to the agent. Never fails.

import { type Loose, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { Sent } from '../../../bridge/requests/index.ts';
import { type ApprovalDecision, isAllowDecision, parseRespondDecision } from '../../../core/approvals/decisions.ts';
import { type ApprovalGate, type ApprovalResult, conversationApprovalKey } from '../../../core/approvals/gate/gate.ts';
import type { ConversationOrchestrator } from '../turns/orchestrator.ts';

const MAX_ID = 256;
/** Only the gate can remember what is allowed from now on. */
const neededGate: readonly ApprovalDecision[] = ['allow_session', 'allow_prefix', 'allow_always'];

export interface VerdictNeeds {
  readonly gate: Pick<ApprovalGate, 'respondExternalApproval' | 'cancelExternalApproval'>;
  readonly orchestrator: Pick<ConversationOrchestrator, 'respondPermission'>;
}

export async function respondConversationPermission(
  { gate, orchestrator }: VerdictNeeds,
  verdict: Sent<'CONVERSATION_PERMISSION_RESPOND'>,
): Promise<ApprovalResult> {
  const conversationId = text(verdict.id);
  const requestId = text(verdict.requestId);
  if (![conversationId, requestId].every((id) => id !== '' && id.length <= MAX_ID)) {
    return { ok: false, message: t('审批裁决参数不完整') };
  }
  const answer = answerOf(verdict);
  const key = conversationApprovalKey(conversationId, requestId);
  const { found, ...result } = await gate.respondExternalApproval(key, answer);
  if (found) return result;

  const parsed = parseRespondDecision(answer);
  if (!parsed.ok) return parsed;
  const { requested, reason } = parsed;
  const isLowered = neededGate.includes(requested);
  const decision = isLowered ? 'allow_once' : requested;
  const detail = { decision, ...(reason && { reason }) };
  if (!(await orchestrator.respondPermission(conversationId, requestId, isAllowDecision(decision), detail))) {
    const message = t('该审批已处理或不存在');
    gate.cancelExternalApproval(key, message);
    return { ok: false, message };
  }
  if (!isLowered) return { ok: true, decision };
  return { ok: true, decision, degraded: true, message: t('审批通道暂不可用，已按「仅这次允许」处理') };
}

/** Without a decision, anything but a true `approved` is a no. */
function answerOf(verdict: Sent<'CONVERSATION_PERMISSION_RESPOND'>): Loose {
  const { approved, decision, rememberForSession, reason, prefix } = verdict;
  const isDecided = (decision ?? null) !== null;
  return { approved: isDecided ? approved : approved === true, decision, rememberForSession, reason, prefix };
}
