// Joins the rule engine's queue to the approval gate: each request that waits there gets a card, and the decision goes back to
// the session that asked.

import { present, record } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { EngineApproval } from '../../../bridge/requests/approvals.ts';
import { describeToolInput } from '../call/subjects.ts';
import type { ApprovalDecision } from '../decisions.ts';
import { type ApprovalGate, type DecisionDetail, engineApprovalKey } from '../gate/gate.ts';
import type { ApprovalEngine } from '../ruleEngine.ts';

/** As an agent's session takes it. */
export interface WireDecision {
  readonly decision: ApprovalDecision;
  readonly reason?: string;
  readonly prefix?: readonly string[];
}

export interface AskingSession {
  /** False when it waits for no such request. */
  respondToPermission(requestId: string, approved: boolean, decision?: WireDecision): boolean;
  cancel(): void;
}

export interface EngineQueueNeeds {
  /**
   * Only these two methods are needed: one opens a card, the other closes it when the decision
   * fell elsewhere.
   */
  readonly gate: Pick<ApprovalGate, 'trackExternalApproval' | 'settleExternalApproval'>;
  /** Those that may have asked, the likeliest first. */
  readonly sessionsOf: (request: EngineApproval) => readonly (AskingSession | undefined)[];
}

/**
 * `ok` is false in two cases: the engine no longer had the request open, or no session took the
 * decision.
 */
export interface Delivery {
  readonly ok: boolean;
  readonly message?: string;
}

type Queue = Pick<ApprovalEngine, 'on' | 'approve' | 'reject'>;

export function bridgeEngineApprovals(needs: EngineQueueNeeds, engine: Queue): void {
  const { gate } = needs;
  engine.on('approval:pending', (request) => {
    // `id`, `status` and `createdAt` are taken out so that they don't travel on to the card with
    // `...asked`; the id returns as part of the external key.
    const { id, toolName, toolInput, description, status, createdAt, ...asked } = request;
    const input = record(toolInput);
    const ask = { ...asked, toolName, subject: describeToolInput(toolName, input), reason: description };
    const onDecision = (approved: boolean, detail: DecisionDetail) =>
      deliverEngineDecision(needs, engine, request, approved, detail);
    // Without a card the request stays in the queue.
    gate
      .trackExternalApproval(ask, { externalKey: engineApprovalKey(id), onDecision, toolInput: input })
      .catch(() => {});
  });
  // Serves both events, so the approval is read from `status`. The key is built from the id just
  // as when the card was opened, which is how the gate finds it.
  const settle = ({ id, status, resolvedBy = 'user' }: EngineApproval) =>
    gate.settleExternalApproval(engineApprovalKey(id), status === 'approved', resolvedBy);
  engine.on('approval:approved', settle);
  engine.on('approval:rejected', settle);
}

/**
 * Settles the request in the engine first and then offers the decision to the sessions in order
 * until one takes it. A request that was already settled stops at the first step, so no session
 * hears a second decision.
 */
export function deliverEngineDecision(
  { sessionsOf }: EngineQueueNeeds,
  engine: Pick<ApprovalEngine, 'approve' | 'reject'>,
  request: EngineApproval,
  approved: boolean,
  detail?: DecisionDetail,
): Delivery {
  const { id, permissionRequestId } = request;
  const settled = approved ? engine.approve(id, 'user') : engine.reject(id, 'user');
  if (!settled) return { ok: false, message: t('该审批已处理或不存在') };
  // Nobody waits under a permission id, so settling the engine was the whole task.
  if (!permissionRequestId) return { ok: true };
  const decision = detail && present({ decision: detail.decision, reason: detail.reason, prefix: detail.prefix });
  for (const session of sessionsOf(request)) {
    // `takes` does the delivery itself, so the loop must end at the first success.
    if (!session || !takes(session, permissionRequestId, approved, decision)) continue;
    // The cancelling follows the refusal, so the session has its answer before it stops. Other
    // refusals leave the session running.
    if (!approved && decision?.decision === 'deny_abort') cancelQuietly(session);
    return { ok: true };
  }
  // The engine's decision stands even so; only the delivery failed.
  return { ok: false, message: t('发起审批的会话已结束，裁决未送达') };
}

function takes(session: AskingSession, requestId: string, approved: boolean, decision?: WireDecision): boolean {
  try {
    // Only an explicit false means that the session doesn't know the request; a session that
    // returns nothing counts as having taken it.
    return session.respondToPermission(requestId, approved, decision) !== false;
  } catch {
    // A session that throws is treated as one that doesn't know the request, and the next one gets
    // its turn.
    return false;
  }
}

function cancelQuietly(session: AskingSession): void {
  try {
    session.cancel();
  } catch {
    // It has the refusal already.
  }
}
