// What an employee asks leave for in a step. Rules and the chat's mode decide as they do in a chat, or a person at a card. When
// nobody comes, the answer is no, and the employee goes on without it.

import { present } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import { isRuntimeCatastrophic } from '../../../core/approvals/call/consequence.ts';
import { conversationAsk } from '../../../core/approvals/gate/conversationAsk.ts';
import type { ApprovalGate, DecisionCallback } from '../../../core/approvals/gate/gate.ts';
import type { ApprovalLevel } from '../../../core/approvals/levels.ts';
import { automationOfMode } from '../../../core/approvals/modes.ts';
import type { ApprovalEngine } from '../../../core/approvals/ruleEngine.ts';
import type { PermissionRequestPayload } from '../../../core/engines/protocol/permissionRequest.ts';
import type { EngineSession } from '../../../core/engines/session.ts';
import type { RunTraceRecorder } from '../../../core/telemetry/traces/recorder.ts';
import type { RuntimeState } from '../../conversations/settings/runtimeState.ts';
import { detailForAgent } from '../../conversations/turns/questions/permissions.ts';
import { approvalToolLabel } from '../../conversations/turns/windows/timelineTexts.ts';
import { inspectToolArgs } from '../toolArguments.ts';
import type { TurnTag } from './turn.ts';
import type { PermissionDecision, TurnGovernanceHooks } from './turnHooks.ts';
import { unattendedNote, unattendedReleaseMs } from './unattended.ts';

export interface StepPermissionNeeds {
  readonly approvalGate: Pick<
    ApprovalGate,
    'trackExternalApproval' | 'cancelExternalApproval' | 'registerApprovalAutoReleaseHold'
  >;
  readonly approvalRules: Pick<ApprovalEngine, 'check'>;
  readonly runtimeState: Pick<RuntimeState, 'getConversationModeState'>;
  readonly runTraces: Pick<RunTraceRecorder, 'flag'>;
}

export interface AskingTurn {
  readonly session: Pick<EngineSession, 'sessionId' | 'respondToPermission'>;
  readonly tag: TurnTag;
  readonly hooks?: Pick<TurnGovernanceHooks, 'decidePermission' | 'onPermissionSettled'> | undefined;
  /** Somebody refused a request and wants the turn to end. */
  readonly onAbort: (toolName: string) => void;
}

interface Waiting {
  readonly toolName: string;
  /** Absent where it waits for a person, however long. */
  readonly release: NodeJS.Timeout | undefined;
  /**
   * Comes from the gate when the hold is registered; #forget calls it once the request is no
   * longer waiting.
   */
  readonly endHold: () => void;
}

/** What the gate decides by itself. */
const TO_THE_GATE: ReadonlySet<string> = new Set(['dangerous_command', 'sql_destructive']);

/**
 * A request passes through take, which refuses it, allows it or hands it to #ask. An asked request
 * stays in #waiting until one of four things happens: a decision, the unattended timer, the
 * agent's own timeout, or the end of the turn. Each of these goes through #forget, which removes
 * the entry, so whichever comes first settles the request and the later ones find nothing.
 */
export class StepPermissions {
  readonly #needs: StepPermissionNeeds;
  readonly #turn: AskingTurn;
  /** By request id. */
  readonly #waiting = new Map<string, Waiting>();
  /**
   * Set once by end and not reset, so an instance serves a single turn.
   */
  #isOver = false;

  constructor(needs: StepPermissionNeeds, turn: AskingTurn) {
    this.#needs = needs;
    this.#turn = turn;
  }

  /** Settles when the request is decided or a person has been asked. */
  async take(request: PermissionRequestPayload): Promise<void> {
    const { requestId, toolInput, toolName } = request;
    const { hooks, tag } = this.#turn;
    // Findings below "block" don't stop a call here. The two codes in TO_THE_GATE are left out
    // even at "block", so such a call goes on to the hook and, unless that settles it, to the
    // gate.
    const blocked = inspectToolArgs(toolName, toolInput).filter(
      ({ code, level }) => level === 'block' && !TO_THE_GATE.has(code),
    );
    if (blocked.length > 0) {
      // A trace entry needs both ids; the refusal below happens with or without them.
      if (tag.runId && tag.nodeId) this.#needs.runTraces.flag(tag.runId, tag.nodeId, blocked, `agent:${toolName}`);
      this.#deny(requestId, blocked.map(({ message }) => message).join('；'));
      return;
    }
    // A missing hook, one that gives nothing and one that rejects all count as "default", so a
    // broken hook leads to the ordinary approval and not to a refusal.
    const decision = (await hooks?.decidePermission?.(request).catch(() => undefined)) ?? 'default';
    // The turn can end while the hook is being awaited. Going on would put an entry into #waiting
    // after end has emptied it, and nothing would withdraw that card.
    if (this.#isOver) return;
    // The plain word "default" and an "ask" keep the request as it came. The object form of
    // "default" swaps in its folder as cwd, which then also counts when the rules are checked.
    if (decision === 'default' || decision.decision === 'ask') await this.#ask(request, decision);
    else if (decision.decision === 'default') await this.#ask({ ...request, cwd: decision.folder }, 'default');
    else if (decision.decision === 'deny') this.#deny(requestId, decision.reason);
    else this.#turn.session.respondToPermission(requestId, true);
  }

  /** The agent waited too long and went on by itself. */
  timedOut(requestId: string): void {
    // No entry means that the request was already settled or was answered without asking, so there
    // is nothing to report.
    const waiting = this.#waiting.get(requestId);
    if (!waiting) return;
    const { toolName } = waiting;
    this.#turn.tag.onUnattended?.(
      t('审批等待超时，运行时按默认处理了这次操作「{p0}」（默认拒绝）', { p0: approvalToolLabel(toolName) }),
    );
    // The agent gets no answer here, unlike in #release, because it has already gone on.
    this.#withdraw(requestId, t('等待确认超时，AI 已按默认处理'));
  }

  /** The turn has ended: nobody waits for its answers any more, and no late one does anything. */
  end(): void {
    // Set before the entries are withdrawn, so that a take still awaiting its hook stops when it
    // resumes.
    this.#isOver = true;
    // The keys are copied first, since #withdraw deletes from the map during the loop.
    for (const requestId of [...this.#waiting.keys()]) this.#withdraw(requestId, t('这个请求已失效（回合已结束）'));
  }

  async #ask(request: PermissionRequestPayload, decision: Extract<PermissionDecision, object> | 'default') {
    const { approvalGate } = this.#needs;
    const { session, tag } = this.#turn;
    const { requestId, toolName } = request;
    const asked = decision !== 'default' && decision.decision === 'ask' ? decision : undefined;
    const ask = conversationAsk({ ...request, conversationId: tag.conversationId ?? '' });
    // A hook that asks supplies its own class and note, and these replace what conversationAsk
    // worked out.
    const consequence = asked ? { cls: asked.assessment.cls, note: asked.note } : ask.consequence;
    const externalKey = keyOf(session.sessionId, requestId);
    // Where nobody would hear of it, nothing is settled for people: the agent waits as long as it can.
    const releaseMs = tag.onUnattended ? unattendedReleaseMs() : undefined;
    // Unreferenced, so a waiting card alone doesn't keep the process alive. Without a release time
    // there is no timer, and clearTimeout accepts undefined.
    const release = releaseMs === undefined ? undefined : setTimeout(() => this.#release(requestId), releaseMs).unref();
    // The gate receives a way to stop the timer; the request then stays open until somebody
    // decides or the turn ends.
    const endHold = approvalGate.registerApprovalAutoReleaseHold(externalKey, () => clearTimeout(release));
    // Entered before the gate is awaited, because a decision, a timeout or the end of the turn may
    // arrive meanwhile and has to find the entry.
    this.#waiting.set(requestId, { toolName, release, endHold });
    await approvalGate.trackExternalApproval(
      {
        ...ask,
        ...present({ runId: tag.runId, sessionId: session.sessionId, consequence }),
        level: this.#levelOf(request, consequence?.note !== undefined),
        reason: [asked?.reason, request.description].filter(Boolean).join(' · '),
        source: 'tool-call',
        ...(releaseMs !== undefined && { autoReleaseAt: Date.now() + releaseMs, autoReleaseLabel: t('拒绝这次操作') }),
      },
      { externalKey, toolInput: ask.callInput, onDecision: this.#decided(requestId) },
    );
  }

  /** The gate has the last word: it looks at files, scripts and the company's rules as well. */
  #levelOf(request: PermissionRequestPayload, mustAsk: boolean): ApprovalLevel {
    // Comes before the rules and the mode, so neither can lower it.
    if (isRuntimeCatastrophic(request)) return 'elevated';
    const { approvalRules, runtimeState } = this.#needs;
    const { toolInput, toolName, cwd } = request;
    const { mode } = runtimeState.getConversationModeState(this.#turn.tag.conversationId ?? '');
    try {
      const level = approvalRules.check(toolName, toolInput, { level: automationOfMode(mode), ...present({ cwd }) });
      // A consequence with a note rules out "auto" but changes no other level: "auto" becomes
      // "normal", "elevated" stays "elevated".
      return mustAsk && level === 'auto' ? 'normal' : level;
    } catch {
      return 'normal'; // what the rules can't judge, a person does
    }
  }

  /**
   * An arrow field, so that `this` holds when the gate calls it back later.
   */
  readonly #decided =
    (requestId: string): DecisionCallback =>
    (approved, { decision, prefix, reason }) => {
      // Removing the entry first makes the first answer the one that counts: a second decision, or
      // one after a release, gets `ok: false` and doesn't reach the agent.
      const waiting = this.#forget(requestId);
      if (!waiting) return { ok: false };
      const detail = detailForAgent(present({ decision, prefix, reason }));
      const ok = this.#turn.session.respondToPermission(requestId, approved, detail);
      // The agent is answered before the turn is told to end, so the refusal is sent even when the
      // abort closes things down.
      if (decision === 'deny_abort') this.#turn.onAbort(waiting.toolName);
      return { ok };
    };

  /** Nobody has answered. */
  #release(requestId: string): void {
    // Read before #withdraw deletes the entry; the note needs the name.
    const toolName = this.#waiting.get(requestId)?.toolName;
    if (toolName === undefined) return;
    const note = unattendedNote(
      t('拒绝这次操作「{p0}」（对外 / 高危操作不会自动放行），AI 收到拒绝后接着做', {
        p0: approvalToolLabel(toolName),
      }),
    );
    // The card is closed first, then the agent is refused, and only then is the note passed on.
    this.#withdraw(requestId, note);
    this.#deny(requestId, t('无人审批，已按默认拒绝'));
    this.#turn.tag.onUnattended?.(note);
  }

  #deny(requestId: string, reason: string | undefined): void {
    this.#turn.session.respondToPermission(requestId, false, { decision: 'deny_continue', ...present({ reason }) });
  }

  #withdraw(requestId: string, message: string): void {
    // Forgotten before the gate is told, so a callback set off by the cancellation finds no entry
    // and sends the agent nothing.
    this.#forget(requestId);
    this.#needs.approvalGate.cancelExternalApproval(keyOf(this.#turn.session.sessionId, requestId), message);
  }

  #forget(requestId: string): Waiting | undefined {
    const waiting = this.#waiting.get(requestId);
    clearTimeout(waiting?.release);
    waiting?.endHold();
    // `delete` is true only while the entry exists, so the hook hears of each asked request once,
    // however many paths arrive here.
    if (this.#waiting.delete(requestId)) this.#turn.hooks?.onPermissionSettled?.();
    return waiting;
  }
}

/**
 * JSON keeps the two ids apart. Joined by a colon, "a:b" with "c" and "a" with "b:c" would give
 * the same key; as arrays they differ. Tracking, hold and cancellation must all build the key
 * here.
 */
const keyOf = (sessionId: string, requestId: string): string => `step:${JSON.stringify([sessionId, requestId])}`;
