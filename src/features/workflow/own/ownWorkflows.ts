// The account's own workflows at work: starts, stops and resumes their runs, and asks people what the runs need to know. A run
// that ended early goes on where it stopped. It belongs to one account: whoever signs in with another one gets a new one.

import { CodedError } from '../../../base/codedError.ts';
import { messageOf } from '../../../base/errors/messageOf.ts';
import { t } from '../../../base/texts/translate.ts';
import type { OwnRunSummary } from '../../../bridge/requests/ownWorkflows.ts';
import { ownWorkflowAddress } from '../../../bridge/vocabulary/places.ts';
import { assertWorkflowDataSourcesReady } from '../checks/dataSources.ts';
import type { WorkflowDefinition } from '../document/definition.ts';
import type { RunPersister } from '../engine/configuration.ts';
import { WorkflowEngine } from '../engine/engine.ts';
import type { WorkflowRun } from '../engine/run.ts';
import { workflowPersister } from '../engine/runStore.ts';
import { assertCompiles } from './assertCompiles.ts';
import { executorsFor, firstVariables, isDryRun } from './attempts.ts';
import { Confirmations, confirmationKey } from './confirmations.ts';
import { forwardEvents } from './events.ts';
import { LiveSteps } from './liveSteps.ts';
import type { OwnWorkflowsNeeds } from './needs.ts';
import { MAX_LIMIT, pickRuns, type RunQuery } from './runMemory.ts';
import { ExpertTaskConversations, expertWorkflowTaskId } from './taskConversation.ts';
import { OwnWorkflowStore } from './workflowStore.ts';

const MAX_RUNS = 10;

export interface OwnRunStart {
  readonly workflowId: string;
  /** By the keys of the workflow's inputs; "input" is what people want this time. */
  readonly input?: Readonly<Record<string, string>>;
  readonly dryRun?: boolean;
  /** Of what the run would cost; the real cost is compared with it. */
  readonly estimateId?: string;
  /** It began by itself. */
  readonly background?: boolean;
}

export class OwnWorkflows {
  readonly store: OwnWorkflowStore;
  readonly engine: WorkflowEngine;
  readonly experts: ExpertTaskConversations;
  readonly confirmations: Confirmations;
  readonly steps = new LiveSteps();
  /** By run, until it ends. */
  readonly estimates = new Map<string, string>();
  readonly needs: OwnWorkflowsNeeds;
  readonly #persister: RunPersister;
  #hydrated: Promise<unknown> | undefined;

  constructor(needs: OwnWorkflowsNeeds) {
    const { log, memoryRepository, notices, runTraces, scope, seatCap, sideEffects } = needs;
    this.needs = needs;
    this.store = new OwnWorkflowStore(scope);
    this.experts = new ExpertTaskConversations(needs);
    const account = scope.getActiveAccountKey();
    const kept = workflowPersister(memoryRepository);
    this.#persister = {
      ...kept,
      // What still comes after a sign-out is nobody's else.
      save: (run) => (scope.getActiveAccountKey() === account ? kept.save(run) : undefined),
    };
    this.engine = new WorkflowEngine({
      ...{ maxConcurrentRuns: MAX_RUNS, persister: this.#persister, sideEffectLedger: sideEffects, log },
      getSeatCap: seatCap,
      onSeatEvent: (runId, event) => runTraces().seatEvent(runId, { ...event }),
    });
    needs.traceEngine(this.engine);
    this.steps.follow(this.engine);
    const tell = forwardEvents(this);
    this.confirmations = new Confirmations({
      onAsked: ({ runId, workflowId }, { nodeId, question }) =>
        this.notifyQuestion({ id: runId, workflowId }, nodeId, question),
      onSettled: (runId, nodeId) => {
        notices.questionClosed(confirmationKey(runId, nodeId));
        tell({ kind: 'human-confirm-resolved', runId, nodeId });
      },
    });
  }

  /** Takes over the runs of earlier processes, once. Whatever touches runs waits for it. */
  ready(): Promise<unknown> {
    this.#hydrated ??= this.engine.hydrate().catch((error) => {
      this.#hydrated = undefined;
      throw error;
    });
    return this.#hydrated;
  }

  async start({ background, dryRun = false, estimateId, input = {}, workflowId }: OwnRunStart): Promise<WorkflowRun> {
    await this.ready();
    const workflow = this.workflow(workflowId);
    assertCompiles(workflow, this.needs.seatCap());
    const variables = firstVariables({ input, dryRun, root: await this.#rootOf(workflow) });
    if (!dryRun) await assertWorkflowDataSourcesReady(this.needs.dataGate, workflow);
    let runId = '';
    const run = this.engine.startRun(
      workflow,
      executorsFor(this.needs, this, workflow, () => runId, variables),
      variables,
    );
    runId = run.id;
    if (estimateId) this.estimates.set(run.id, estimateId);
    if (!dryRun) this.#beginRecord(run, { runType: background ? 'scheduled' : undefined });
    return run;
  }

  /** Goes on at the step that failed, or that the end of the application broke off. Ends once that step has begun. */
  async retry(runId: string): Promise<WorkflowRun> {
    if (!runId) throw new CodedError('RUN_ID_MISSING', t('缺少 runId'));
    const run = await this.run(runId);
    if (!run) throw new CodedError('RUN_NOT_FOUND', t('运行不存在或已结束: {p0}', { p0: runId }));
    const wasBrokenOff = run.status === 'cancelled' && run.interrupted === true;
    if (run.status !== 'failed' && !wasBrokenOff) {
      throw new CodedError('RUN_NOT_FAILED', t('只能重试失败状态的工作流'));
    }
    const { checkpoint, currentNodeId } = run;
    if (!currentNodeId) throw new CodedError('STEP_NOT_FOUND', t('该 run 没有记录失败节点，无法定位重试起点'));
    const workflow = this.workflow(run.workflowId);
    if (!workflow.nodes.some(({ id }) => id === currentNodeId)) {
      const message = t('失败节点已不在工作流里（工作流被改过？）: {p0}', { p0: currentNodeId });
      throw new CodedError('STEP_NOT_FOUND', message);
    }
    const variables = checkpoint?.variables ?? {};
    const executors = executorsFor(this.needs, this, workflow, () => run.id, variables);
    this.needs.log.info('workflow', '从失败节点重试', { runId, nodeId: currentNodeId });
    run.status = 'failed';
    run.interrupted = undefined;
    const { promise: begun, resolve } = Promise.withResolvers<void>();
    const onEntered = ({ run: entered }: { readonly run: WorkflowRun }) => {
      if (entered.id !== run.id) return;
      this.engine.off('node:entered', onEntered);
      if (!isDryRun(variables)) this.#beginRecord(run, { isRetry: true });
      resolve();
    };
    this.engine.on('node:entered', onEntered);
    const ended = this.engine.retryFromFailed(workflow, run, executors);
    try {
      await Promise.race([begun, ended]);
    } catch (error) {
      this.engine.off('node:entered', onEntered);
      this.needs.log.warn('workflow', '重试执行出错', { runId, error: messageOf(error) });
      throw error;
    }
    return this.engine.getRun(run.id) ?? run;
  }

  /** The whole run, with its checkpoint where there is one. */
  async run(runId: string): Promise<WorkflowRun | undefined> {
    await this.ready();
    return await this.engine.rehydrateRun(runId);
  }

  /** Newest first. */
  async runs(query: RunQuery): Promise<readonly OwnRunSummary[]> {
    await this.ready();
    const kept = await this.#persister.loadAll();
    const known = [...kept, ...this.engine.getActiveRuns()].map((run) => this.engine.getRun(run.id) ?? run);
    return pickRuns([...new Map(known.map((run) => [run.id, run])).values()], query);
  }

  workflow(id: string): WorkflowDefinition {
    const workflow = this.store.get(id);
    if (!workflow) throw new CodedError('WORKFLOW_NOT_FOUND', t('工作流不存在: {p0}', { p0: id }));
    return workflow;
  }

  /** Its runs are stopped first. */
  async remove(id: string): Promise<void> {
    if (!this.store.get(id)) return;
    // Also one that has waited for a person since before the last start.
    for (const run of await this.runs({ workflowId: id, limit: MAX_LIMIT })) this.engine.cancelRun(run.id);
    this.store.remove(id);
    await this.experts.remove(id);
  }

  /** Leads people to a question while they are elsewhere; `remind`: once more. */
  notifyQuestion(
    { id: runId, workflowId }: Pick<WorkflowRun, 'id' | 'workflowId'>,
    cardId: string,
    question: string,
    remind = false,
  ): void {
    const requestId = confirmationKey(runId, cardId);
    this.needs.notices.notifyTaskQuestion({ ...this.#placeOf(workflowId, runId), requestId, question, remind });
  }

  notifyEnd({ completedAt = Date.now(), id: runId, startedAt, status, workflowId }: WorkflowRun): void {
    const durationMs = completedAt - startedAt;
    this.needs.notices.notifyTaskRunFinished({ ...this.#placeOf(workflowId, runId), status, durationMs });
  }

  #placeOf(workflowId: string, runId: string) {
    const title = this.store.get(workflowId)?.name ?? '';
    const address = ownWorkflowAddress(workflowId, runId);
    return { runId, title, address, conversationId: expertWorkflowTaskId(workflowId) };
  }

  /** What only waits for a person goes on waiting after the next start; all else can be resumed. */
  async interruptAll(): Promise<void> {
    const saves = this.engine.getActiveRuns().map(async (run) => {
      if (run.status !== 'waiting_human' || this.engine.hasRunningNodes(run.id)) {
        run.interrupted = true;
        this.engine.cancelRun(run.id, t('应用退出，已保留断点'));
      }
      // The engine's own save may come too late.
      await this.#persister.save(run);
    });
    for (const saved of await Promise.allSettled(saves)) {
      if (saved.status === 'fulfilled') continue;
      this.needs.log.warn('workflow', '退出时保存工作流断点失败', { error: messageOf(saved.reason) });
    }
  }

  /** A folder that was chosen and is gone is never replaced by another one. */
  async #rootOf({ workFolderId }: WorkflowDefinition): Promise<string> {
    if (!workFolderId) return this.needs.defaultFolder();
    const folder = await this.needs.workFolders.get(workFolderId);
    if (!folder) throw new CodedError('WORK_FOLDER_NOT_FOUND', t('找不到可用的工作空间，请重新选择'));
    return folder.path;
  }

  #beginRecord(
    { id: executorRunId, workflowId }: WorkflowRun,
    { isRetry, runType }: { readonly isRetry?: boolean; readonly runType?: string | undefined },
  ): void {
    const { taskRecords } = this.needs;
    const scope = `workflow:${workflowId}`;
    const retryOfRootTaskId = isRetry ? taskRecords?.list(scope, executorRunId)[0]?.rootTaskId : undefined;
    const runId = isRetry ? crypto.randomUUID() : executorRunId;
    taskRecords?.begin({ scope, requestId: runId, workflowId, runId, executorRunId, runType, retryOfRootTaskId });
  }
}
