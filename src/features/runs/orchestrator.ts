// Drives the runs of tasks. Whoever starts one, a person, a chain or a restart, comes through here, so that each task has one
// run at a time, and each run one end.

import { BoundedMap } from '../../base/boundedMap.ts';
import { CodedError } from '../../base/codedError.ts';
import { t } from '../../base/texts/translate.ts';
import type { EventBus } from '../../bridge/eventBus.ts';
import type { StartedRun } from '../../bridge/requests/taskCommands.ts';
import type { TaskRunEvent } from '../../bridge/requests/taskRuns.ts';
import { RUN_SPEND_NODE_ID } from '../../bridge/vocabulary/longTaskCards.ts';
import type { ApprovalGate } from '../../core/approvals/gate/gate.ts';
import type { TelemetryClient } from '../../core/telemetry/tasks/client.ts';
import type { ParkedChoices } from '../tasks/parkedChoice.ts';
import type { RunArtifactLedger } from '../tasks/runFiles/ledger.ts';
import type { StartTaskRunRequest, TaskRunControl, TaskRunSigns } from '../tasks/runs/runControl.ts';
import type { TaskRunRecord } from '../tasks/runs/runRecord.ts';
import { allNodesDone } from '../tasks/runs/settle.ts';
import type { TaskRuns } from '../tasks/runs/taskRuns.ts';
import type { HelperRuns } from '../workflow/dynamic-runs/inFlight.ts';
import type { WorkflowEngine } from '../workflow/engine/engine.ts';
import { beginRun } from './begin.ts';
import { RunBudget } from './budget.ts';
import { DependencyCards } from './cards/dependencyCards.ts';
import type { RunCardsNeeds } from './cards/needs.ts';
import { RunCards } from './cards/runCards.ts';
import { DependencyGate } from './dependencies/gate.ts';
import { type RunEngineNeeds, taskRunEngine } from './engine.ts';
import { LiveUtterances } from './events/liveUtterances.ts';
import { type EndingNeeds, finishRun, type RunEnd, stopSessions } from './finish.ts';
import { type Interjected, interject } from './interject.ts';
import { type ExternalTraces, interruptedAfterExternal } from './interruptedAfterExternal.ts';
import type { LiveTaskRuns } from './liveRun.ts';
import type { RunReadNeeds } from './reads.ts';
import { remind } from './remind.ts';
import { tellSharing } from './sharing.ts';
import { type StartedAttempt, type StartHome, type StartNeeds, startAttempt } from './start.ts';
import type { AfterRunNeeds } from './steps.ts';
import type { TaskRun } from './taskRun.ts';

/** Starts that are under way count too. */
const MAX_ACTIVE_RUNS = 4;
/** Later ones are read back from where runs are kept. */
const FINISHED_KEEP = 20;
const KNOWN_REQUESTS = 200;

export interface RunOrchestratorNeeds extends StartNeeds, RunEngineNeeds, AfterRunNeeds, ExternalTraces {
  readonly parkedChoices: ParkedChoices;
  readonly tasks: StartNeeds['tasks'];
  readonly taskRuns: TaskRuns;
  readonly runSnapshots: RunEngineNeeds['runSnapshots'];
  readonly log: StartNeeds['log'];
  /** Has traces kept of what the engine does, and whatever else goes with each of its runs. */
  readonly traceEngine: (engine: WorkflowEngine) => void;
  readonly restoreMasked: StartHome['restoreMasked'];
  /** Every event of every run. */
  readonly emit: (event: TaskRunEvent) => void;
  readonly notices: RunCardsNeeds['notices'] & EndingNeeds['notices'];
  /** Which files are results. One for the whole application. */
  readonly artifacts: RunArtifactLedger;
  readonly approvals: Pick<ApprovalGate, 'listPendingApprovals'>;
  readonly eventBus: Pick<EventBus, 'emit'>;
  readonly taskRecords?: TelemetryClient | undefined;
  readonly helperRuns?: HelperRuns | undefined;
  readonly now?: () => number;
}

interface Attempt extends StartedAttempt {
  readonly budget: RunBudget;
}

export class RunOrchestrator implements TaskRunControl, TaskRunSigns, LiveTaskRuns {
  readonly engine: WorkflowEngine;
  readonly cards: RunCards;
  readonly dependencyCards: DependencyCards;
  readonly depGate: DependencyGate;
  readonly #needs: RunOrchestratorNeeds;
  readonly #now: () => number;
  readonly #liveUtterances = new LiveUtterances();
  /** The newest last; of those that are over only the last ones. */
  readonly #attempts = new Map<string, Attempt>();
  /** Tasks whose run is being prepared. */
  readonly #starting = new Set<string>();
  readonly #requests = new BoundedMap<string, Promise<StartedRun>>(KNOWN_REQUESTS);
  #isTracing = false;
  #isQuitting = false;

  constructor(needs: RunOrchestratorNeeds) {
    this.#needs = needs;
    this.#now = needs.now ?? Date.now;
    this.engine = taskRunEngine(needs);
    const cardNeeds: RunCardsNeeds = {
      ...needs,
      live: this,
      startTaskRun: (request) => this.startTaskRun(request),
    };
    this.cards = new RunCards(cardNeeds);
    this.dependencyCards = new DependencyCards({ ...cardNeeds, gate: () => this.depGate });
    this.depGate = new DependencyGate(this.dependencyCards);
    this.#followEngine();
  }

  get(runId: string): TaskRun | undefined {
    return this.#attempts.get(runId)?.run;
  }

  async startTaskRun(request: StartTaskRunRequest): Promise<StartedRun> {
    const { requestId, taskId } = request;
    const known = requestId && this.#requests.get(`${taskId}:${requestId}`);
    if (known) return known;
    const started = this.#start(request);
    if (requestId) {
      const key = `${taskId}:${requestId}`;
      this.#requests.set(key, started);
      started.catch(() => this.#requests.delete(key));
    }
    return started;
  }

  /** Whether a start would be let in now. */
  canStartRun(taskId: string): boolean {
    return this.#refusal(taskId) === undefined;
  }

  #refusal(taskId: string): CodedError | undefined {
    if (this.#starting.has(taskId)) return new CodedError('RUN_STARTING', t('这个任务正在启动，请稍候'));
    if (this.getActiveRunIdForTask(taskId)) {
      return new CodedError('RUN_ACTIVE', t('这个任务正在运行，等它结束或停止后再开始'));
    }
    if (this.#starting.size + this.#active().length < MAX_ACTIVE_RUNS) return undefined;
    const max = MAX_ACTIVE_RUNS;
    return new CodedError('TOO_MANY_RUNS', t('已有 {max} 个任务在运行，等其中一个结束后再开始', { max, n: max }));
  }

  async #start(request: StartTaskRunRequest): Promise<StartedRun> {
    const { taskId } = request;
    const refusal = this.#refusal(taskId);
    if (refusal) throw refusal;
    this.#starting.add(taskId);
    let started: StartedRun;
    try {
      this.#settleLostRuns();
      const attempt = await startAttempt(this.#needs, this.#home(), request);
      this.#bind(attempt);
      const { groupSessionId, runId } = attempt.run;
      started = { runId, groupSessionId };
      // Its agents are going away: it begins with the next start of the application.
      if (this.#isQuitting) await this.interruptAll();
    } finally {
      this.#starting.delete(taskId);
    }
    // Whoever answered has yet to say so, before the next step begins.
    if (!request.resume) await this.#recordsKept();
    return started;
  }

  /** What people are told of a run stays true after a crash. Where the disk refuses, the store says so, and the run goes on. */
  async #recordsKept(): Promise<void> {
    await this.#needs.tasks.saved().catch(() => {});
  }

  #home(): StartHome {
    this.#traceRuns();
    return {
      ...this.#needs,
      engine: this.engine,
      cards: this.cards,
      liveUtterances: this.#liveUtterances,
      now: this.#now,
      composition: { depGate: this.depGate, cancelRun: (runId) => this.cancel(runId) },
    };
  }

  #bind(started: StartedAttempt): void {
    const { governance, run, saveGovernance } = started;
    const { runId, prepared } = run;
    const { artifacts, log, runTraces } = this.#needs;
    const budget = new RunBudget(run, {
      ...{ governance, saveGovernance, log, now: this.#now, countedCny: started.countedCny },
      costCny: () => runTraces().get(runId)?.totals.costCny ?? 0,
      helperRuns: this.#needs.helperRuns,
      waitsForPerson: () => this.#waitsForPerson(run),
      stopRun: (reason) => this.#stop(run, { status: 'failed', error: reason }),
      answerSpendCard: () =>
        this.cards.respondHumanConfirm(
          { runId, nodeId: RUN_SPEND_NODE_ID },
          { approved: true, selectedOption: 'grant' },
        ),
    });
    run.follow(budget);
    run.follow({ nodeResult: (result) => void artifacts.recordFromResult(runId, result).catch(() => {}) });
    // Until now, something could still have kept this run from starting.
    if (!prepared.request.resume) this.cards.dropParkedChoices(prepared.task);
    this.#attempts.delete(runId);
    this.#attempts.set(runId, { ...started, budget });
    this.#forgetOldest();
    beginRun(this.#needs, started);
    budget.start();
    started.askCustomer();
  }

  #forgetOldest(): void {
    const over = [...this.#attempts].filter(([, { run }]) => !run.isActive());
    for (const [runId] of over.slice(0, Math.max(0, over.length - FINISHED_KEEP))) this.#attempts.delete(runId);
  }

  /** Records of runs that nobody drives any more, for example after the computer slept. */
  #settleLostRuns(): void {
    for (const { runId, status, interrupted, nodeStates } of this.#needs.taskRuns.reconcileStaleRunningRuns(
      this.activeRunIds(),
    )) {
      const of = { runId, groupSessionId: '', at: this.#now(), nodeStates };
      if (status === 'success') this.#needs.emit({ ...of, kind: 'run-completed' });
      else this.#needs.emit({ ...of, kind: 'run-cancelled', ...(interrupted && { interrupted }) });
    }
  }

  /** The recorder is that of whoever is signed in when the first run starts. */
  #traceRuns(): void {
    if (this.#isTracing) return;
    this.#isTracing = true;
    this.#needs.traceEngine(this.engine);
    this.#needs.runTraces().onUsage((runId) => this.#attempts.get(runId)?.budget.costChanged());
  }

  #followEngine(): void {
    const { engine } = this;
    const runOf = ({ id }: { readonly id: string }) => {
      const run = this.get(id);
      return run?.isActive() ? run : undefined;
    };
    engine.on('node:entered', ({ run, node }) => runOf(run)?.entered(node));
    engine.on('node:completed', ({ run, node, result }) => runOf(run)?.completed(node, result));
    engine.on('node:failed', ({ run, node, error }) => runOf(run)?.failed(node, error));
    engine.on('node:rerun', ({ run, node, reason, feedback }) => {
      this.#needs.taskRecords?.attemptRun(run.id);
      runOf(run)?.again(node, reason, feedback);
    });
    engine.on('node:scale_out', ({ run, node, ...report }) => tellSharing(runOf(run), node, report));
    engine.on('node:human_reminder', ({ run, node, ...reminder }) => {
      const asking = runOf(run);
      if (asking) remind(this.#needs.notices, asking, node, reminder);
    });
    engine.on('run:completed', ({ run }) => this.#finish(run.id, { status: 'success' }));
    engine.on('run:failed', ({ run, error }) => this.#finish(run.id, { status: 'failed', error }));
    engine.on('run:cancelled', ({ run }) => this.#finish(run.id, { status: 'cancelled' }));
  }

  #waitsForPerson(run: TaskRun): boolean {
    const { runId } = run;
    if (this.engine.getRun(runId)?.status === 'waiting_human' || run.progress.cards.length > 0) return true;
    const isAsked = this.#needs.approvals.listPendingApprovals().some((approval) => approval.runId === runId);
    return isAsked || this.depGate.hasPending(runId);
  }

  #finish(runId: string, end: RunEnd): void {
    const attempt = this.#attempts.get(runId);
    const { cards, depGate } = this;
    const needs = { ...this.#needs, cards, depGate, liveUtterances: this.#liveUtterances, now: this.#now };
    if (attempt) finishRun(needs, attempt, end);
  }

  /** What the engine says of it afterwards is no news. All may be done, though nobody has heard of it yet. */
  #stop(run: TaskRun, end: RunEnd, reason = end.error): void {
    stopSessions(this.#needs, run);
    this.#finish(run.runId, allNodesDone(run.progress) ? { status: 'success' } : end);
    this.engine.cancelRun(run.runId, reason);
  }

  async cancel(runId: string): Promise<{ readonly ok: boolean }> {
    const run = this.get(runId);
    const isLive = run?.isActive() === true;
    if (isLive) this.#stop(run, { status: 'cancelled' });
    const ok = isLive || this.cards.cancelParkedChoice(runId);
    if (ok) await this.#recordsKept();
    return { ok };
  }

  /** For the end of the application, and of an account's time in it: all goes on later. It ends when that is on disk. */
  async interruptAll({ isQuitting = false } = {}): Promise<void> {
    this.#isQuitting ||= isQuitting;
    for (const run of this.#active()) {
      if (this.cards.parkForQuit(run.runId, run.progress.nodeStates)) {
        run.progress.save();
        run.end();
        stopSessions(this.#needs, run);
        this.engine.letGo(run.runId);
      } else {
        const reason = t('应用退出，运行已中断；重新打开后会接着跑');
        this.#stop(run, { status: 'cancelled', interrupted: true }, reason);
      }
    }
    await this.#needs.tasks.saved();
  }

  #active(): readonly TaskRun[] {
    return [...this.#attempts.values()].map(({ run }) => run).filter((run) => run.isActive());
  }

  activeRunIds(): readonly string[] {
    return this.#active().map(({ runId }) => runId);
  }

  getActiveRunIdForTask(taskId: string): string | undefined {
    return this.#active().find((run) => run.taskId === taskId)?.runId;
  }

  async hasRerunSource(runId: string): Promise<boolean> {
    return (await this.engine.rehydrateRun(runId))?.checkpoint !== undefined;
  }

  changeSpendLimit(runId: string, limitOrvel: number): void {
    this.#attempts.get(runId)?.budget.changeLimit(limitOrvel);
  }

  interruptedAfterExternal(run: TaskRunRecord): Promise<boolean> {
    return interruptedAfterExternal(this.#needs, run);
  }

  /** The run in which an agent's session works; nothing where that isn't clear. */
  findActiveRunIdBySession(sessionId: string): string | undefined {
    const found = this.#active().filter(({ sessions }) => sessions.has(sessionId));
    return found.length === 1 ? found[0]?.runId : undefined;
  }

  interject(request: {
    readonly runId: string;
    readonly message: string;
    readonly rerun?: boolean;
  }): Promise<Interjected> {
    return interject(this.engine, this.get(request.runId), request);
  }

  /** For `reads.ts`, which knows runs long after their end. */
  reading(): RunReadNeeds {
    return {
      ...this.#needs,
      engine: this.engine,
      dependencies: (runId) => this.depGate.list(runId),
      written: (groupSessionId) => this.#liveUtterances.of(groupSessionId),
      live: (runId) => this.#attempts.get(runId),
    };
  }
}
