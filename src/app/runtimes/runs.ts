// Runs of tasks: who does their steps, who watches over them, and who hears of them.

import { messageOf } from '../../base/errors/messageOf.ts';
import { notBuilt } from '../../base/notBuilt.ts';
import { onAppWillQuit } from '../../base/quitCleanups.ts';
import { i18nKey } from '../../base/texts/translate.ts';
import { getEventBus } from '../../bridge/eventBus.ts';
import { broadcast } from '../../bridge/pushes.ts';
import type { TaskRunEvent } from '../../bridge/requests/taskRuns.ts';
import type { MemoryRepository } from '../../core/accounts/sharedMemory/memoryEntry.ts';
import { RunMasking } from '../../core/company-data/masking.ts';
import type { SessionRegistry } from '../../core/engines/sessionRegistry.ts';
import type { LlmNeeds } from '../../core/models/calls/llmOnce.ts';
import type { YelvoApiBridge } from '../../core/models/runtimeBridge/bridge.ts';
import type { ModelTiers } from '../../core/models/tiers/tierState.ts';
import type { YelvoApiProc } from '../../core/runtime/service.ts';
import type { ConnectorsService } from '../../features/connectors/connectorsService.ts';
import type { TasksAtWork } from '../../features/conversations/tasksAtWork.ts';
import type { AgentProcessService } from '../../features/conversations/turns/background/agentProcesses.ts';
import type { NotificationCenter } from '../../features/notifications/notificationCenter.ts';
import { throttleRunToolDeltas } from '../../features/runs/events/toolThrottle.ts';
import { composeTurnGovernance, type TurnHookNeeds } from '../../features/runs/governance/turnHooks.ts';
import { buildGroupRelayExecutors } from '../../features/runs/nodes/executors.ts';
import type { NodeNeeds } from '../../features/runs/nodes/needs.ts';
import { RunOrchestrator, type RunOrchestratorNeeds } from '../../features/runs/orchestrator.ts';
import { registerTaskRunHandlers } from '../../features/runs/register.ts';
import { tasksAtWork } from '../../features/runs/taskConversation.ts';
import { ChainAdvancer } from '../../features/tasks/chains/advancer.ts';
import { RunArtifactLedger } from '../../features/tasks/runFiles/ledger.ts';
import { tasksIn } from '../../features/tasks/store/tree.ts';
import type { WorkflowDefinition } from '../../features/workflow/document/definition.ts';
import type { WorkflowEngine } from '../../features/workflow/engine/engine.ts';
import { formLlm, requirementsLlm } from '../../features/workflow/requirements/askModel.ts';
import { seatCapIn } from '../../features/workflow/seatCap.ts';
import { registerDataFetchTools } from '../../features/workflow/tools/dataFetch.ts';
import { WorkflowTools } from '../../features/workflow/tools/register.ts';
import { attachRunTraceRecorder } from '../../features/workflow/traces/recordRuns.ts';
import type { RunningCommands } from '../../features/workflow/turns/backgroundWait.ts';
import type { OwnEngineWork } from '../../features/workflow/turns/ownEngineWork.ts';
import { type RoleTurnNeeds, runRoleTurn } from '../../features/workflow/turns/roleTurn.ts';
import { createSideEffectLedger } from '../../features/workflow/turns/sideEffectStore.ts';
import { setUnattendedReleaseMs, unattendedReleaseMsIn } from '../../features/workflow/turns/unattended.ts';
import type { openApprovals } from './approvals.ts';
import type { CompanyData } from './companyData.ts';
import type { RuntimeNeeds } from './runtimeNeeds.ts';
import type { Tasks } from './tasks.ts';

/** The next stages begin once this one's end has been told. */
const ADVANCE_AFTER_MS = 500;
/**
 * After any of these a run is over, and `emit` looks for next stages.
 */
const ENDS: ReadonlySet<string> = new Set(['run-completed', 'run-failed', 'run-cancelled']);

/** What is known of a workflow, by its id. */
export type FindWorkflow = (
  workflowId: string,
) => { readonly name: string; readonly workflowDef?: WorkflowDefinition | undefined } | undefined;

/**
 * What the orchestrator needs, less what `openRuns` makes itself or takes from other needs.
 * Whatever remains must come from the caller, so a new need of the orchestrator shows up as a type
 * error until it is filled in here or handed over.
 */
type Handed = Omit<
  RunOrchestratorNeeds,
  | keyof RuntimeNeeds
  | keyof Tasks
  | 'approvals'
  | 'artifacts'
  | 'askModel'
  | 'dataGate'
  | 'dependencyServices'
  | 'emit'
  | 'engineId'
  | 'eventBus'
  | 'log'
  | 'nodeExecutors'
  | 'notices'
  | 'resolveRoleName'
  | 'restoreMasked'
  | 'seatCap'
  | 'sideEffects'
  | 'traceEngine'
  | 'turnGovernance'
  | 'utterancesOf'
>;

/**
 * The omitted members of the turn needs are put in by `openRuns`, from the approvals, the log and
 * the present recorder.
 */
export interface RunsNeeds
  extends RuntimeNeeds,
    Tasks,
    Handed,
    Omit<RoleTurnNeeds, 'applyModelOverride' | 'approvalGate' | 'approvalRules' | 'log' | 'runTraces'>,
    Omit<TurnHookNeeds, 'connectorToolPolicy' | 'log'>,
    Pick<NodeNeeds, 'mcpFunnel' | 'shareWork'>,
    Pick<OwnEngineWork, 'buildTurnFields'> {
  readonly agentHome: () => string;
  readonly agentProcesses: Pick<AgentProcessService, 'runningForSession'>;
  readonly approvals: ReturnType<typeof openApprovals>;
  readonly companyData: CompanyData;
  readonly connectors: ConnectorsService;
  /**
   * The value itself; the orchestrator wants a function that gives it and gets one below.
   */
  readonly dependencyServices: ReturnType<RunOrchestratorNeeds['dependencyServices']>;
  readonly engineRegistry: { getActive(): { readonly engineId: string } };
  readonly loadResidency: RunOrchestratorNeeds['dataGate']['loadResidency'];
  readonly memoryRepository: MemoryRepository;
  readonly modelCalls: LlmNeeds;
  readonly modelTiers: ModelTiers;
  readonly notificationCenter: NotificationCenter;
  readonly ownEngine: OwnEngineWork['engine'];
  readonly sessionRegistry: Pick<SessionRegistry, 'destroy'>;
  /**
   * Hears which tasks are at work, once the orchestrator exists.
   */
  readonly tasksRunBy: (tasksAtWork: TasksAtWork) => void;
  readonly yelvoApiBridge: Pick<YelvoApiBridge, 'deleteConversation'>;
  readonly yelvoApiProc: YelvoApiProc | null;
}

/** What the account's own workflows share with tasks. */
export type RunServices = ReturnType<typeof openRuns>['runServices'];

/**
 * Builds the parts from the inside out: tools and masking, the steps of a run, then the
 * orchestrator, and the chains that start further runs. It runs without a pause, so no timer or
 * later event comes in between.
 */
export function openRuns(needs: RunsNeeds) {
  const { approvals, companyData, desktop, modelCalls, offline, scope, settings, yelvoApiProc } = needs;
  const { log } = desktop;
  const { appConfig } = settings;
  const { accessLog, grants } = companyData;
  const dataService = () => yelvoApiProc;
  // Handed over as a function, so the time is worked out from the settings of the moment and a
  // change needs no restart.
  setUnattendedReleaseMs(() => unattendedReleaseMsIn(appConfig, approvals.execPolicy.getApprovalTimeoutSeconds()));

  // One object for fetching data, steps, the gate and restoring. It has to be the same one, as
  // what is masked for a run is restored by that run's id.
  const masking = new RunMasking(dataService);
  const workflowTools = new WorkflowTools();
  registerDataFetchTools(workflowTools, { scope, service: dataService, grants, masking, accessLog });

  /** Their traces are the account's, and there is another recorder once somebody else has signed in. */
  const tracing = () => needs.runTraces();
  const rules = { approvalGate: approvals.gate, approvalRules: approvals.engine };
  const { applyModelOverride } = modelCalls;
  const agentSessions = {
    // A session without processes may give nothing, which becomes an empty list. Of each process
    // only the command is passed on.
    runningCommands: (...session: Parameters<RunningCommands>) =>
      (needs.agentProcesses.runningForSession(...session) ?? []).map(({ command }) => command),
    // Drops the engine's session and, through the bridge, the conversation. The second isn't
    // awaited, so callers go on before it is deleted.
    forgetSession(sessionId: string) {
      needs.sessionRegistry.destroy(sessionId);
      void needs.yelvoApiBridge.deleteConversation(sessionId);
    },
  };
  // Made anew at each call, so that steps get the recorder of the account in use. In `needs`,
  // `runTraces` is the function that gives the recorder; the recorder itself replaces it after the
  // spread, so that order matters.
  const steps = (): NodeNeeds => ({
    ...needs,
    ...rules,
    ...{ log, masking, workflowTools, runTraces: tracing() },
    // Asks for the recorder again at each turn, so a turn that begins late doesn't rely on the one
    // from when the steps were made.
    runRoleTurn: (request) =>
      runRoleTurn({ ...needs, ...rules, ...agentSessions, applyModelOverride, log, runTraces: tracing() }, request),
    modeOf: (conversationId) => needs.runtimeState.getConversationModeState(conversationId).mode,
    ownEngine: () => ({ engine: needs.ownEngine, buildTurnFields: needs.buildTurnFields }),
  });

  // Everything the orchestrator tells passes through here: to the windows first, then on to the
  // chains if the run has ended.
  const emit = throttleRunToolDeltas((event: TaskRunEvent) => {
    broadcast('WORKSPACE_TASK_RUN_EVENT', event);
    // `chains` is declared further down and needs `runs`, which needs `emit`. The circle holds
    // because the name is read only when the timer fires, after `openRuns` has returned. Each end
    // sets its own timer: two ends 200 ms apart lead to two calls of `advance`. The timer doesn't
    // keep the process alive.
    if (ENDS.has(event.kind)) setTimeout(() => void chains.advance(), ADVANCE_AFTER_MS).unref();
  });
  // Searches the tasks at each call, so it knows tasks added since. Gives undefined if none has
  // this workflow.
  const taskOfWorkflow = (workflowId: string) =>
    [...tasksIn(needs.tasks.listWorkspaces())].find(({ task }) => task.workflowDef?.id === workflowId)?.task;

  /** Whatever it runs is traced, and what it reads of the company's data is noted. */
  function followEngine(engine: WorkflowEngine, find: FindWorkflow): void {
    // Taken once for each engine, so that the lookup and the events go to the same recorder even
    // if the account changes meanwhile.
    const recorder = tracing();
    recorder.addWorkflowLookup((workflowId) => {
      const found = find(workflowId);
      // Both the workflow and its definition may be missing; the empty object lets the
      // destructuring pass.
      const { authority, templateId } = found?.workflowDef ?? {};
      // An unknown workflow gives undefined. Members without a value are left out altogether: a
      // workflow named `Report` without a definition gives just `{ name: 'Report' }`.
      return found && { name: found.name, ...(templateId && { templateId }), ...(authority && { authority }) };
    });
    attachRunTraceRecorder(engine, recorder);
    accessLog.attachDataAccessAudit(engine, (workflowId) => find(workflowId)?.name);
    masking.attachResidencyBinding(engine);
  }

  // Shared with the account's own workflows through `runServices`, as are the side effects, the
  // gate and the seat cap.
  const artifacts = new RunArtifactLedger();
  const sideEffects = createSideEffectLedger(needs.memoryRepository);
  const seatCap = () => seatCapIn(appConfig);
  const dataGate = {
    ...companyData,
    ...{ dataService, masking, models: modelCalls, loadResidency: needs.loadResidency },
    isOfflineEdition: () => offline !== undefined,
  };
  // `...needs` stands first so that the entries below win over members of the same name.
  const runs: RunOrchestrator = new RunOrchestrator({
    ...needs,
    log,
    emit,
    approvals: approvals.gate,
    notices: needs.notificationCenter,
    ...{ artifacts, dataGate, seatCap, sideEffects },
    eventBus: getEventBus(),
    // Asked at each call, since another engine may become the active one.
    engineId: () => needs.engineRegistry.getActive().engineId,
    requirementsModel: requirementsLlm(modelCalls),
    // Builds a caller for each question, so that each has its own purpose and can be stopped by
    // its own signal.
    askModel: (purpose, prompt, signal) => formLlm(modelCalls, purpose, signal)(prompt),
    dependencyServices: () => needs.dependencyServices,
    // Calls `steps()` for each set of executors, which brings in the recorder of the moment.
    nodeExecutors: (options) => buildGroupRelayExecutors(steps(), options),
    turnGovernance: (governance) =>
      composeTurnGovernance(
        { ...needs, log, connectorToolPolicy: (toolName) => needs.connectors.callPolicy(toolName) },
        governance,
      ),
    resolveRoleName: (roleId) => needs.resolveRoleById(roleId).name,
    utterancesOf: ({ groupSessionId, runId }) => needs.transcripts.getRunTranscript(groupSessionId, runId),
    // Without a client nothing can be restored, and the value goes back as it came, still masked.
    // Otherwise the run's id says whose masks are undone.
    async restoreMasked(runId, value) {
      const client = masking.restoreClient();
      return client ? ((await masking.restoreDeepForRun(client, runId, value)) as typeof value) : value;
    },
    // Engines of task runs find their workflow among the tasks; the account's own workflows use
    // `followEngine` with a lookup of their own.
    traceEngine: (engine) => followEngine(engine, taskOfWorkflow),
  });
  // Closes the circle: a run's end leads here, and the next stage is started through the same
  // orchestrator, whose end leads here again.
  const chains = new ChainAdvancer({
    tasks: needs.tasks,
    startTaskRun: (request) => runs.startTaskRun(request),
    enableJob: async () => notBuilt(i18nKey('定时任务')),
    log,
  });

  registerTaskRunHandlers(needs.handlers, { ...needs, runs, log });
  needs.tasksRunBy(tasksAtWork(runs));
  // A failed interruption is logged and not passed on, so callers that don't wait leave no
  // unhandled rejection behind.
  const interruptAll = (end?: { readonly isQuitting: boolean }) =>
    runs
      .interruptAll(end)
      .catch((error) => log.warn('runOrchestrator', '没能存好任务运行', { error: messageOf(error) }));
  // Only here are runs told that the application quits, and the promise is handed back to the
  // cleanup. When accounts change, it isn't waited for.
  onAppWillQuit('task-runs', () => interruptAll({ isQuitting: true }));
  scope.beforeAccountKeyChange(() => void interruptAll());
  settings.accountResets.onAccountReset(() => void interruptAll());
  // Takes up runs that were waiting for a person's choice before the restart. It comes last, when
  // the handlers that can take an answer are registered.
  const armed = runs.cards.armParkedChoiceReleases();
  if (armed > 0) log.info('runOrchestrator', '重启前停在等人处的运行继续等待', { count: armed });
  return {
    runs,
    // Lets others look for next stages without waiting for a run to end.
    advanceChains: () => chains.advance(),
    runServices: { artifacts, dataGate, followEngine, seatCap, sideEffects, steps },
  };
}
