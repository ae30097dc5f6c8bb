// The cards with which runs ask people. Each is answered once: by a person, or by its own default when nobody comes. A card is
// on disk before windows hear of it, and the answer to one that waited beyond the end of the application finds its run.

import { messageOf } from '../../../base/errors/messageOf.ts';
import type { CardAnswered, TaskRunNews } from '../../../bridge/requests/taskRuns.ts';
import type { HumanConfirmRequest, TaskNodeState } from '../../../bridge/requests/tasks.ts';
import { CHOICE_GATE, confirmNodeId, parkableAtQuit, parkedDecisionText } from '../../tasks/parkedChoice.ts';
import type { WorkspaceTask } from '../../tasks/store/task.ts';
import type { HumanDecision } from '../../workflow/engine/executors.ts';
import { revisableAncestors } from '../../workflow/engine/revisions.ts';
import {
  isHighRiskConfirm,
  isUnattendedSpec,
  UnattendedTimers,
  unattendedNote,
} from '../../workflow/turns/unattended.ts';
import type { LiveTaskRun } from '../liveRun.ts';
import { type CardResolver, cardKey } from './cardIo.ts';
import { readChatReply } from './chatReply.ts';
import { type RunCardsNeeds, sayDecision, sayRelease } from './needs.ts';
import { ParkedCards } from './parkedCards.ts';
import { assertTargets, type CardAt, type ChatAnswer, decisionOf, type GivenReply } from './reply.ts';

type CardNews = Extract<TaskRunNews, { kind: 'human-confirm-requested' }>;

interface OpenCard extends CardAt {
  card?: HumanConfirmRequest;
  resolve?: CardResolver;
}

/** Their options say all; the transcript repeats only what somebody wrote. */
const GOVERNANCE_SOURCES: ReadonlySet<string | undefined> = new Set([
  'acceptance_failed',
  'breaker',
  'upstream_skipped',
]);

export class RunCards {
  readonly #needs: RunCardsNeeds;
  readonly #parked: ParkedCards;
  readonly #timers: UnattendedTimers;
  readonly #now: () => number;
  /** By `cardKey`, in the order in which they were opened. */
  readonly #open = new Map<string, OpenCard>();

  constructor(needs: RunCardsNeeds, releaseMs?: () => number) {
    this.#needs = needs;
    this.#now = needs.now ?? Date.now;
    this.#timers = new UnattendedTimers((key) => this.#release(key), releaseMs);
    this.#parked = new ParkedCards(needs, releaseMs);
  }

  /** To be called with each card on its way to windows: gives what they are to hear. */
  requested(runId: string, news: CardNews): CardNews {
    const { nodeId, humanConfirm } = news;
    const run = this.#needs.live.get(runId);
    if (!run) return news;
    const key = cardKey(runId, nodeId);
    const card = this.#withRelease(key, { ...humanConfirm, nodeId });
    const shown = card.source === CHOICE_GATE && this.#park(run, card) ? { ...card, parked: true } : card;
    this.#open.set(key, { ...this.#open.get(key), runId, nodeId, card: shown });
    run.writePendingConfirm(shown);
    const { conversationId, taskName: title } = run;
    if (conversationId) {
      const { question } = shown;
      this.#needs.notices.notifyTaskQuestion({ conversationId, requestId: key, question, title, runId });
    }
    return { ...news, humanConfirm: shown };
  }

  /** Gives the function that takes the card away, for a step that no longer waits. */
  register(runId: string, nodeId: string, resolve: CardResolver): () => void {
    const key = cardKey(runId, nodeId);
    const opened: OpenCard = { ...this.#open.get(key), runId, nodeId, resolve };
    this.#open.set(key, opened);
    return () => {
      if (this.#open.get(key)?.resolve !== resolve) return;
      const run = this.#needs.live.get(runId);
      if (run?.isActive()) this.#close(run, nodeId);
      else this.#forget(key);
    };
  }

  /** For a step that asks something while a card of it is open. */
  freeCardId(runId: string, nodeId: string): string {
    const isOpen = (id: string) => this.#open.get(cardKey(runId, id))?.resolve;
    let id = nodeId;
    for (let count = 2; isOpen(id); count++) id = `${nodeId}#${count}`;
    return id;
  }

  getPendingHumanConfirmKey(runId: string): string | undefined {
    const [first] = this.#cardsOf(runId);
    return first && cardKey(runId, first.nodeId);
  }

  /** Fails when the answer isn't allowed; then the card stays. */
  async respondHumanConfirm(at: CardAt, reply: GivenReply): Promise<CardAnswered> {
    const { runId, nodeId } = at;
    const run = this.#needs.live.get(runId);
    const opened = this.#open.get(cardKey(runId, nodeId));
    if (run && opened?.resolve) {
      const { workflow } = run;
      assertTargets(reply.targetNodeIds, () => revisableAncestors(workflow, confirmNodeId(nodeId)).map(({ id }) => id));
      return this.#answer(run, opened, decisionOf(reply, this.#now()));
    }
    if (run?.isActive()) {
      this.#close(run, nodeId);
      return { ok: false, stale: true };
    }
    const answered = await this.#parked.answer(at, reply);
    if (!answered.ok) run?.emit({ kind: 'human-confirm-resolved', nodeId });
    return answered;
  }

  /** What somebody says in the task's chat while its run waits. Never answers one of several cards at random. */
  respondHumanConfirmWithReply(runId: string, message: string, requestKey?: string): ChatAnswer {
    const { live, log } = this.#needs;
    const run = live.get(runId);
    const open = this.#cardsOf(runId).filter((one) => !requestKey || requestKey === cardKey(runId, one.nodeId));
    const [opened] = open;
    if (!run || !opened) return { ok: false };
    if (open.length > 1) {
      log.warn('runOrchestrator', '多张 human_confirm 卡同时挂起，拒绝用聊天回复随机 resolve', {
        runId,
        count: open.length,
      });
      return { ok: false, ambiguous: true };
    }
    const { card = { nodeId: opened.nodeId, question: '' } } = opened;
    const node = run.workflow.nodes.find(({ id }) => id === confirmNodeId(opened.nodeId));
    const said = readChatReply(card, message, isHighRiskConfirm({ ...card, node }));
    if (!said) return { ok: false, undecided: true };
    if (card.source !== CHOICE_GATE) sayDecision(run, opened.nodeId, message.trim());
    this.#settle(run, opened, { ...said, respondedAt: this.#now() });
    const outcome = said.approved
      ? '人审节点收到文字回复 → resolve(true) 继续（不重跑）'
      : '人审节点收到否定回复 → resolve(false) 按修改意见返工';
    log.info('runOrchestrator', outcome, { runId, nodeId: opened.nodeId });
    return { ok: true };
  }

  /** Somebody has begun to answer: the card waits for them, however long. */
  holdAutoRelease({ runId, nodeId }: CardAt): { readonly ok: boolean } {
    const key = cardKey(runId, nodeId);
    const opened = this.#open.get(key);
    const run = this.#needs.live.get(runId);
    if (!run || !opened?.resolve || !opened.card) return { ok: this.#parked.hold({ runId, nodeId }) };
    if (opened.card.autoReleaseHeld) return { ok: true };
    if (!this.#timers.has(key)) return { ok: false };
    this.#timers.clear(key);
    const { autoReleaseAt: _, ...card } = opened.card;
    opened.card = { ...card, autoReleaseHeld: true };
    run.writePendingConfirm(opened.card);
    run.emit({ kind: 'human-confirm-held', nodeId });
    return { ok: true };
  }

  /** While a choice is open others go on working: after a crash its answer finds what they have done. */
  stepDone(runId: string): void {
    const run = this.#needs.live.get(runId);
    const choice = this.#cardsOf(runId).find(({ card }) => card?.parked)?.card;
    if (run && choice) this.#park(run, choice);
  }

  /** Whatever was settled for somebody who wasn't there. */
  recordUnattended(runId: string, nodeId: string, note: string): void {
    const run = this.#needs.live.get(runId);
    if (run) sayRelease(run, nodeId, note);
  }

  /** At the end of the application: whether the run waits for its answer until after the next start. */
  parkForQuit(runId: string, nodeStates: Readonly<Record<string, TaskNodeState>>): boolean {
    const run = this.#needs.live.get(runId);
    const cards = this.#cardsOf(runId).flatMap(({ card }) => card ?? []);
    const card = cards.findLast(({ source }) => source === CHOICE_GATE) ?? cards.at(-1);
    if (!run || !card || !parkableAtQuit(card, cards.length, nodeStates) || !this.#park(run, card)) return false;
    if (cards.length > 1) run.writePendingConfirm();
    run.writePendingConfirm({ ...card, parked: true });
    this.#forgetRun(runId);
    this.#needs.log.info('runOrchestrator', '应用退出，停在等人处的运行已挂起，重启后可接着处理', {
      ...{ runId, nodeId: card.nodeId, source: card.source },
    });
    return true;
  }

  /** The run is over, and so are its questions. */
  runEnded(runId: string): void {
    this.#forgetRun(runId);
    this.#needs.parkedChoices.removeParkedChoice(runId);
  }

  /** Once, after the start, when the records of earlier runs are settled. */
  armParkedChoiceReleases(): number {
    return this.#parked.armReleases();
  }

  /** For words in the chat of a task that has no live run. */
  respondParkedChoiceForTask(taskId: string, message: string): Promise<ChatAnswer> {
    return this.#parked.answerInChat(taskId, message);
  }

  /** The task begins a new run: nobody needs the answers that older ones wait for. */
  dropParkedChoices(task: WorkspaceTask): void {
    this.#parked.drop(task);
  }

  /** False when the run doesn't wait for an answer from after a restart. */
  cancelParkedChoice(runId: string): boolean {
    return this.#parked.cancel(runId);
  }

  #withRelease(key: string, card: HumanConfirmRequest): HumanConfirmRequest {
    const { unattended } = card;
    this.#timers.clear(key);
    if (!isUnattendedSpec(unattended) || unattended.manual) return card;
    const autoReleaseLabel = unattended.action ?? unattended.label;
    return { ...card, autoReleaseAt: this.#timers.arm(key), autoReleaseLabel };
  }

  /** So that even after a crash the answer finds the run. False when that isn't certain; the card is open all the same. */
  #park(run: LiveTaskRun, { nodeId, source, requireComment }: HumanConfirmRequest): boolean {
    const { log, parkedChoices } = this.#needs;
    try {
      const parked = run.parkedChoice(nodeId);
      if (!parked) return false;
      parkedChoices.saveParkedChoice({
        ...parked,
        ...(source && { source }),
        ...(requireComment && { requireComment }),
      });
      return true;
    } catch (error) {
      const message = '选择闸门续跑现场写入失败（不影响本次等待，只是重启后接不上）';
      log.warn('runOrchestrator', message, { runId: run.runId, error: messageOf(error) });
      return false;
    }
  }

  #answer(run: LiveTaskRun, opened: OpenCard, decision: HumanDecision): CardAnswered {
    const { card, nodeId } = opened;
    const isGovernance = GOVERNANCE_SOURCES.has(card?.source);
    const said = parkedDecisionText(card ?? {}, isGovernance ? { ...decision, selectedOption: undefined } : decision);
    sayDecision(run, nodeId, said);
    this.#settle(run, opened, decision);
    return { ok: true };
  }

  /** The card is gone before its step goes on: a second answer finds nothing. */
  #settle(run: LiveTaskRun, { card, nodeId, resolve }: OpenCard, decision: HumanDecision): void {
    if (card?.source === CHOICE_GATE) this.#needs.parkedChoices.removeParkedChoice(run.runId);
    this.#close(run, nodeId);
    resolve?.(decision);
  }

  #release(key: string): void {
    const opened = this.#open.get(key);
    const run = opened && this.#needs.live.get(opened.runId);
    const spec = opened?.card?.unattended;
    if (!run || !opened?.resolve || !isUnattendedSpec(spec)) return;
    const { approved, selectedOption, reply, label } = spec;
    const about = { runId: run.runId, nodeId: opened.nodeId, label };
    try {
      sayRelease(run, opened.nodeId, unattendedNote(label));
      const decision = decisionOf({ approved, selectedOption, reply }, this.#now());
      const { ok } = this.#answer(run, opened, { ...decision, unattended: true });
      this.#needs.log.info('runOrchestrator', '无人操作，已按默认放行', { ...about, ok });
    } catch (error) {
      this.#needs.log.warn('runOrchestrator', '无人操作放行失败', { ...about, error: messageOf(error) });
    }
  }

  #cardsOf(runId: string): readonly OpenCard[] {
    return [...this.#open.values()].filter((opened) => opened.runId === runId && opened.resolve);
  }

  #close(run: LiveTaskRun, nodeId: string): void {
    this.#forget(cardKey(run.runId, nodeId));
    run.writePendingConfirm(undefined, nodeId);
    run.emit({ kind: 'human-confirm-resolved', nodeId });
  }

  #forget(key: string): void {
    this.#timers.clear(key);
    this.#open.delete(key);
    this.#needs.notices.questionClosed(key);
  }

  #forgetRun(runId: string): void {
    for (const [key, opened] of [...this.#open]) if (opened.runId === runId) this.#forget(key);
  }
}
