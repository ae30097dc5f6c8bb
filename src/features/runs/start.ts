// The road from the wish to run a task to its first step. Until the engine has the run, nothing is lost when something stands
// in its way: what waited before still waits, and the transcript has no word of it.

import { CodedError } from '../../base/codedError.ts';
import type { Log } from '../../base/log/log.ts';
import { t } from '../../base/texts/translate.ts';
import type { RunTraceRecorder } from '../../core/telemetry/traces/recorder.ts';
import type { TranscriptStore } from '../conversations/transcripts/transcriptStore.ts';
import type { Utterance } from '../conversations/transcripts/utterance.ts';
import { type RunSettingsNeeds, syncTaskConnectorsToConversation } from '../tasks/runFiles/settings.ts';
import type { StartTaskRunRequest } from '../tasks/runs/runControl.ts';
import { resolveTaskSpendLimit } from '../tasks/spending/taskLimit.ts';
import type { TaskStore } from '../tasks/store/taskStore.ts';
import { departmentIn } from '../tasks/store/tree.ts';
import { assertWorkflowDataSourcesReady, type DataGateNeeds } from '../workflow/checks/dataSources.ts';
import type { WorkflowEngine } from '../workflow/engine/engine.ts';
import { variablesForRerun } from '../workflow/engine/revisions.ts';
import { type Checkpoint, VARIABLE, type WorkflowRun } from '../workflow/engine/run.ts';
import type { AskModel } from '../workflow/requirements/askModel.ts';
import { type ChainUpstreamNeeds, startChainRound, withChainUpstream } from './chains/upstream.ts';
import { type ComposedRun, type CompositionNeeds, composeRun } from './compose.ts';
import { planItemsFor } from './goal/planItems.ts';
import { prepareRunRequirements, type RunRequirements, type RunRequirementsNeeds } from './goal/runRequirements.ts';
import { type PreparationNeeds, prepareRun, runnableTask } from './prepare.ts';
import {
  type DriftNeeds,
  ensureTaskConversation,
  logRunEngine,
  reinstantiateDriftedTask,
  type TaskConversationNeeds,
} from './steps.ts';
import { TaskRun, type TaskRunHome } from './taskRun.ts';

/**
 * Takes a request along one of three roads: a fresh start, the resumption of a parked run, or a
 * rerun from a step of an earlier one. `startAttempt` first gathers what it has to wait for (chat,
 * connectors, data sources, checkpoint, spending limit), then builds a `TaskRun` and composes
 * executors and governance around it. Only then does `begin` hand the workflow to the engine and
 * bind the `TaskRun` to the engine's id. On the two roads that go on from earlier work, `adopt`
 * carries finished steps and governance over from the checkpoint.
 */
export interface StartNeeds
  extends Omit<PreparationNeeds, 'transcripts'>,
    ChainUpstreamNeeds,
    DriftNeeds,
    TaskConversationNeeds,
    Omit<RunSettingsNeeds, 'workFolders'>,
    Omit<CompositionNeeds, 'depGate' | 'engine' | 'cancelRun'> {
  readonly tasks: TaskStore & RunRequirementsNeeds['tasks'];
  readonly transcripts: TranscriptStore;
  readonly conversations: RunSettingsNeeds['conversations'] &
    TaskConversationNeeds['conversations'] &
    TaskRunHome['conversations'];
  /** The company's data that steps read. */
  readonly dataGate: DataGateNeeds;
  /** Makes a checklist for tasks that have none. */
  readonly requirementsModel?: AskModel | undefined;
  readonly runTraces: () => RunTraceRecorder;
  readonly engineId: () => string | undefined;
  readonly log: Log;
}

export interface StartHome extends TaskRunHome {
  readonly engine: WorkflowEngine;
  readonly composition: Pick<CompositionNeeds, 'depGate' | 'cancelRun'>;
}

/** A run that the engine has, with all that accompanies it. */
export interface StartedAttempt extends ComposedRun {
  readonly run: TaskRun;
  readonly requirements: RunRequirements;
  /**
   * Undefined for a resumed run, which adds no trigger line to the transcript.
   */
  readonly trigger: Utterance | undefined;
  /** What the run had cost before it went on here, in yuan. */
  readonly countedCny: number;
  /** To be said once the run has begun. */
  readonly notes: readonly string[];
}

export async function startAttempt(
  needs: StartNeeds,
  home: StartHome,
  asked: StartTaskRunRequest,
): Promise<StartedAttempt> {
  const { log, tasks } = needs;
  const { resume, taskId } = asked;
  const at = runnableTask(tasks, taskId);
  logRunEngine(needs, taskId, needs.engineId());
  // Whoever goes on with a run goes on with its steps.
  if (!resume && !asked.rerunFrom) {
    const department = departmentIn(tasks.listWorkspaces(), at.departmentId)?.department.name ?? '';
    // The task it returns is not taken up here; later steps work with `prepared.task`.
    await reinstantiateDriftedTask(needs, at, department);
  }
  // What comes back goes to `prepareRun` only. The chat and the transcript get the message just as
  // it was asked.
  const request = await withChainUpstream(needs, asked);
  const prepared = await prepareRun(needs, request, asked.triggerMessage, home.now());
  const { groupSessionId, task, workflow } = prepared;
  const conversationId = await ensureTaskConversation(needs, task, groupSessionId, asked.triggerMessage);
  const unusable = await syncTaskConnectorsToConversation(needs, task, { dropUnusable: true });
  await assertWorkflowDataSourcesReady(needs.dataGate, workflow);
  // Fetched before anything is said or started, so a rerun whose checkpoint is gone fails here
  // with CHECKPOINT_MISSING and leaves no trigger line behind.
  const checkpoint = asked.rerunFrom && (await checkpointOf(home.engine, asked.rerunFrom.runId));
  // A resumed run keeps its id, so what its trace has cost so far belongs to it. A rerun gets a
  // new id and counts from 0, as does a resumed run without a trace.
  const countedCny = resume ? ((await needs.runTraces().load(resume.parked.runId))?.totals.costCny ?? 0) : 0;
  const limitOrvel = await resolveTaskSpendLimit(task, async (id) => (await needs.runTraces().load(id))?.totals);

  // Has no id from the engine yet; `begin` binds one.
  const run = new TaskRun(home, prepared, conversationId);
  // The same array is passed to `requirementsOf` and returned at the end, so notes that arrive
  // before the run is active are in it too.
  const notes: string[] = unusable.length > 0 ? [unusableNote(unusable)] : [];
  const requirements = requirementsOf(needs, run, notes);
  const composed = composeRun({ ...needs, ...home.composition, engine: home.engine }, run, requirements);

  // Somebody may have deleted it meanwhile.
  runnableTask(tasks, taskId);
  // Said before the engine starts, hence the `catch` below, which takes back this one utterance
  // when `begin` fails and lets the error through.
  const trigger = resume ? undefined : sayTrigger(needs.transcripts, groupSessionId, asked);
  try {
    await begin();
  } catch (error) {
    if (trigger) needs.transcripts.deleteUtterances(groupSessionId, [trigger.id]);
    throw error;
  }
  const { governance } = composed;
  const { spend } = governance.state;
  // Must follow `begin`, in which governance may take over kept state. Spend without a limit field
  // is replaced by zeros. The limit resolved just now then wins, and grants are kept only if it is
  // unchanged: used 30, grants 2, limit 50 becomes used 30, grants 0, limit 80 when the limit is
  // now 80, but keeps its 2 grants when it is still 50.
  const known = spend && 'limitOrvel' in spend ? spend : { usedOrvel: 0, grants: 0, limitOrvel };
  governance.state.spend = { ...known, limitOrvel, ...(known.limitOrvel !== limitOrvel && { grants: 0 }) };
  // Only a fresh start opens a round, and only once the engine has the run, so a failed start
  // opens none.
  if (!resume && !asked.rerunFrom) startChainRound(tasks, taskId, prepared.startedAt);
  log.info('runOrchestrator', '任务 run 已绑定', { taskId, runId: run.runId, conversationId });
  return { ...composed, run, requirements, trigger, countedCny, notes };

  /** The engine begins with the first step only later: until then the run is put in order. */
  async function begin(): Promise<void> {
    const { engine } = home;
    if (resume) {
      const { runId } = resume.parked;
      // Read before the engine resumes the run and preferred below; the checkpoint that
      // `resumeWaitingRun` returns serves when this one is missing.
      const parked = await engine.rehydrateRun(runId);
      const { checkpoint: kept } = await engine.resumeWaitingRun(workflow, runId, composed.executors);
      run.bind(runId);
      adopt(parked?.checkpoint ?? kept, { sameRun: true });
    } else if (asked.rerunFrom && checkpoint) {
      const { continueInterrupted, nodeId, runId } = asked.rerunFrom;
      // A crash may have come before the task's record knew that the step was done.
      const isDone = prepared.earlier?.nodeStates[nodeId] !== 'done' && checkpoint.completedNodes.includes(nodeId);
      // Say the checkpoint has [A, B] completed while the task's record has B as not done.
      // Continuing at B then keeps both and has nothing to redo. A plain rerun from B, or a B that
      // the checkpoint lacks, goes through `variablesForRerun`, which decides what stays and what
      // is done again.
      const { variables, completedNodes, downstream } =
        continueInterrupted && isDone
          ? { ...checkpoint, downstream: [] }
          : variablesForRerun(workflow, checkpoint, nodeId);
      // A plain rerun gets just what `variablesForRerun` left; a continued step also gets back its
      // own half-done work.
      const input = continueInterrupted ? { ...variables, ...unfinishedWork(checkpoint) } : variables;
      const { id } = engine.startRun(workflow, composed.executors, input, {
        completedNodes,
        rerunOf: { runId, nodeId },
      });
      run.bind(id);
      const redo = { redo: downstream, continueNode: continueInterrupted && nodeId };
      // Governance is taken from the checkpoint's full variables, not from those cut for the
      // engine, while `completedNodes` are the ones this rerun keeps.
      adopt({ variables: checkpoint.variables, completedNodes }, { sameRun: false, ...redo });
    } else run.bind(engine.startRun(workflow, composed.executors).id);
  }

  function adopt(
    from: Checkpoint | undefined,
    how: { readonly sameRun: boolean; readonly redo?: readonly string[]; readonly continueNode?: string | undefined },
  ): void {
    // Without a checkpoint no step counts as done, and governance is handed undefined.
    const { completedNodes = [], variables = {} } = from ?? {};
    run.progress.countAsDone(completedNodes);
    composed.governance.adopt(variables[VARIABLE.governance], { completedNodes, ...how });
  }
}

/** What helpers had done, and what people had answered: the step that was broken off goes on with it. */
const unfinishedWork = ({ variables }: Checkpoint) =>
  Object.fromEntries(
    [VARIABLE.scaleOut, VARIABLE.choiceGate, VARIABLE.agentQuestions].flatMap((name) =>
      variables[name] === undefined ? [] : [[name, variables[name]]],
    ),
  );

/**
 * Throws rather than falling back to a run from the first step, which would repeat finished work
 * unasked.
 */
async function checkpointOf(engine: WorkflowEngine, runId: string): Promise<Checkpoint> {
  const run: WorkflowRun | undefined = await engine.rehydrateRun(runId);
  if (run?.checkpoint) return run.checkpoint;
  throw new CodedError('CHECKPOINT_MISSING', t('找不到那次运行保存的结果，不能接着跑；请重新运行这个任务'));
}

const unusableNote = (ids: readonly string[]) =>
  t('这些连接器现在不能用，这次运行不带它们：{ids}', { ids: ids.join(t('、')) });

function sayTrigger(
  transcripts: TranscriptStore,
  groupSessionId: string,
  { said, triggerMessage: content }: StartTaskRunRequest,
): Utterance {
  const speaker = { speakerId: 'user', speakerName: t('我'), kind: 'trigger' } as const;
  const line = { ...speaker, content, ...(said && { meta: { said } }) };
  return transcripts.appendUtterance(groupSessionId, line).utterance;
}

function requirementsOf(needs: StartNeeds, run: TaskRun, notes: string[]): RunRequirements {
  const { folders, rootTriggerMessage: rootGoal, task } = run.prepared;
  return prepareRunRequirements({
    taskId: task.id,
    tasks: needs.tasks,
    root: folders.workingRoot,
    rootGoal,
    workflow: run.workflow,
    llm: needs.requirementsModel,
    planItems: planItemsFor(run.workflow),
    onFrozen(version) {
      // A resumed run gets neither the note nor the version written to it here.
      if (run.prepared.request.resume) return;
      const note = t('这次运行按第 {version} 版需求清单验收；现在再改清单，从下一次运行起生效。', { version });
      // The list may be frozen before the run is active. The note then waits in `notes`, to be
      // said once the run has begun; later ones go straight to the run.
      if (!run.isActive()) return void notes.push(note);
      run.patch({ checklistVersion: version });
      run.note(note);
    },
    log: needs.log,
  });
}
