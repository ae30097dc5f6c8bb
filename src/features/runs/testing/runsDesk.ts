// Runs of tasks over real stores in a new folder. A test does the steps, and says what a turn has cost.

import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { flushCoalescedWritesSync } from '../../../base/files/coalescedWrite.ts';
import { silentLog as log } from '../../../base/log/log.ts';
import { EventBus } from '../../../bridge/eventBus.ts';
import type { TaskRunEvent } from '../../../bridge/requests/taskRuns.ts';
import { AccountScope } from '../../../core/accounts/accountScope.ts';
import { SqliteMemoryRepository } from '../../../core/accounts/sharedMemory/sqliteMemory.ts';
import { ApprovalGate } from '../../../core/approvals/gate/gate.ts';
import { ModelPrices } from '../../../core/telemetry/prices/modelPrices.ts';
import { RunTraceRecorder } from '../../../core/telemetry/traces/recorder.ts';
import { ConversationStore } from '../../conversations/conversationStore.ts';
import { TranscriptStore } from '../../conversations/transcripts/transcriptStore.ts';
import { UnreadBadge } from '../../conversations/unreadBadge.ts';
import { ParkedChoices } from '../../tasks/parkedChoice.ts';
import { taskRunPersister } from '../../tasks/resuming/snapshots.ts';
import { RunArtifactLedger } from '../../tasks/runFiles/ledger.ts';
import { TaskRuns } from '../../tasks/runs/taskRuns.ts';
import { TaskStore } from '../../tasks/store/taskStore.ts';
import { WorkFolderStore } from '../../work-folders/workFolderStore.ts';
import type { WorkflowDefinition } from '../../workflow/document/definition.ts';
import type { WorkflowExecutors } from '../../workflow/engine/executors.ts';
import { scripted } from '../../workflow/engine/testing/scripted.ts';
import { attachRunTraceRecorder } from '../../workflow/traces/recordRuns.ts';
import { createSideEffectLedger } from '../../workflow/turns/sideEffectStore.ts';
import type { GroupRelayOptions } from '../nodes/options.ts';
import { RunOrchestrator, type RunOrchestratorNeeds } from '../orchestrator.ts';

/**
 * The orchestrator's options go in, so a test's steps can use what the run offers them. `Partial`
 * lets a test write just the executors it cares about; `scripted` takes them from there.
 */
type Steps = (options: GroupRelayOptions) => Partial<WorkflowExecutors>;

/** `folder`: that of an earlier desk, which has been left as a crash leaves it, or by `interruptAll`. */
export function runsDesk(
  steps: Steps = () => ({}),
  { folder = mkdtempSync(join(tmpdir(), 'runs-')), ...more }: { folder?: string } & Partial<RunOrchestratorNeeds> = {},
) {
  // Writes that an earlier desk in this process still holds back must be on disk before the stores
  // below open the same folder. Without this, a desk that takes over `folder` could read older
  // state.
  flushCoalescedWritesSync();
  const scope = new AccountScope(folder);
  const memory = new SqliteMemoryRepository(join(folder, 'memory.db'));
  // Rethrows, so that an error told to the trace recorder isn't merely logged away while a test
  // goes on.
  const fail = (error: unknown) => {
    throw error;
  };
  // Input and output carry the same price, so for the model `practice` just the sum of its tokens
  // matters.
  const prices = new ModelPrices();
  // 1 Orvel a token.
  prices.setPricingSource(new Map([['practice', { input: 100_000, output: 100_000 }]]));
  // One recorder serves the orchestrator, the engine hook and the test, so `traces` shows what
  // this desk's own runs left.
  const traces = new RunTraceRecorder({ memory, prices, onError: fail, onSecretLeak: () => {} });
  const tasks = new TaskStore({ scope, log });
  const taskRuns = new TaskRuns({ tasks, log });
  // Has to come before the orchestrator exists. This desk has started nothing yet, so a run that
  // the records show as going on can only come from an earlier desk.
  taskRuns.reconcileOrphanRuns();
  const transcripts = new TranscriptStore({ scope, log });
  const workFolders = new WorkFolderStore({ scope, log });
  const conversations = new ConversationStore({ scope, transcripts, badge: new UnreadBadge(() => {}), log });
  const events: TaskRunEvent[] = [];
  // Entries stay after they were answered. A later event that matches calls `resolve` again, which
  // a settled promise ignores.
  const waiting: {
    readonly isMeant: (event: TaskRunEvent) => boolean;
    readonly hear: (event: TaskRunEvent) => void;
  }[] = [];
  // Throws as soon as it is called. Its return type `never` fits each of the slots below, whatever
  // they should give back.
  const notOffered = () => assertNever();
  // `more` is spread last, so a need that a test passes wins over the one here. With an `emit` of
  // its own, `events` stays empty and `hear` waits for good.
  const runs = new RunOrchestrator({
    ...{ tasks, taskRuns, transcripts, conversations, workFolders, log },
    memoryRepository: memory,
    parkedChoices: new ParkedChoices(scope),
    runSnapshots: taskRunPersister(memory),
    artifacts: new RunArtifactLedger(),
    defaultFolder: () => join(folder, 'work'),
    connectors: { usableIds: () => [] },
    sideEffects: createSideEffectLedger(memory),
    runTraces: () => traces,
    traceEngine: (engine) => attachRunTraceRecorder(engine, traces),
    seatCap: () => 5,
    engineId: () => 'test',
    approvals: new ApprovalGate(),
    eventBus: new EventBus(),
    notices: { notifyTaskQuestion() {}, questionClosed() {}, notifyTaskRunFinished() {} },
    dataGate: {
      dataService: () => null,
      currentUser: () => ({}),
      grants: { allowedSourcesForCurrentUser: () => null, isSourceAllowed: () => true, noteSharedSources() {} },
      models: { resolveBrainForRole: notOffered, applyModelOverride: notOffered },
      residency: { readResidencyPolicy: notOffered },
      loadResidency: notOffered,
      masking: { planMaskingForWorkflow() {} },
      isOfflineEdition: () => false,
    },
    // Valid JSON without a single field: a caller that parses it gets an object, but no answer in
    // it.
    askModel: async () => '{}',
    // Steps of tests lack nothing.
    dependencyServices: () => ({}) as ReturnType<RunOrchestratorNeeds['dependencyServices']>,
    nodeExecutors: (options) => scripted(steps(options)),
    turnGovernance: () => () => ({}),
    resolveRoleName: (roleId) => roleId,
    utterancesOf: ({ groupSessionId, runId }) => transcripts.getRunTranscript(groupSessionId, runId),
    // Gives back the very same object, so `showUtterance` in `TaskRun` finds nothing restored and
    // emits an utterance once, not twice.
    restoreMasked: async (_runId, value) => value,
    emit(event) {
      // Kept before anybody waiting is told, so a `hear` that begins later still finds it.
      events.push(event);
      for (const one of [...waiting]) if (one.isMeant(event)) one.hear(event);
    },
    ...more,
  });

  return {
    ...{ folder, runs, tasks, taskRuns, traces, transcripts, events },
    // Each call makes a workspace and a department of its own, so tasks of one desk don't share
    // them. The result has the ids and the words that start a run.
    newTask(workflow: WorkflowDefinition, spendLimitOrvel = 0) {
      const workspaceId = tasks.createWorkspace('Ours').id;
      const departmentId = tasks.createDepartment(workspaceId, 'Sales').id;
      const { id: taskId } = tasks.createTask(workspaceId, departmentId, 'Report', { workflowDef: workflow });
      tasks.setTaskSpendLimit(workspaceId, departmentId, taskId, spendLimitOrvel);
      return { workspaceId, departmentId, taskId, triggerMessage: 'Write the report' };
    },
    // Searches the task store, not the live run, so it shows what was recorded. Undefined while no
    // task has a run with this id.
    recordOf: (runId: string) =>
      tasks
        .listWorkspaces()
        .flatMap(({ departments }) => departments.flatMap((department) => department.tasks))
        .flatMap((task) => task.runs)
        .find((run) => run.runId === runId),
    /** Also when it has come already. */
    async hear(...kinds: readonly TaskRunEvent['kind'][]): Promise<TaskRunEvent> {
      const isMeant = ({ kind }: TaskRunEvent) => kinds.includes(kind);
      // The earliest match since the desk was made, not the next one: after two `node-entered`
      // events, `hear('node-entered')` gives the first, however often it is asked.
      const known = events.find(isMeant);
      if (known) return known;
      const { promise, resolve } = Promise.withResolvers<TaskRunEvent>();
      // There is no time limit here. If no such event comes, the promise stays open until the test
      // runner gives up.
      waiting.push({ isMeant, hear: resolve });
      return await promise;
    },
  };
}

function assertNever(): never {
  throw new Error('Nobody should ask for this');
}
