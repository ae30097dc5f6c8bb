// Cards that ask for what a step lacks, such as a key or a file. Who doesn't come in time counts as not having it: the step is
// skipped, or goes on without. Whoever has begun to type is waited for.

import { t } from '../../../base/texts/translate.ts';
import type { DependencyRequest } from '../../../bridge/requests/taskRuns.ts';
import { UnattendedTimers, unattendedNote } from '../../workflow/turns/unattended.ts';
import { CUSTOMER_INPUT_CARD_ID } from '../dependencies/customerInputs.ts';
import type { DependencyGate, DependencyGateEvents } from '../dependencies/gate.ts';
import { cardKey } from './cardIo.ts';
import { type RunCardsNeeds, sayRelease } from './needs.ts';
import type { CardAt } from './reply.ts';

/**
 * The gate comes as a function because it is itself built with this class as its listener, and so
 * needn't exist yet when the constructor runs.
 */
export interface DependencyCardsNeeds extends Pick<RunCardsNeeds, 'live' | 'notices'> {
  /** It keeps the cards, and tells this class of them. */
  readonly gate: () => Pick<DependencyGate, 'amend' | 'list' | 'submit'>;
}

/**
 * An open card either has a timer running or is held, and both are kept under the same `cardKey`.
 * The gate calls `requested` and `resolved`; `hold` stops the clock for somebody who is at work; a
 * timer that runs out leads to `#release`, which hands in a skip through the gate.
 */
export class DependencyCards implements DependencyGateEvents {
  readonly #needs: DependencyCardsNeeds;
  readonly #timers: UnattendedTimers;
  /** By `cardKey`: somebody works on them. */
  readonly #held = new Set<string>();

  constructor(needs: DependencyCardsNeeds, releaseMs?: () => number) {
    this.#needs = needs;
    this.#timers = new UnattendedTimers((key) => void this.#release(key), releaseMs);
  }

  /**
   * Also called by `#release` to give a card another term. A card that is held gets no timer,
   * however often it is announced.
   */
  requested(card: DependencyRequest): void {
    const { gate, live, notices } = this.#needs;
    const { runId, nodeId, nodeName } = card;
    const key = cardKey(runId, nodeId);
    // The gate's copy is amended first, so that the event below carries the deadline or the hold.
    // If the gate returns nothing, the card goes out as it came.
    const shown = gate().amend(
      card,
      this.#held.has(key)
        ? { autoReleaseHeld: true }
        : { autoReleaseAt: this.#timers.arm(key), autoReleaseLabel: releaseLabel(nodeId) },
    );
    const run = live.get(runId);
    run?.emit({ kind: 'dependency-requested', nodeId, nodeName, dependencyRequest: shown ?? card });
    if (!run?.conversationId) return;
    const { conversationId, taskName: title } = run;
    const question = t('「{p0}」需要你补充：{p1}', { p0: nodeName, p1: titlesOf(card) });
    notices.notifyTaskQuestion({ conversationId, requestId: noticeOf(card), question, title, runId });
  }

  /**
   * A step's next card has the same key, so a timer or hold left behind would carry over to it.
   */
  resolved(runId: string, nodeId: string): void {
    const key = cardKey(runId, nodeId);
    this.#timers.clear(key);
    this.#held.delete(key);
    this.#needs.notices.questionClosed(noticeOf({ runId, nodeId }));
    this.#needs.live.get(runId)?.emit({ kind: 'dependency-resolved', nodeId });
  }

  /**
   * Holding twice is fine and sends no second event. Without an open card nothing is marked, or
   * the step's next card would start out held.
   */
  hold({ runId, nodeId }: CardAt): { readonly ok: boolean } {
    const { gate, live } = this.#needs;
    const key = cardKey(runId, nodeId);
    if (this.#held.has(key)) return { ok: true };
    const held = gate().amend({ runId, nodeId }, { autoReleaseHeld: true });
    if (!held) return { ok: false };
    this.#held.add(key);
    this.#timers.clear(key);
    const { nodeName } = held;
    // The same kind of event as for a new card, now with the hold in it, but without another
    // notice.
    live.get(runId)?.emit({ kind: 'dependency-requested', nodeId, nodeName, dependencyRequest: held });
    return { ok: true };
  }

  async #release(key: string): Promise<void> {
    const { gate, live } = this.#needs;
    // Takes what stands before the first colon, so run ids must not contain one. A step's id may,
    // as the whole key is compared below.
    const [runId = ''] = key.split(':', 1);
    // A function, because the card is looked up again after the skip was tried, when it may have
    // been settled.
    const open = () =>
      gate()
        .list(runId)
        .find((card) => cardKey(runId, card.nodeId) === key);
    const card = open();
    if (!card) return;
    const { nodeId } = card;
    const { ok } = await gate().submit({ runId, nodeId, action: 'skip' });
    const run = live.get(runId);
    // Uses the card as found before the skip, since its titles are still needed once it is closed.
    if (ok && run) sayRelease(run, nodeId, unattendedNote(releaseNote(card)));
    // Somebody is handing it in right now.
    if (!ok && open()) this.requested(card);
  }
}

/**
 * Raising and closing a notice must give the same id, such as "r:dep:write" for step "write" of
 * run "r".
 */
const noticeOf = ({ runId, nodeId }: CardAt) => `${runId}:dep:${nodeId}`;

const titlesOf = ({ asks }: DependencyRequest) => asks.map(({ title }) => title).join(t('、'));

/**
 * Shown while the card waits; `releaseNote` says afterwards what was done. Both make the same
 * distinction, so change them together.
 */
const releaseLabel = (nodeId: string) =>
  nodeId === CUSTOMER_INPUT_CARD_ID ? t('按「客户未提供」继续') : t('先跳过这一步（补上后可从这一步继续）');

const releaseNote = (card: DependencyRequest) =>
  card.nodeId === CUSTOMER_INPUT_CARD_ID
    ? t('按「客户未提供」继续，用到这些资料的步骤照常执行')
    : t('跳过这一步，产出按「待配置」处理（待配置：{p0}）', { p0: titlesOf(card) });
