// The approval gate holds every question whether a tool call may run until a person, a rule or a model has answered it.
// Callers await the answer or, when the request lives elsewhere, are called back with it. Nothing here throws to its
// caller, and nothing survives a restart.

import { userFacingError } from '../../../base/errors/userFacing.ts';
import { type Loose, record, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import { broadcast } from '../../../bridge/pushes.ts';
import type { ApprovalResult } from '../../../bridge/requests/approvals.ts';
import { type ApprovalDecision, isAllowDecision, parseRespondDecision } from '../decisions.ts';
import { type ApprovalAsk, type CheckedAsk, normalizeAsk } from './ask.ts';
import { type FindToolPolicy, withConnector } from './connectorLevel.ts';
import { type ConversationPermission, conversationAsk } from './conversationAsk.ts';
import { auditDecision, auditFailure } from './decisionAudit.ts';
import {
  type AllowConnectorTool,
  type AppendPrefixRule,
  applyAlwaysAllowTool,
  type EffectiveDecision,
  resolveDecision,
} from './effectiveDecision.ts';
import { type DecisionLog, SessionMemory } from './grants.ts';
import { JustApprovedCalls, type Road } from './justApproved.ts';
import { type PendingApproval, PendingApprovals, type PendingNeeds } from './pendingApprovals.ts';
import { type Asker, type Outcome, type Preparation, type PreparationOptions, prepare } from './prepare.ts';
import type { ApprovalRequest, ReviewVerdict } from './request.ts';

export interface GateOptions extends PendingNeeds, PreparationOptions {
  readonly appendPrefixRule: AppendPrefixRule;
  readonly allowConnectorToolAlways?: AllowConnectorTool;
  readonly toolPolicy?: FindToolPolicy;
  /** Stops the turn after "deny_abort", and reports its own failures. */
  readonly abortTurn?: (asker: Asker) => unknown;
  /** Lets a model judge a request beside the person; nothing when no review runs. A failure is no verdict. */
  readonly review?: (ask: CheckedAsk, preparation: Preparation) => Promise<ReviewVerdict | undefined> | undefined;
}

export interface Foreseen {
  readonly refusal: Outcome | undefined;
  /** No rule and no mode spares the question. */
  readonly isDangerous: boolean;
  readonly askingRule: Preparation['askingRule'];
}

export interface ApprovalAnswer {
  readonly approved: boolean;
  readonly denyReason?: string;
}

export interface DecisionDetail {
  /** What takes effect. */
  readonly decision: ApprovalDecision;
  /** What the person asked for. */
  readonly requested: ApprovalDecision;
  readonly reason?: string;
  readonly prefix?: readonly string[];
}

/** May answer { ok: false, message } when the decision reached nobody. */
export type DecisionCallback = (approved: boolean, detail: DecisionDetail) => unknown;

export interface ExternalApproval {
  /** Chosen by the request's owner; the same key never gets a second card. */
  readonly externalKey: string;
  readonly onDecision: DecisionCallback;
  readonly toolInput?: Loose;
}

export type TrackingResult = 'auto-allowed' | 'auto-denied' | 'pending';

export type { ApprovalResult };

interface Decided {
  readonly requested: ApprovalDecision;
  readonly reason?: string;
  readonly prefix?: unknown;
}

type Pending = PendingApproval<DecisionCallback>;

/** A request whose files are being looked at. */
interface Arrival {
  readonly ask: CheckedAsk;
  readonly externalKey?: string | undefined;
  /** Nobody waits for the answer any more. */
  isWithdrawn: boolean;
}

const MAX_ID_LENGTH = 256;

export const conversationApprovalKey = (conversationId: string, requestId: string): string =>
  `conversation:${JSON.stringify([conversationId, requestId])}`;

/** Of an entry in the rule engine's queue. */
export const engineApprovalKey = (approvalId: string): string => `engine:${approvalId}`;

export class ApprovalGate {
  #options: GateOptions = {
    broadcast,
    now: Date.now,
    stillWaitingIntervalMs: 30_000,
    getRules: () => [],
    isEnterpriseRule: () => false,
    conversationMode: () => undefined,
    appendPrefixRule: () => ({ ok: false }),
  };
  readonly #pending = new PendingApprovals<DecisionCallback>(() => this.#options);
  readonly #memory = new SessionMemory();
  readonly #justApproved = new JustApprovedCalls();
  readonly #arrivals = new Set<Arrival>();

  /** Options that aren't given stay as they are. */
  configureApprovalGate(options: Partial<GateOptions>): void {
    this.#options = { ...this.#options, ...options };
  }

  /** How the call would be judged, without a card and without using up an answer. */
  async foresee(ask: ApprovalAsk, toolInput = ask.callInput): Promise<Foreseen> {
    const needs = { ...this.#options, memory: this.#memory, justApproved: new JustApprovedCalls() };
    const { preparation, outcome } = await prepare(this.#checked(ask, toolInput), 'internal', toolInput, needs);
    const { alwaysConfirm: isDangerous, askingRule } = preparation;
    return { isDangerous, askingRule, refusal: outcome?.approved === false ? outcome : undefined };
  }

  async requestApproval(ask: ApprovalAsk, signal?: AbortSignal): Promise<boolean> {
    return (await this.requestApprovalDecision(ask, signal)).approved;
  }

  /** Waits as long as a person needs; an abort withdraws the request. */
  async requestApprovalDecision(ask: ApprovalAsk, signal?: AbortSignal): Promise<ApprovalAnswer> {
    if (signal?.aborted) return { approved: false };
    const asked = this.#checked(ask, ask.callInput);
    const { preparation, isWithdrawn, ...prepared } = await this.#prepare(asked, 'internal', asked.callInput);
    if (isWithdrawn || signal?.aborted) return { approved: false };
    const outcome = prepared.outcome ?? this.#refusalWhenFull();
    if (outcome) {
      auditDecision(asked, 'system', outcome);
      return outcome.approved ? { approved: true } : { approved: false, denyReason: outcome.reason };
    }

    const { promise, resolve } = Promise.withResolvers<ApprovalAnswer>();
    const entry = this.#register(asked, preparation, {
      decide: (approved, { reason }) => resolve({ approved, ...(reason && { denyReason: reason }) }),
      drop: () => resolve({ approved: false }),
    });
    const withdraw = () => void this.#pending.withdraw(entry, text(signal?.reason));
    signal?.addEventListener('abort', withdraw, { once: true });
    // Whoever heard of the new request may have ended it already.
    if (signal?.aborted) withdraw();
    const answer = await promise;
    signal?.removeEventListener('abort', withdraw);
    return answer;
  }

  /** Mirrors a request that lives elsewhere as a card, and passes the decision back. */
  async trackExternalApproval(ask: ApprovalAsk, external: ExternalApproval): Promise<TrackingResult> {
    const { externalKey, onDecision, toolInput } = external;
    const asked = this.#checked(ask, toolInput);
    const { preparation, outcome, isWithdrawn } = await this.#prepare(asked, 'external', toolInput, externalKey);
    if (isWithdrawn) return 'pending';
    if (outcome) return settleAtOnce(asked, outcome, onDecision);
    // Without a card the request stays with its owner.
    if (!this.#pending.withKey(externalKey) && !this.#pending.isFull) {
      this.#register(asked, preparation, { externalKey, decide: onDecision, drop: () => {} });
    }
    return 'pending';
  }

  bridgeConversationPermission(permission: ConversationPermission, respond: DecisionCallback): Promise<TrackingResult> {
    const ask = conversationAsk(permission);
    return this.trackExternalApproval(ask, {
      externalKey: conversationApprovalKey(permission.conversationId, permission.requestId),
      onDecision: respond,
      toolInput: ask.callInput,
    });
  }

  /** The answer of a page: { id, decision or approved, reason, prefix, alwaysAllowTool }. */
  async respondApproval(response: unknown, actor = 'user'): Promise<ApprovalResult> {
    const answer = record(response);
    const id = text(answer.id);
    if (id === '' || id.length > MAX_ID_LENGTH) return { ok: false, message: t('审批裁决参数不完整') };
    const parsed = parseRespondDecision(answer);
    if (!parsed.ok) return parsed;
    const entry = this.#pending.get(id);
    const result = await this.#settle(entry, actor, parsed);
    const isAllowed = result.decision !== undefined && isAllowDecision(result.decision);
    if (!entry || !isAllowed || answer.alwaysAllowTool !== true) return result;

    const obstacle = await applyAlwaysAllowTool(entry, actor, this.#options.allowConnectorToolAlways);
    if (obstacle === undefined) return result;
    return { ...result, degraded: true, message: [result.message, obstacle].filter(Boolean).join(t('；')) };
  }

  /** `found` tells whether the gate holds a request under the key. */
  async respondExternalApproval(
    externalKey: string,
    response: unknown,
    actor = 'user',
  ): Promise<ApprovalResult & { readonly found: boolean }> {
    const entry = this.#pending.withKey(externalKey);
    // Then the caller answers the request's owner.
    if (!entry) this.#withdrawArrivals((arrival) => arrival.externalKey === externalKey);
    if (!entry) return { ok: false, found: false };
    const parsed = parseRespondDecision(record(response));
    return { ...(parsed.ok ? await this.#settle(entry, actor, parsed) : parsed), found: true };
  }

  /** The request's owner decided it elsewhere: only the card closes. */
  settleExternalApproval(externalKey: string, approved: boolean, actor: string): void {
    this.#withdrawArrivals((arrival) => arrival.externalKey === externalKey);
    const entry = this.#pending.withKey(externalKey);
    if (!entry || entry.settling) return;
    this.#pending.end(entry, { approved });
    auditDecision(entry.ask, actor, { approved, reason: entry.request.reason });
  }

  /** Only requests that live elsewhere can be withdrawn by id. */
  cancelApproval(id: string, message?: string): boolean {
    const entry = this.#pending.get(id);
    return entry?.owner.externalKey !== undefined && this.#pending.withdraw(entry, message);
  }

  cancelExternalApproval(externalKey: string, message?: string): boolean {
    if (this.#withdrawArrivals((arrival) => arrival.externalKey === externalKey).length > 0) return true;
    const entry = this.#pending.withKey(externalKey);
    return entry !== undefined && this.#pending.withdraw(entry, message);
  }

  /** Of one conversation, those with this beginning of the tool's name, this subject, or both. */
  revokePendingApprovals(
    match: { readonly conversationId: string; readonly toolNamePrefix?: string; readonly subject?: string },
    message?: string,
  ): number {
    const { conversationId, toolNamePrefix = '', subject = '' } = match;
    if (!conversationId || (!toolNamePrefix && !subject)) return 0;
    const matches = (ask: CheckedAsk) =>
      ask.conversationId === conversationId &&
      ask.toolName.startsWith(toolNamePrefix) &&
      (!subject || ask.subject === subject);
    return this.#revoke(matches, message);
  }

  /** Of a conversation and its sessions; what a workflow run asked stays. */
  revokeConversationApprovals(
    target: { readonly conversationId?: string; readonly sessionIds?: readonly string[] },
    message?: string,
  ): number {
    const matches = ({ runId, conversationId, sessionId }: CheckedAsk) => {
      if (runId) return false;
      if (conversationId) return conversationId === target.conversationId;
      return sessionId !== undefined && target.sessionIds?.includes(sessionId) === true;
    };
    return this.#revoke(matches, message);
  }

  /** `hold` stops the owner from settling the request by itself. Gives the function that ends the registration. */
  registerApprovalAutoReleaseHold(externalKey: string, hold: () => unknown): () => void {
    return this.#pending.registerHold(externalKey, hold);
  }

  /** A person opened the card. Whether the request now waits for them. */
  holdApprovalAutoRelease(id: string): boolean {
    return this.#pending.hold(id);
  }

  externalApprovalState(externalKey: string): 'none' | 'reviewing' | 'pending' {
    const entry = this.#pending.withKey(externalKey);
    if (!entry) return 'none';
    return entry.request.reviewing ? 'reviewing' : 'pending';
  }

  listPendingApprovals(): ApprovalRequest[] {
    return this.#pending.requests();
  }

  /** For a conversation or session that is deleted. */
  clearSessionApprovalMemory(key: string): void {
    this.#memory.forget(key);
  }

  getSessionDecisionLog(key: string): DecisionLog {
    return this.#memory.decisionLog(key);
  }

  #checked(ask: ApprovalAsk, toolInput: Loose | undefined): CheckedAsk {
    return withConnector(normalizeAsk(ask), toolInput, this.#options.toolPolicy);
  }

  #refusalWhenFull(): Outcome | undefined {
    return this.#pending.isFull ? { approved: false, reason: t('待审批请求过多，已拒绝') } : undefined;
  }

  async #prepare(ask: CheckedAsk, road: Road, toolInput: Loose | undefined, externalKey?: string) {
    const needs = { ...this.#options, memory: this.#memory, justApproved: this.#justApproved };
    const arrival: Arrival = { ask, externalKey, isWithdrawn: false };
    this.#arrivals.add(arrival);
    try {
      return { ...(await prepare(ask, road, toolInput, needs)), isWithdrawn: arrival.isWithdrawn };
    } finally {
      this.#arrivals.delete(arrival);
    }
  }

  #withdrawArrivals(matches: (arrival: Arrival) => boolean): readonly Arrival[] {
    const withdrawn = [...this.#arrivals].filter((arrival) => !arrival.isWithdrawn && matches(arrival));
    for (const arrival of withdrawn) arrival.isWithdrawn = true;
    return withdrawn;
  }

  #register(ask: CheckedAsk, preparation: Preparation, owner: Pending['owner']): Pending {
    const verdict = preparation.reviewMode === 'off' ? undefined : this.#options.review?.(ask, preparation);
    const entry = this.#pending.add(ask, preparation, owner, verdict !== undefined);
    if (verdict) void this.#awaitReview(entry, verdict);
    return entry;
  }

  /** The model's consent may settle the request; its refusal only advises the person. */
  async #awaitReview(entry: Pending, verdict: Promise<ReviewVerdict | undefined>): Promise<void> {
    const review = await verdict.catch(() => undefined);
    if (!this.#pending.isOpen(entry)) return;
    if (review?.verdict === 'allow' && entry.reviewMode === 'decide') {
      await this.#settle(entry, 'agent', { requested: 'allow_once' });
    } else {
      this.#pending.show(entry, { ...entry.request, reviewing: false, ...(review && { review }) });
    }
  }

  async #settle(entry: Pending | undefined, actor: string, decided: Decided): Promise<ApprovalResult> {
    if (!entry || !this.#pending.isOpen(entry)) return { ok: false, message: t('该审批已处理或不存在') };
    entry.settling = true;
    const { requested } = decided;
    const { abortTurn, appendPrefixRule } = this.#options;
    const refusal = isAllowDecision(requested) ? await this.#refusalSince(entry) : undefined;
    const effective: EffectiveDecision = refusal
      ? { decision: 'deny_continue', message: refusal.reason }
      : await resolveDecision(entry, requested, decided.prefix, actor, appendPrefixRule);
    const { decision, message, prefix } = effective;
    const approved = isAllowDecision(decision);
    const reason = refusal?.reason ?? decided.reason;

    this.#remember(entry, decision);
    if (refusal) auditDecision(entry.ask, 'system', refusal);
    else auditDecision(entry.ask, actor, { approved, reason: reason ?? entry.request.reason });
    this.#pending.end(entry, { approved });
    const detail = { decision, requested, ...(reason && { reason }), ...(prefix && { prefix }) };
    const failure = await failureToDeliver(entry.owner.decide, approved, detail);
    if (decision === 'deny_abort') quietly(() => abortTurn?.(entry.ask));
    if (failure !== undefined) {
      auditFailure(entry.ask, t('回传失败'));
      return { ok: false, message: failure };
    }
    return { ok: true, decision, ...(decision !== requested && { degraded: true, message }) };
  }

  /** Rules may have come while the person looked at the card. */
  async #refusalSince({ ask, toolInput }: Pending): Promise<Outcome | undefined> {
    const foreseen = await this.foresee(ask, toolInput).catch(() => undefined);
    return foreseen?.refusal;
  }

  #remember({ sessionKey, grantKey, level, inputText, road, cwd, ask }: Pending, decision: ApprovalDecision): void {
    if (sessionKey === undefined) return;
    const { toolName, subject } = ask;
    const approved = isAllowDecision(decision);
    if (decision === 'allow_session') this.#memory.remember(sessionKey, grantKey, level);
    this.#memory.logDecision(sessionKey, approved ? 'allow' : 'deny', toolName, subject);
    if (approved && inputText !== undefined) {
      this.#justApproved.add({ sessionKey, toolName, inputText, road, cwd }, this.#options.now());
    }
  }

  #revoke(matches: (ask: CheckedAsk) => boolean, message?: string): number {
    const arriving = this.#withdrawArrivals(({ ask }) => matches(ask));
    const revoked = [...this.#pending.withdrawAll(matches, message), ...arriving];
    for (const { ask } of revoked) auditFailure(ask, message || 'revoked');
    return revoked.length;
  }
}

/** Passes a decision back that no person was asked for. */
async function settleAtOnce(ask: CheckedAsk, outcome: Outcome, decide: DecisionCallback): Promise<TrackingResult> {
  const { approved, reason } = outcome;
  const decision = approved ? 'allow_once' : 'deny_continue';
  const detail = { decision, requested: decision, ...(!approved && { reason }) } as const;
  const failure = await failureToDeliver(decide, approved, detail);
  const undelivered = { ...outcome, approved: false, reason: `${reason} · ${t('回传失败')}` };
  auditDecision(ask, 'system', failure === undefined ? outcome : undelivered);
  return approved ? 'auto-allowed' : 'auto-denied';
}

/** What to tell the person when the decision reached nobody. */
async function failureToDeliver(
  decide: DecisionCallback,
  approved: boolean,
  detail: DecisionDetail,
): Promise<string | undefined> {
  const undelivered = t('发起审批的会话已结束，裁决未送达');
  try {
    const { ok, message } = record(await decide(approved, detail));
    return ok === false ? text(message) || undelivered : undefined;
  } catch (error) {
    return userFacingError(error, undelivered);
  }
}

/** In the background; whoever does the work reports its failures. */
const quietly = (work: () => unknown): void =>
  void Promise.resolve()
    .then(work)
    .catch(() => {});
