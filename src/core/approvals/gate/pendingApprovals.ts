// The requests that wait for a decision, each shown to every window from its "approval:requested" to its one
// "approval:settled". While a decision is under way nothing else can end the request.

import type { Broadcast } from '../../../bridge/pushes.ts';
import type { CheckedAsk } from './ask.ts';
import type { Asked } from './effectiveDecision.ts';
import type { Preparation } from './prepare.ts';
import { type ApprovalRequest, requestFor } from './request.ts';

/** Who asked, and hears how the request ends. */
export interface Owner<Decide> {
  /** Only of requests that live elsewhere. */
  readonly externalKey?: string;
  readonly decide: Decide;
  /** The request ended without a decision. */
  readonly drop: () => void;
}

export interface PendingApproval<Decide> extends Asked {
  /** Replaced by a new one at each change. */
  request: ApprovalRequest;
  readonly ask: CheckedAsk;
  readonly owner: Owner<Decide>;
  readonly reminder: NodeJS.Timeout | undefined;
  settling: boolean;
}

export interface PendingNeeds {
  readonly broadcast: Broadcast;
  readonly now: () => number;
  readonly stillWaitingIntervalMs: number;
}

const MAX_PENDING = 1000;

export class PendingApprovals<Decide> {
  readonly #entries = new Map<string, PendingApproval<Decide>>();
  readonly #holds = new Map<string, () => unknown>();
  readonly #needs: () => PendingNeeds;

  /** What it needs may change while it lives. */
  constructor(needs: () => PendingNeeds) {
    this.#needs = needs;
  }

  get isFull(): boolean {
    return this.#entries.size >= MAX_PENDING;
  }

  get(id: string): PendingApproval<Decide> | undefined {
    return this.#entries.get(id);
  }

  withKey(externalKey: string): PendingApproval<Decide> | undefined {
    return this.#entries.values().find(({ owner }) => owner.externalKey === externalKey);
  }

  requests(): ApprovalRequest[] {
    return [...this.#entries.values()].map(({ request }) => ({ ...request }));
  }

  add(ask: CheckedAsk, preparation: Preparation, owner: Owner<Decide>, reviewing: boolean): PendingApproval<Decide> {
    const { now, stillWaitingIntervalMs } = this.#needs();
    const request = { ...requestFor(ask, preparation, now()), ...(reviewing && { reviewing }) };
    const remind = () =>
      this.#needs().broadcast('APPROVAL_STILL_WAITING', { id: request.id, waitedMs: now() - request.createdAt });
    const reminder = stillWaitingIntervalMs > 0 ? setInterval(remind, stillWaitingIntervalMs).unref() : undefined;
    const entry = { ...preparation, ask, request, owner, reminder, settling: false };
    this.#entries.set(request.id, entry);
    this.show(entry, request);
    return entry;
  }

  show(entry: PendingApproval<Decide>, request: ApprovalRequest): void {
    entry.request = request;
    this.#needs().broadcast('APPROVAL_REQUESTED', request);
  }

  isOpen(entry: PendingApproval<Decide>): boolean {
    return this.#entries.has(entry.request.id) && !entry.settling;
  }

  /** The only way out. Whoever calls it has seen that the request was open. */
  end(entry: PendingApproval<Decide>, end: { approved: boolean; cancelled?: true; message?: string }): void {
    clearInterval(entry.reminder);
    this.#entries.delete(entry.request.id);
    this.#needs().broadcast('APPROVAL_SETTLED', { id: entry.request.id, ...end });
  }

  /** False when it has ended already or is being decided. */
  withdraw(entry: PendingApproval<Decide>, message?: string): boolean {
    if (!this.isOpen(entry)) return false;
    this.end(entry, { approved: false, cancelled: true, ...(message && { message }) });
    entry.owner.drop();
    return true;
  }

  withdrawAll(matches: (ask: CheckedAsk) => boolean, message?: string): PendingApproval<Decide>[] {
    return [...this.#entries.values()].filter((entry) => matches(entry.ask) && this.withdraw(entry, message));
  }

  registerHold(externalKey: string, hold: () => unknown): () => void {
    this.#holds.set(externalKey, hold);
    return () => {
      if (this.#holds.get(externalKey) === hold) this.#holds.delete(externalKey);
    };
  }

  /** Stops the owner from settling the request by itself. Whether the request now waits for a person. */
  hold(id: string): boolean {
    const entry = this.#entries.get(id);
    if (!entry || entry.settling || entry.request.autoReleaseAt === undefined) {
      return entry?.request.autoReleaseHeld === true;
    }
    const hold = this.#holds.get(entry.owner.externalKey ?? '');
    if (!hold) return false;
    try {
      hold();
    } catch {
      return false; // the owner's own deadline stands
    }
    const { autoReleaseAt: _, ...request } = entry.request;
    this.show(entry, { ...request, autoReleaseHeld: true });
    return true;
  }
}
