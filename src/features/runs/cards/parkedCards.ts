// Cards that waited when the application ended, each with a file from which its run goes on. The answer starts that run again;
// only once it goes on, the file may go.

import { messageOf } from '../../../base/errors/messageOf.ts';
import type { CardAnswered, TaskRunNews } from '../../../bridge/requests/taskRuns.ts';
import type { HumanConfirmRequest } from '../../../bridge/requests/tasks.ts';
import { confirmNodeId, type ParkedChoice, parkedDecisionText } from '../../tasks/parkedChoice.ts';
import { isParkedChoiceRun, openCards, type RunPatch, type TaskRunRecord } from '../../tasks/runs/runRecord.ts';
import { markRunInterrupted } from '../../tasks/runs/settle.ts';
import type { TaskLocation, WorkspaceTask } from '../../tasks/store/task.ts';
import { tasksIn } from '../../tasks/store/tree.ts';
import type { HumanDecision } from '../../workflow/engine/executors.ts';
import { revisableAncestors } from '../../workflow/engine/revisions.ts';
import {
  isHighRiskConfirm,
  isUnattendedSpec,
  UnattendedTimers,
  unattendedNote,
} from '../../workflow/turns/unattended.ts';
import { cardKey } from './cardIo.ts';
import { readChatReply } from './chatReply.ts';
import { type RunCardsNeeds, sayDecision, sayRelease } from './needs.ts';
import { assertTargets, type CardAt, type ChatAnswer, decisionOf, type GivenReply } from './reply.ts';

/**
 * One parked card with the record and the task it was read from. `#all` builds these anew on each
 * walk through the store, so one that was held across an await may no longer match what is stored.
 */
interface Waiting {
  readonly at: TaskLocation;
  readonly run: TaskRunRecord;
  readonly card: HumanConfirmRequest;
}

/**
 * Keeps no list of its own: which cards wait is read from the run records on every call, and in
 * memory there are only the countdowns and the runs being started. A card can be answered only
 * while both its record and its file exist; a record without a file is broken off by `armReleases`
 * or `answer`.
 */
export class ParkedCards {
  readonly #needs: RunCardsNeeds;
  readonly #now: () => number;
  /**
   * By `cardKey`. Whether a key is armed also tells `hold` and `#resume` that the card is counting
   * down.
   */
  readonly #timers: UnattendedTimers;
  /** Runs that are being started with their answer. */
  readonly #resuming = new Set<string>();

  constructor(needs: RunCardsNeeds, releaseMs?: () => number) {
    this.#needs = needs;
    this.#now = needs.now ?? Date.now;
    this.#timers = new UnattendedTimers((key) => void this.#release(key), releaseMs);
  }

  /** Nobody may come now either. Gives the number of cards that will answer themselves. */
  armReleases(): number {
    const { parkedChoices } = this.#needs;
    let armed = 0;
    for (const waiting of this.#all()) {
      // Without the file no answer could ever start the run again, so it is settled now instead of
      // being shown as waiting.
      if (!parkedChoices.loadParkedChoice(waiting.run.runId)) this.#breakOff(waiting);
      else if (this.#arm(waiting)) armed += 1;
    }
    return armed;
  }

  /** Stale when nothing waits under this id. */
  async answer({ runId, nodeId }: CardAt, reply: GivenReply): Promise<CardAnswered> {
    const waiting = this.#find(runId);
    // The comparison covers both a run that doesn't wait and one that waits at another card. While
    // a first answer is still starting the run, the record shows the card as open, so only
    // `#resuming` keeps a second answer from starting it twice.
    if (waiting?.card.nodeId !== nodeId || this.#resuming.has(runId)) return { ok: false, stale: true };
    const parked = this.#needs.parkedChoices.loadParkedChoice(runId);
    if (!parked) {
      this.#breakOff(waiting);
      this.#tell(waiting.at, runId, resolved(nodeId));
      return { ok: false, stale: true };
    }
    const { workflowDef } = waiting.at.task;
    // Checked before `#resume`, so a refused target leaves file, countdown and record as they
    // were. A task without a workflow has no earlier steps, so any target given is refused there.
    assertTargets(reply.targetNodeIds, () =>
      workflowDef ? revisableAncestors(workflowDef, confirmNodeId(nodeId)).map(({ id }) => id) : [],
    );
    await this.#resume(parked, decisionOf(reply, this.#now()));
    return { ok: true };
  }

  /** There is nothing to go on from but the steps that are done: as if the application had ended in the middle of one. */
  #breakOff({ at, run }: Waiting): void {
    // The true moment isn't known, so the last trace of the task stands in for it, but never one
    // before the run began: started at 5 and updated at 9 gives 9, updated at 3 gives 5.
    const brokenOffAt = Math.max(run.startedAt, at.task.updatedAt);
    this.#write(at, run, { ...markRunInterrupted(run, at.task, 'parked-choice-lost', brokenOffAt), ...NO_CARDS });
  }

  async answerInChat(taskId: string, message: string): Promise<ChatAnswer> {
    // If several runs of the task wait, the words go to the last one in the order of the store.
    const waiting = [...this.#all()].findLast(({ at }) => at.task.id === taskId);
    const parked = waiting && this.#needs.parkedChoices.loadParkedChoice(waiting.run.runId);
    if (!parked) return { ok: false };
    const { at, card } = waiting;
    // A card's id isn't always a step's id: a second card of `write` is called `write#2`. So the
    // step is looked up by what `confirmNodeId` gives.
    const node = at.task.workflowDef?.nodes.find(({ id }) => id === confirmNodeId(card.nodeId));
    const said = readChatReply(card, message, isHighRiskConfirm({ ...card, node }));
    if (!said) return { ok: false, undecided: true };
    // Goes through `answer` so that the chat meets the same checks as a click. A start that fails
    // rejects here too, and a stale card comes back as a plain `ok: false`.
    const { ok } = await this.answer({ runId: parked.runId, nodeId: parked.nodeId }, said);
    return { ok };
  }

  /** False when the card wouldn't answer itself anyway. */
  hold({ runId, nodeId }: CardAt): boolean {
    const waiting = this.#find(runId);
    const key = cardKey(runId, nodeId);
    if (waiting?.card.nodeId !== nodeId) return false;
    // Holding twice is fine: the first call has cleared the timer, so without this line the second
    // would report false for a card that is held.
    if (waiting.card.autoReleaseHeld) return true;
    if (!this.#timers.has(key)) return false;
    this.#timers.clear(key);
    // The deadline leaves the record together with the timer, or windows would go on showing a
    // countdown that no longer runs.
    const { autoReleaseAt: _, ...card } = waiting.card;
    this.#write(waiting.at, waiting.run, only({ ...card, autoReleaseHeld: true }));
    this.#tell(waiting.at, runId, { kind: 'human-confirm-held', nodeId });
    return true;
  }

  drop(task: WorkspaceTask): void {
    // The matches are collected before the first one is ended, because `#end` writes to the very
    // records that `#all` walks through.
    for (const waiting of [...this.#all()].filter(({ at }) => at.task.id === task.id)) {
      this.#end(waiting);
      this.#tell(waiting.at, waiting.run.runId, resolved(waiting.card.nodeId));
    }
  }

  cancel(runId: string): boolean {
    const { emit, parkedChoices } = this.#needs;
    const waiting = this.#find(runId);
    if (!waiting) {
      // A file can be left although no record waits any more. Removing it still counts as a
      // cancel; with no task at hand, the news carries no place and no step states.
      if (!parkedChoices.loadParkedChoice(runId)) return false;
      parkedChoices.removeParkedChoice(runId);
      emit({ runId, groupSessionId: '', at: this.#now(), kind: 'run-cancelled', nodeStates: {} });
      return true;
    }
    this.#end(waiting);
    const { at, run } = waiting;
    const { departmentId, task, workspaceId } = at;
    const place = { workspaceId, departmentId, taskId: task.id, taskName: task.name };
    this.#tell(at, runId, { kind: 'run-cancelled', nodeStates: run.nodeStates, ...place });
    return true;
  }

  /**
   * Ends the waiting for good: no countdown, no file, and a cancelled record without cards.
   * Telling windows is left to `drop` and `cancel`, as each sends different news.
   */
  #end({ at, run, card }: Waiting): void {
    this.#timers.clear(cardKey(run.runId, card.nodeId));
    this.#needs.parkedChoices.removeParkedChoice(run.runId);
    this.#write(at, run, { status: 'cancelled', finishedAt: this.#now(), ...NO_CARDS });
  }

  /** Its answer fails with what keeps the run from starting; then the card goes on waiting. */
  async #resume(parked: ParkedChoice, decision: HumanDecision): Promise<void> {
    const { live, log, parkedChoices, startTaskRun } = this.#needs;
    const { runId, nodeId, workspaceId, departmentId, taskId, triggerMessage } = parked;
    const said = parkedDecisionText(parked, decision);
    const key = cardKey(runId, nodeId);
    const wasArmed = this.#timers.has(key);
    // The countdown stops before the start is awaited, so the default can't come in while a
    // person's answer is under way. `wasArmed` keeps what has to be restored if the start fails.
    this.#timers.clear(key);
    this.#resuming.add(runId);
    try {
      await startTaskRun({ workspaceId, departmentId, taskId, triggerMessage, resume: { parked, decision } });
    } catch (error) {
      if (wasArmed) this.#timers.arm(key);
      throw error;
    } finally {
      this.#resuming.delete(runId);
    }
    // The run may have stopped at its next choice already.
    if (parkedChoices.loadParkedChoice(runId)?.savedAt === parked.savedAt) parkedChoices.removeParkedChoice(runId);
    // Looked up only after the start, because it is the resumed run that carries the news and the
    // transcript. If it is no longer live, the answer has still counted and only the log tells of
    // it.
    const run = live.get(runId);
    run?.emit(resolved(nodeId));
    if (run) sayDecision(run, nodeId, said);
    log.info('runOrchestrator', '重启后收到选择，停在选择闸门的运行接着跑', { runId, nodeId });
  }

  async #release(key: string): Promise<void> {
    const { live, log, parkedChoices } = this.#needs;
    // Looked up again by key, since the card may have been answered, dropped or cancelled after
    // its timer was set. Then nothing is found and the release does nothing.
    const waiting = [...this.#all()].find(({ run, card }) => cardKey(run.runId, card.nodeId) === key);
    const parked = waiting && parkedChoices.loadParkedChoice(waiting.run.runId);
    const spec = waiting?.card.unattended;
    if (!parked || !isUnattendedSpec(spec)) return;
    const { runId, nodeId } = parked;
    const { label } = spec;
    try {
      // `decisionOf` copies only the fields it knows, so the mark for an absent person has to be
      // added after it.
      await this.#resume(parked, { ...decisionOf(spec, this.#now()), unattended: true });
      const run = live.get(runId);
      if (run) sayRelease(run, nodeId, unattendedNote(label));
      log.info('runOrchestrator', '无人操作，已按默认放行', { runId, nodeId, label, ok: true });
    } catch (error) {
      // Other runs may take all the room at the moment.
      this.#timers.arm(key);
      log.warn('runOrchestrator', '无人操作放行失败', { runId, nodeId, label, error: messageOf(error) });
    }
  }

  #arm({ at, run, card }: Waiting): boolean {
    const { unattended } = card;
    if (!isUnattendedSpec(unattended) || unattended.manual) return false;
    const autoReleaseAt = this.#timers.arm(cardKey(run.runId, card.nodeId));
    // A hold from before the restart doesn't last: whoever had begun to answer then is gone, so
    // the card counts down anew with its full time.
    const { autoReleaseHeld: _, ...counting } = card;
    this.#write(at, run, only({ ...counting, autoReleaseAt, autoReleaseLabel: unattended.action ?? unattended.label }));
    return true;
  }

  *#all(): Generator<Waiting> {
    const { live, tasks } = this.#needs;
    for (const at of tasksIn(tasks.listWorkspaces())) {
      for (const run of at.task.runs) {
        const card = openCards(run).find(({ parked }) => parked);
        // Once a run is live and active, its cards belong to `RunCards`, even if its record still
        // shows a parked one. At most one card per run is given, which is why `#find` needs only
        // the run's id.
        if (card && isParkedChoiceRun(run) && !live.get(run.runId)?.isActive()) yield { at, run, card };
      }
    }
  }

  #find(runId: string): Waiting | undefined {
    return [...this.#all()].find(({ run }) => run.runId === runId);
  }

  #write({ workspaceId, departmentId, task }: TaskLocation, run: TaskRunRecord, patch: RunPatch): void {
    const { log, taskRuns } = this.#needs;
    // A failed write is only logged, so callers go on to tell windows or start the run even when
    // the record couldn't be changed.
    try {
      taskRuns.appendRunRecord(workspaceId, departmentId, task.id, { ...run, ...patch });
    } catch (error) {
      log.warn('runOrchestrator', '运行记录更新失败', { runId: run.runId, error: messageOf(error) });
    }
  }

  #tell({ task }: TaskLocation, runId: string, news: TaskRunNews): void {
    this.#needs.emit({ runId, groupSessionId: task.groupSessionId, at: this.#now(), ...news });
  }
}

/**
 * The keys are spelled out with undefined because they are spread over a record: leaving them out
 * would keep the old cards. The single card and the list are always set together, here and in
 * `only`.
 */
const NO_CARDS = { pendingHumanConfirm: undefined, pendingHumanConfirms: undefined };
const only = (card: HumanConfirmRequest) => ({ pendingHumanConfirm: card, pendingHumanConfirms: [card] });
const resolved = (nodeId: string) => ({ kind: 'human-confirm-resolved', nodeId }) as const;
