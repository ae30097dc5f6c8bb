// What a running turn asks of people. A request to use a tool goes to the approval gate, which may decide by itself; for a
// message from a chat program nobody can be asked, so it is declined there. Whatever is open when the turn ends is closed.

import { setTimeout as wait } from 'node:timers/promises';
import { type Loose, present } from '../../../../base/loose.ts';
import { t } from '../../../../base/texts/translate.ts';
import { broadcast } from '../../../../bridge/pushes.ts';
import {
  type ApprovalGate,
  conversationApprovalKey,
  type DecisionCallback,
} from '../../../../core/approvals/gate/gate.ts';
import type { PermissionRequestPayload } from '../../../../core/engines/protocol/permissionRequest.ts';
import type { DecisionDetail } from '../../../../core/engines/session.ts';
import type { ConversationStore } from '../../conversationStore.ts';
import type { ConversationOrchestrator } from '../orchestrator.ts';
import type { RunningTurn, RunningTurns, TurnState } from '../runningTurns.ts';
import type { ConversationEvents, RequestEnd } from '../windows/conversationEvents.ts';
import type { DesktopNotices } from '../windows/desktopNotices.ts';
import type { Timeline } from '../windows/timeline.ts';
import { type ApprovalNotice, approvalDecisionText } from '../windows/timelineTexts.ts';

const REVIEW_POLL_MS = 300;
const MAX_REVIEW_MS = 120_000;

export interface PermissionsNeeds {
  readonly gate: Pick<
    ApprovalGate,
    'bridgeConversationPermission' | 'externalApprovalState' | 'respondExternalApproval' | 'cancelExternalApproval'
  >;
  readonly turns: Pick<RunningTurns, 'user' | 'autonomous' | 'of' | 'isImConversation'>;
  readonly conversations: Pick<ConversationStore, 'setStatus'>;
  readonly events: Pick<ConversationEvents, 'emitConversationRuntimeEvent'>;
  readonly timeline: Pick<Timeline, 'writeTimelineEntry'>;
  readonly notices: Pick<DesktopNotices, 'questionClosed'>;
  /** Passes a decision on to the engine that waits for it. */
  readonly respondPermission: ConversationOrchestrator['respondPermission'];
}

/** The gate remembers what is allowed for the whole chat. An agent that did so, too, would miss a stricter mode. */
export const detailForAgent = (detail: DecisionDetail): DecisionDetail =>
  detail.decision === 'allow_session' ? { ...detail, decision: 'allow_once' } : detail;

export class Permissions {
  readonly #needs: PermissionsNeeds;

  constructor(needs: PermissionsNeeds) {
    this.#needs = needs;
  }

  /** Settles when the request is decided or a person has been asked. */
  async emitPermissionRequest(
    conversationId: string,
    { speakerName, state }: Pick<RunningTurn, 'speakerName' | 'state'>,
    request: PermissionRequestPayload,
  ): Promise<void> {
    const { gate, turns, respondPermission, conversations } = this.#needs;
    const { requestId, toolName, toolInput } = request;
    let approvedByPolicy: boolean | undefined;
    let isPending = false;
    const decide: DecisionCallback = async (approved, { decision, reason, prefix }) => {
      if (!isPending) approvedByPolicy = approved;
      const detail = present({ decision, reason, prefix });
      const ok = await respondPermission(conversationId, requestId, approved, detail);
      state.pendingApprovals.delete(requestId);
      if (isPending) await this.#goOn(conversationId, state);
      return { ok };
    };

    state.pendingApprovals.set(requestId, { toolName, toolInput });
    const result = await gate
      .bridgeConversationPermission({ ...request, conversationId }, decide)
      .catch(() => 'pending');
    isPending = true;
    if (result !== 'pending' && approvedByPolicy !== undefined) {
      await this.#note(conversationId, requestId, { toolName, approved: approvedByPolicy, decider: 'auto' });
    } else if (turns.isImConversation(conversationId)) {
      await this.declinePendingForIm(conversationId, request);
    } else {
      await conversations.setStatus(conversationId, 'wait_user');
      // Decided, or stopped, in the meantime.
      if (!state.pendingApprovals.has(requestId)) return;
      // The gate shows a card of its own, if it holds the request.
      const held = gate.externalApprovalState(conversationApprovalKey(conversationId, requestId)) !== 'none';
      const push = { conversationId, speakerName, ...request, ...(held && { held }) };
      broadcast('CONVERSATION_PERMISSION_REQUEST', push);
    }
  }

  /** While a model reviews the request it may still be allowed. */
  async declinePendingForIm(
    conversationId: string,
    { requestId, toolName }: Pick<PermissionRequestPayload, 'requestId' | 'toolName'>,
  ): Promise<void> {
    const { gate, respondPermission } = this.#needs;
    const key = conversationApprovalKey(conversationId, requestId);
    const reason = t(
      '这条消息来自聊天软件，没有人能在电脑上确认这一步，已自动拒绝。请换一种不需要确认的做法，或在回复里告诉对方需要到电脑上的 Quorvane 确认。',
    );
    const deadline = performance.now() + MAX_REVIEW_MS;
    const isHeld = gate.externalApprovalState(key) !== 'none';
    while (gate.externalApprovalState(key) === 'reviewing' && performance.now() < deadline) await wait(REVIEW_POLL_MS);
    if (isHeld && gate.externalApprovalState(key) === 'none') return;

    const { found } = await gate.respondExternalApproval(key, { approved: false, reason }, 'auto');
    const notice = { toolName, approved: false, decider: 'auto' } as const;
    if (found) await this.#note(conversationId, requestId, notice, { channel: 'im' });
    else await respondPermission(conversationId, requestId, false, { reason });
  }

  /** The engine waited too long and went on by itself. */
  async onApprovalTimeout(conversationId: string, requestId: string): Promise<void> {
    const { gate, turns } = this.#needs;
    const state = [turns.user, turns.autonomous]
      .map((running) => running.get(conversationId)?.state)
      .find((each) => each?.pendingApprovals.has(requestId));
    const toolName = state?.pendingApprovals.get(requestId)?.toolName ?? '';
    state?.pendingApprovals.delete(requestId);
    gate.cancelExternalApproval(conversationApprovalKey(conversationId, requestId), t('等待确认超时，AI 已按默认处理'));
    await this.#note(conversationId, requestId, { toolName, approved: false, decider: 'auto', timedOut: true });
    if (state) await this.#goOn(conversationId, state);
  }

  /** Leave that was asked for is no longer needed. */
  revokeTurnApprovals(conversationId: string, { pendingApprovals }: TurnState): void {
    for (const requestId of pendingApprovals.keys()) {
      const key = conversationApprovalKey(conversationId, requestId);
      this.#needs.gate.cancelExternalApproval(key, t('这个请求已失效（回合已结束）'));
    }
    pendingApprovals.clear();
  }

  /** At the end of a turn nobody waits for its answers any more. */
  async closeOpenRequests(conversationId: string, state: TurnState, reason: RequestEnd): Promise<void> {
    const open = [...state.recorder.openRequests];
    this.revokeTurnApprovals(conversationId, state);
    state.recorder.openRequests.clear();
    state.pendingQuestions.clear();
    for (const [requestId, requestKind] of open) this.#close(conversationId, requestId, requestKind, reason);
    if (open.length > 0) await this.#goOn(conversationId, state);
  }

  async markRequestAnswered(
    conversationId: string,
    requestId: string,
    requestKind: string,
    reason: RequestEnd = 'answered',
  ): Promise<void> {
    const { turns } = this.#needs;
    this.#close(conversationId, requestId, requestKind, reason);
    for (const running of [turns.user, turns.autonomous]) {
      const state = running.get(conversationId)?.state;
      state?.pendingQuestions.delete(requestId);
      if (state?.recorder.openRequests.delete(requestId)) await this.#goOn(conversationId, state);
    }
  }

  #close(conversationId: string, requestId: string, requestKind: string, reason: RequestEnd): void {
    const closed = { conversationId, requestId, requestKind, reason } as const;
    this.#needs.events.emitConversationRuntimeEvent({ kind: 'request-closed', ...closed });
    void this.#needs.notices.questionClosed(requestId);
  }

  /** A running conversation is at work again once it waits for nobody. */
  async #goOn(conversationId: string, { pendingApprovals, recorder }: TurnState): Promise<void> {
    const isWaiting = pendingApprovals.size + recorder.openRequests.size > 0;
    if (!isWaiting && this.#needs.turns.of(conversationId)) {
      await this.#needs.conversations.setStatus(conversationId, 'active');
    }
  }

  async #note(conversationId: string, requestId: string, notice: ApprovalNotice, more: Loose = {}): Promise<void> {
    await this.#needs.timeline.writeTimelineEntry(conversationId, 'approval-decision', approvalDecisionText(notice), {
      data: { ...notice, requestId, ...more },
      dedupeKey: `${notice.toolName}|${notice.timedOut ? 'timeout' : notice.approved}`,
    });
  }
}
