// Runs workflows. Each finished step is on disk before the next one begins, so a run that failed, was stopped by a crash or
// waited for a person goes on from there. What does the work, and where runs are kept, is handed in.

import { EventEmitter } from 'node:events';
import { BoundedMap } from '../../../base/boundedMap.ts';
import { CodedError } from '../../../base/codedError.ts';
import { messageOf } from '../../../base/errors/messageOf.ts';
import { silentLog } from '../../../base/log/log.ts';
import { t } from '../../../base/texts/translate.ts';
import type { NodeType, WorkflowDefinition } from '../document/definition.ts';
import { interjectScaleOut, type ScaleOutInterjection, steerScaleOut } from '../scale-out/steering.ts';
import { missingEngine } from '../steps/kinds.ts';
import type { EngineConfiguration } from './configuration.ts';
import type { WorkflowEvents } from './events.ts';
import type { WorkflowExecutors } from './executors.ts';
import { recordInterjection } from './interjections.ts';
import { LiveRun, type RunHome } from './liveRun.ts';
import { loadRun, recoverRuns } from './recovery.ts';
import { isOver, type RunVariables, type WorkflowRun } from './run.ts';
import { RunSaver } from './runSaver.ts';
import { validateDAG } from './validation.ts';
import { walk } from './walk.ts';

/** Ended and waiting runs that can be asked for without the disk. */
export const MAX_FINISHED = 200;

type Listeners = { [Name in keyof WorkflowEvents]: [WorkflowEvents[Name]] };

export interface RunStart extends Pick<WorkflowRun, 'rerunOf'> {
  /** They count as done, with what the input holds of them. */
  readonly completedNodes?: readonly string[];
}

interface Active {
  readonly live: LiveRun;
  readonly release: (() => void) | undefined;
}

export class WorkflowEngine extends EventEmitter<Listeners> {
  readonly #configuration: EngineConfiguration;
  readonly #home: RunHome;
  readonly #saver: RunSaver;
  readonly #active = new Map<string, Active>();
  readonly #finished = new BoundedMap<string, WorkflowRun>(MAX_FINISHED);
  readonly #retrying = new Set<string>();

  constructor(configuration: EngineConfiguration = { maxConcurrentRuns: 10 }) {
    super();
    const { log = silentLog } = configuration;
    this.#configuration = configuration;
    this.#saver = new RunSaver(configuration, log);
    this.#home = {
      configuration,
      emit: (name, event) => void (this as EventEmitter).emit(name, event),
      save: (run) => this.#saver.save(run),
      warn: (message, data) => log.warn('workflow-engine', message, data),
    };
  }

  validateDAG(workflow: WorkflowDefinition): void {
    const lost = validateDAG(workflow);
    if (lost.length > 0) {
      this.#home.warn(`[workflow-engine] 忽略不可达的孤立节点（不影响运行）: ${lost.join(', ')}`);
    }
  }

  startRun(
    workflow: WorkflowDefinition,
    executors: WorkflowExecutors,
    input: RunVariables = {},
    { completedNodes = [], rerunOf }: RunStart = {},
  ): WorkflowRun {
    this.#refuseTooMany();
    this.#refuseBroken(workflow, executors);
    const now = Date.now();
    const run: WorkflowRun = {
      id: `wfrun_${crypto.randomUUID()}`,
      workflowId: workflow.id,
      status: 'running',
      startedAt: now,
      currentNodeId: workflow.nodes.find(({ type }) => type === 'start')?.id,
      idempotencyKey: `${workflow.id}_${now}`,
      ...(rerunOf && { rerunOf }),
      checkpoint: { variables: { ...defaultsOf(workflow), ...input }, completedNodes },
    };
    const live = this.#admit(run, workflow, executors, true);
    this.#home.emit('run:started', { run });
    void this.#drive(live);
    return run;
  }

  /** Goes on with a run that waited for a person when the process ended: it asks again. */
  async resumeWaitingRun(
    workflow: WorkflowDefinition,
    runId: string,
    executors: WorkflowExecutors,
  ): Promise<WorkflowRun> {
    const run = this.getRun(runId);
    if (!run) throw new CodedError('RUN_NOT_FOUND', t('找不到这个运行记录，它可能已被清理'));
    if (run.status !== 'waiting_human') {
      const message = t('这个运行当前是 {p0}，只有等待人工确认的运行才能续跑', { p0: run.status });
      throw new CodedError('RUN_NOT_WAITING', message);
    }
    if (this.#active.has(runId)) return run;
    if (!workflow.nodes.some(({ id }) => id === run.currentNodeId)) {
      throw new CodedError('STEP_NOT_FOUND', t('找不到当时停住的节点，工作流可能已被改动'));
    }
    void this.#drive(await this.#goOn(run, workflow, executors));
    return run;
  }

  /** Ends when the run does. */
  async retryFromFailed(workflow: WorkflowDefinition, run: WorkflowRun, executors: WorkflowExecutors): Promise<void> {
    const known = this.getRun(run.id) ?? run;
    if (known.status !== 'failed' || !known.currentNodeId) {
      throw new CodedError('RUN_NOT_FAILED', t('只能重试失败状态的工作流'));
    }
    if (!workflow.nodes.some(({ id }) => id === known.currentNodeId)) {
      throw new CodedError('STEP_NOT_FOUND', t('找不到失败节点: {p0}', { p0: known.currentNodeId }));
    }
    await this.#drive(await this.#goOn(known, workflow, executors));
  }

  async #goOn(run: WorkflowRun, workflow: WorkflowDefinition, executors: WorkflowExecutors): Promise<LiveRun> {
    this.#refuseBroken(workflow, executors);
    if (this.#retrying.has(run.id)) throw new CodedError('RUN_NOT_FAILED', t('这次运行正在恢复，请稍候'));
    this.#retrying.add(run.id);
    const { status } = run;
    try {
      run.checkpoint ??= (await loadRun(this.#configuration.persister, run.id))?.checkpoint;
      if (!run.checkpoint) {
        throw new CodedError('CHECKPOINT_MISSING', t('找不到这次运行保存的进度，不能接着跑；请重新运行工作流'));
      }
      if (run.status !== status) throw new CodedError('RUN_ENDED', t('用户主动停止'));
      const live = this.#admit(run, workflow, executors, false);
      run.status = 'running';
      run.error = undefined;
      run.completedAt = undefined;
      return live;
    } finally {
      this.#retrying.delete(run.id);
    }
  }

  /** Also before a run goes on, for the workflow may have been edited meanwhile. */
  #refuseBroken(workflow: WorkflowDefinition, executors: WorkflowExecutors): void {
    this.validateDAG(workflow);
    const has = (sought: NodeType) => workflow.nodes.some(({ type }) => type === sought);
    if (has('collab') && !executors.collab) throw new CodedError('ENGINE_MISSING', missingEngine.collab());
    if (has('delegate') && !executors.delegate) throw new CodedError('ENGINE_MISSING', missingEngine.delegate());
  }

  #refuseTooMany(): void {
    const { maxConcurrentRuns = Number.POSITIVE_INFINITY } = this.#configuration;
    if (this.#active.size < maxConcurrentRuns) return;
    throw new CodedError('TOO_MANY_RUNS', t('已达到最大并发工作流数 ({p0})', { p0: maxConcurrentRuns }));
  }

  #admit(run: WorkflowRun, workflow: WorkflowDefinition, executors: WorkflowExecutors, isNewRun: boolean): LiveRun {
    this.#refuseTooMany();
    const live = new LiveRun(run, workflow, executors, this.#home);
    const release = this.#configuration.admitRun?.(run.id, isNewRun, { ...run.checkpoint?.variables }, workflow);
    this.#finished.delete(run.id);
    this.#active.set(run.id, { live, release });
    return live;
  }

  async #drive(live: LiveRun): Promise<void> {
    // Whatever its first steps do, after a crash the run is known.
    await this.#saver.save(live.run);
    const failure = await walk(live).then(
      () => undefined,
      (error: unknown) => t('节点执行失败: {p0}', { p0: messageOf(error) }),
    );
    if (isOver(live.run)) return;
    // On disk before anybody hears of it: what was told stays true.
    await this.#end(live, failure === undefined ? 'success' : 'failed', failure);
    this.#tellEnd(live.run);
  }

  #end(live: LiveRun, status: 'success' | 'failed' | 'cancelled', error?: string): Promise<void> {
    const { run } = live;
    run.checkpoint = { variables: live.snapshot(), completedNodes: live.completedNodes };
    const saved = this.#settle(run, status, error);
    live.stop(error ?? status);
    const release = this.#active.get(run.id)?.release;
    this.#active.delete(run.id);
    release?.();
    return saved;
  }

  #settle(run: WorkflowRun, status: WorkflowRun['status'], error: string | undefined): Promise<void> {
    run.status = status;
    run.error = error;
    run.completedAt = Date.now();
    this.#finished.set(run.id, run);
    return this.#saver.save(run);
  }

  #tellEnd(run: WorkflowRun): void {
    const { status, error = '' } = run;
    const finalVariables = { ...run.checkpoint?.variables };
    if (status === 'success') this.#home.emit('run:completed', { run, finalVariables });
    else this.#home.emit(status === 'failed' ? 'run:failed' : 'run:cancelled', { run, error, finalVariables });
  }

  /** Also ends a run that still waits for a person after a restart. False when there is nothing to end. */
  cancelRun(runId: string, reason = t('用户主动停止')): boolean {
    const live = this.#active.get(runId)?.live;
    const run = live?.run ?? this.#finished.get(runId);
    if (!run || (!live && run.status !== 'waiting_human')) return false;
    void (live ? this.#end(live, 'cancelled', reason) : this.#settle(run, 'cancelled', reason));
    this.#tellEnd(run);
    return true;
  }

  /** The run goes on later, from what its host has kept: here nothing more is done, kept or told of it. */
  letGo(runId: string): void {
    const active = this.#active.get(runId);
    this.#active.delete(runId);
    this.#finished.delete(runId);
    if (!active) return;
    active.live.run.status = 'cancelled';
    active.live.stop('cancelled');
    active.release?.();
  }

  /** Takes over the runs of earlier processes. Call it before runs start. */
  async hydrate(): Promise<{ recovered: number; markedFailed: number }> {
    const { runs, interrupted } = await recoverRuns(this.#configuration.persister);
    const theirs = runs.filter(({ id }) => !this.#active.has(id));
    for (const run of theirs) this.#finished.set(run.id, run);
    for (const run of interrupted) if (!this.#active.has(run.id)) await this.#saver.save(run);
    return { recovered: theirs.length, markedFailed: interrupted.length };
  }

  getRun(runId: string): WorkflowRun | undefined {
    return this.#active.get(runId)?.live.run ?? this.#finished.get(runId);
  }

  getActiveRuns(): WorkflowRun[] {
    return [...this.#active.values()].map(({ live }) => live.run);
  }

  /** The whole run, from memory or from where runs are kept. */
  async rehydrateRun(runId: string): Promise<WorkflowRun | undefined> {
    if (this.getRun(runId)?.checkpoint) return this.getRun(runId);
    const loaded = await loadRun(this.#configuration.persister, runId).catch(() => undefined);
    const known = this.getRun(runId);
    if (known) known.checkpoint ??= loaded?.checkpoint;
    else if (loaded) this.#finished.set(runId, loaded);
    return known ?? loaded;
  }

  /** False while the run only waits for people. */
  hasRunningNodes(runId: string): boolean {
    return this.#active.get(runId)?.live.isWorking ?? false;
  }

  /** False when the run isn't going on. With `persist` it is kept now, not with the next step. */
  setRunVariable(runId: string, key: string, value: unknown, persist = false): boolean {
    const live = this.#active.get(runId)?.live;
    if (!live) return false;
    live.variables[key] = value;
    if (persist) void live.checkpoint();
    return true;
  }

  /** Every later step follows it. `nodeIds` are steps that took it on the spot. False when the run isn't going on. */
  noteInterjection(runId: string, text: string, nodeIds?: readonly string[]): boolean {
    const live = this.#active.get(runId)?.live;
    if (!live) return false;
    const delivered = nodeIds && { runId, nodeIds: [...new Set(nodeIds)] };
    const interjection = recordInterjection(live.variables, text, delivered);
    if (interjection && delivered) {
      void live.checkpoint();
      live.emit('run:interjection', { interjection });
    }
    return true;
  }

  /** Tells helpers who share a step's work right now, or all of the run's. Gives the number of steps that heard it. */
  steerScaleOut(runId: string, text: string, nodeId?: string): number {
    return steerScaleOut(this.#active.get(runId)?.live.teams ?? new Map(), text, nodeId);
  }

  /** The same for what a person throws in. With `redo` those steps begin anew and follow it. */
  async interjectScaleOut(runId: string, text: string, redo = false): Promise<ScaleOutInterjection> {
    return await interjectScaleOut(this.#active.get(runId)?.live.teams ?? new Map(), text, redo);
  }

  noteGovernance(runId: string, nodeId: string, flag: WorkflowEvents['node:governance']['flag']): void {
    const live = this.#active.get(runId)?.live;
    const node = live?.graph.byId.get(nodeId);
    if (node) live?.emit('node:governance', { node, flag });
  }
}

/** Bookkeeping isn't the workflow's to set: it may come from a stranger. */
const defaultsOf = ({ inputs = [] }: WorkflowDefinition): RunVariables =>
  Object.fromEntries(
    inputs
      .filter(({ key, defaultValue }) => defaultValue !== undefined && !key.startsWith('__'))
      .map(({ key, defaultValue }) => [key, defaultValue]),
  );
