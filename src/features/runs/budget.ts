// What a run may take: so much time of machines for each of its steps, and as much money as its user allows. Once either is
// used up, no further step begins, those at work are told to finish, and a person decides. Waiting for people is no time.

import { formatOrvelAmount } from '../../base/billing/units.ts';
import { messageOf } from '../../base/errors/messageOf.ts';
import type { Log } from '../../base/log/log.ts';
import { t } from '../../base/texts/translate.ts';
import {
  GOVERNANCE_CONFIRM_OPTIONS,
  RUN_BREAKER_NODE_ID,
  RUN_SPEND_NODE_ID,
} from '../../bridge/vocabulary/longTaskCards.ts';
import { type SpendCap, spendCapNow, spendCapReached } from '../tasks/spending/cap.ts';
import { SpendWatch } from '../tasks/spending/watch.ts';
import { nameOf } from '../workflow/document/definition.ts';
import type { HelperRuns } from '../workflow/dynamic-runs/inFlight.ts';
import { askCard } from './cards/ask.ts';
import { isGovernedNode } from './governance/governed.ts';
import { RUN_BUDGET_PER_NODE_MS } from './governance/limits.ts';
import { reminders } from './governance/reminders.ts';
import type { RunGovernance } from './governance/runGovernance.ts';
import type { TaskRun } from './taskRun.ts';

/**
 * Both the interval and what a tick adds to `usedMs`: time is counted in whole ticks, not
 * measured.
 */
const TICK_MS = 5000;
/**
 * The shortest time between two events about spending, unless one is urgent.
 */
const SPEND_EVENT_MS = 1000;
const MINUTE = 60_000;

export interface BudgetNeeds {
  readonly governance: Pick<RunGovernance, 'state' | 'pause' | 'resume'>;
  /** What the run has cost so far, in yuan. */
  readonly costCny: () => number;
  /** Of that, what an earlier process has counted. */
  readonly countedCny: number;
  /** A person has to do something before the run goes on. */
  readonly waitsForPerson: () => boolean;
  /**
   * True when more time was granted, false for each change of the spending cap.
   */
  readonly saveGovernance: (important: boolean) => void;
  /** Ends the run as failed, for this reason. */
  readonly stopRun: (reason: string) => void;
  /**
   * Called when a raised or lifted limit settles the open card about money.
   */
  readonly answerSpendCard: () => Promise<unknown>;
  /** Who shares the work of its steps costs money as well. */
  readonly helperRuns?: Pick<HelperRuns, 'stopOwnerRuns' | 'watchSpending'> | undefined;
  readonly log: Pick<Log, 'info' | 'warn'>;
  readonly now: () => number;
}

/**
 * Keeps two budgets that share one pause and the record's `breaker` field. Time is counted and
 * asked for here; money is left to SpendWatch, which acts through the callbacks from the
 * constructor. Only one of them may ask at a time: `#spend.open` holds back the card about time,
 * and `#isAskingForTime` is handed to SpendWatch as `blocked`. `start` begins the ticks and `stop`
 * must end them.
 */
export class RunBudget {
  readonly #run: TaskRun;
  readonly #needs: BudgetNeeds;
  readonly #spend: SpendWatch;
  /** What one grant adds. */
  readonly #shareMs: number;
  #timer: NodeJS.Timeout | undefined;
  #endWatch = () => {};
  /**
   * Set from the moment that time runs out until a person has answered; no time is counted
   * meanwhile.
   */
  #isAskingForTime = false;
  /**
   * So early that the first event goes out at once.
   */
  #publishedAt = Number.NEGATIVE_INFINITY;
  /** Stands in the run's record. */
  #saved: SpendCap | undefined;
  /**
   * At most one delayed event waits here.
   */
  #publishing: NodeJS.Timeout | undefined;

  constructor(run: TaskRun, needs: BudgetNeeds) {
    this.#run = run;
    this.#needs = needs;
    // Three governed steps give three shares of time; a workflow without any still gets one.
    this.#shareMs = RUN_BUDGET_PER_NODE_MS * Math.max(1, run.workflow.nodes.filter(isGovernedNode).length);
    const { governance } = needs;
    this.#spend = new SpendWatch({
      initialSeen: needs.countedCny,
      // Read anew each time, because `#setCap` replaces the object in the governance state.
      cap: () => this.#cap,
      traceCostCny: needs.costCny,
      save: (cap) => this.#setCap(cap),
      blocked: () => this.#isAskingForTime,
      pause: () => this.#pauseForSpend(),
      ask: (cap) => this.#askForMoney(cap),
      active: () => run.isActive(),
      resume: () => {
        run.patch({ breaker: undefined });
        governance.resume();
      },
      stop: (cap) => {
        needs.log.info('runOrchestrator', 'run 用到花费上限，按用户选择停止', { runId: run.runId });
        const limit = formatOrvelAmount(cap.limitOrvel);
        needs.stopRun(t('已用到这次运行的花费上限 {limit} Orvel，已按你的选择停止', { limit }));
      },
    });
  }

  start(): void {
    const { runBudget } = this.#needs.governance.state;
    // Only a run without a grant gets its first share; a state that already has one keeps it, with
    // the time used so far.
    if (runBudget.grantedMs <= 0) runBudget.grantedMs = this.#shareMs;
    this.#endWatch = this.#needs.helperRuns?.watchSpending(this.#run.runId, this.#spend) ?? this.#endWatch;
    // `unref` lets the process end even while this timer runs.
    this.#timer = setInterval(() => this.#tick(), TICK_MS).unref();
  }

  stop(): void {
    clearInterval(this.#timer);
    clearTimeout(this.#publishing);
    this.#endWatch();
    // Urgent, so that costs since the last tick still reach the record.
    this.#publishSpend(true);
  }

  /** The run has used more: windows show it, and it may be too much. */
  costChanged(): void {
    if (this.#run.isActive()) this.#tickSpend();
  }

  /** Somebody changed what the task may cost; 0 is no limit. */
  changeLimit(limitOrvel: number): void {
    const cap = this.#cap;
    if (!cap) return;
    // Grants given under the old limit don't carry over to the new one.
    const changed = { ...cap, limitOrvel, grants: 0 };
    this.#setCap(changed);
    this.#publishSpend(true);
    // If the new limit leaves room again, the open card is answered and needs no person. Otherwise
    // the watch looks at once, so a lowered limit takes effect without waiting for the next tick.
    const endsCard = this.#spend.open && !spendCapReached(changed);
    if (!endsCard) this.#tickSpend();
    else this.#needs.answerSpendCard().catch((error) => this.#warn('调高花费上限后收卡失败', error));
  }

  #tick(): void {
    const { governance, waitsForPerson } = this.#needs;
    const { runBudget } = governance.state;
    if (!this.#isAskingForTime && !waitsForPerson()) runBudget.usedMs += TICK_MS;
    // With 12,000 ms granted, `usedMs` goes 5,000, 10,000, 15,000, so the third tick asks. While a
    // card about money is open this waits, and a later tick asks.
    const isOut = !this.#isAskingForTime && !this.#spend.open && runBudget.usedMs >= runBudget.grantedMs;
    if (isOut) this.#askForTime().catch((error) => this.#warn('运行级熔断卡处理失败', error));
    // Spending is looked at here as well, so it doesn't hang on `costChanged` alone.
    this.#tickSpend();
    this.#saveSpend();
  }

  #tickSpend(): void {
    this.#spend.tick().catch((error) => this.#warn('花费上限卡处理失败', error));
  }

  async #askForTime(): Promise<void> {
    const { governance, log, now, stopRun } = this.#needs;
    const { runBudget } = governance.state;
    const run = this.#run;
    // Set before the first `await`: the next tick comes while the card is open and would otherwise
    // count time and ask again.
    this.#isAskingForTime = true;
    governance.pause();
    const minutes = Math.round(runBudget.grantedMs / MINUTE);
    run.patch({ breaker: { scope: 'run', kind: 'time', at: now() } });
    log.warn('runOrchestrator', 'run 机器时间用满，暂停派发新步骤并询问用户', { runId: run.runId, minutes });
    this.#wrapUp(t('运行时长 {minutes} 分钟', { minutes }));
    const { choice } = await askCard(run.cardIo, {
      cardId: RUN_BREAKER_NODE_ID,
      nodeName: run.taskName,
      source: 'breaker',
      question: t('这次运行已经用了 {minutes} 分钟机器时间，要继续吗？', { minutes }),
      detail: this.#timeDetail(),
      options: GOVERNANCE_CONFIRM_OPTIONS.breaker_run,
      approveChoice: 'grant',
      rejectChoice: 'stop_run',
      signal: this.#run.signal,
    });
    // The run may have ended while the card was open; then nothing is granted, stopped or resumed.
    if (!run.isActive()) return;
    this.#isAskingForTime = false;
    // Anything but a grant stops the run.
    if (choice !== 'grant') {
      log.info('runOrchestrator', 'run 机器时间用满，按用户选择停止', { runId: run.runId });
      return stopRun(t('运行机器时间用满 {minutes} 分钟，已按你的选择停止', { minutes }));
    }
    // Raises the grant and leaves `usedMs` alone: after 60 of 60 minutes, another share of 60
    // makes it 60 of 120.
    runBudget.grantedMs += this.#shareMs;
    this.#needs.saveGovernance(true);
    run.patch({ breaker: undefined });
    governance.resume();
  }

  #timeDetail(): string {
    const { nodes } = this.#run.workflow;
    const { nodeStates } = this.#run.progress;
    const done = nodes.filter(({ id, type }) => type === 'llm_call' && nodeStates[id] === 'done').map(nameOf);
    const minutes = Math.round(this.#shareMs / MINUTE);
    return [
      t('「再给一份」会再加 {minutes} 分钟机器时间；在跑的步骤已提醒收尾，新步骤等你决定后再派。', { minutes }),
      ...(done.length > 0 ? [t('已完成的步骤：{p0}', { p0: done.join(t('、')) })] : []),
    ].join('\n');
  }

  /**
   * Helper runs are stopped outright, while the run's own turns are only told to finish.
   */
  #pauseForSpend(): void {
    const { governance, log, now } = this.#needs;
    const run = this.#run;
    governance.pause();
    this.#needs.helperRuns?.stopOwnerRuns(run.runId, 'spend_limit');
    run.patch({ breaker: { scope: 'run', kind: 'spend', at: now() } });
    const about = { runId: run.runId, usedOrvel: this.#cap?.usedOrvel };
    log.warn('runOrchestrator', 'run 用到花费上限，暂停派发新步骤并询问用户', about);
    this.#wrapUp(t('{p0} Orvel', { p0: formatOrvelAmount(this.#cap?.usedOrvel ?? 0) }));
    this.#publishSpend(true);
  }

  /**
   * Only brings back the decision, and what isn't a grant counts as stopping. Unlike
   * `#askForTime`, it neither resumes nor stops the run: SpendWatch has callbacks for both.
   */
  async #askForMoney(cap: SpendCap): Promise<'grant' | 'stop_run'> {
    const { choice } = await askCard(this.#run.cardIo, {
      cardId: RUN_SPEND_NODE_ID,
      nodeName: this.#run.taskName,
      source: 'breaker',
      question: t('这次运行已经花了 {used} Orvel，到了上限 {limit} Orvel，要继续吗？', {
        used: formatOrvelAmount(cap.usedOrvel),
        limit: formatOrvelAmount(spendCapNow(cap)),
      }),
      detail: t('「再给一份」会再加 {limit} Orvel；在跑的步骤已提醒收尾，新步骤等你决定后再派。', {
        limit: formatOrvelAmount(cap.limitOrvel),
      }),
      options: GOVERNANCE_CONFIRM_OPTIONS.breaker_spend,
      approveChoice: 'grant',
      rejectChoice: 'stop_run',
      signal: this.#run.signal,
    });
    return choice === 'grant' ? 'grant' : 'stop_run';
  }

  #wrapUp(used: string): void {
    // Nobody waits for these reminders, and a turn that can't take one doesn't keep the others
    // from theirs.
    for (const turn of this.#run.turns) void turn.steer(reminders.wrapUp(used)).catch(() => {});
  }

  /** Older runs counted tokens; they have no cap of this kind. */
  get #cap(): SpendCap | undefined {
    const { spend } = this.#needs.governance.state;
    return spend && 'limitOrvel' in spend ? spend : undefined;
  }

  #setCap(cap: SpendCap): void {
    // Comes first, since `#publishSpend` reads the cap from this state.
    this.#needs.governance.state.spend = cap;
    this.#needs.saveGovernance(false);
    this.#publishSpend(false);
  }

  #publishSpend(isUrgent: boolean): void {
    const spend = this.#cap;
    const now = this.#needs.now();
    if (!spend || !this.#run.runId) return;
    // With the last event at 10,000 and now 10,300, 700 ms remain.
    const wait = this.#publishedAt + SPEND_EVENT_MS - now;
    if (!isUrgent && wait > 0) {
      // `??=` keeps a timer that already waits, so a steady flow of changes can't push the event
      // back. When it fires, the cap is read again and the newest numbers go out.
      this.#publishing ??= setTimeout(() => {
        this.#publishing = undefined;
        this.#publishSpend(false);
      }, wait).unref();
      return;
    }
    // A delayed event would only repeat what goes out now.
    clearTimeout(this.#publishing);
    this.#publishing = undefined;
    this.#publishedAt = now;
    this.#run.emit({ kind: 'run-spend', spend });
    if (isUrgent) this.#saveSpend();
  }

  /** The run's record lies in one file with all tasks: it follows more slowly than the windows. */
  #saveSpend(): void {
    const spend = this.#cap;
    // Compares objects, not their numbers: a cap has to be replaced, not changed in place, or the
    // record misses the change.
    if (!spend || spend === this.#saved) return;
    this.#saved = spend;
    this.#run.patch({ spend });
  }

  #warn(message: string, error: unknown): void {
    this.#needs.log.warn('runOrchestrator', message, { runId: this.#run.runId, error: messageOf(error) });
  }
}
