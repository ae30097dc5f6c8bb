// What is known of a run, while it goes on and long after: what was said, what it is worth, and what its steps did to files.

import { messageOf } from '../../base/errors/messageOf.ts';
import type { Log } from '../../base/log/log.ts';
import { t } from '../../base/texts/translate.ts';
import type {
  DependencyRequest,
  NodeVerdict,
  RolledBack,
  RunFiles,
  RunTranscript,
} from '../../bridge/requests/taskRuns.ts';
import type { RunVerdict } from '../../bridge/requests/tasks.ts';
import type { TelemetryClient } from '../../core/telemetry/tasks/client.ts';
import { inSetLanguage } from '../conversations/transcripts/noteLanguage.ts';
import type { TranscriptStore } from '../conversations/transcripts/transcriptStore.ts';
import type { Utterance } from '../conversations/transcripts/utterance.ts';
import type { RunArtifactLedger } from '../tasks/runFiles/ledger.ts';
import { runOutputFolderFiles } from '../tasks/runFiles/outputFolder.ts';
import { workflowWorkspacePath } from '../tasks/runFiles/runFolder.ts';
import { resolveTaskWorkingRoot } from '../tasks/runFiles/workingRoot.ts';
import { runRootTrigger, type TaskRunRecord } from '../tasks/runs/runRecord.ts';
import type { TaskRuns } from '../tasks/runs/taskRuns.ts';
import type { WorkspaceTask } from '../tasks/store/task.ts';
import type { TaskStore } from '../tasks/store/taskStore.ts';
import { tasksIn } from '../tasks/store/tree.ts';
import type { WorkFolderStore } from '../work-folders/workFolderStore.ts';
import type { WorkflowEngine } from '../workflow/engine/engine.ts';
import { VARIABLE } from '../workflow/engine/run.ts';
import { isGovState } from '../workflow/governanceState.ts';
import { rollbackRun } from './governance/rollback.ts';
import type { GovState } from './governance/state.ts';
import type { TaskRun, TaskRunHome } from './taskRun.ts';
import { nodeVerdictMap, verdictInWords } from './verdict/runVerdict.ts';

/** Of a step, unless somebody wants all. */
const NEWEST_LINES = 20;

/**
 * `RunOrchestrator.reading` fills this from its own needs. A run that `live` finds may be over
 * already, since the last finished ones stay in memory too, so whoever needs to know whether it
 * goes on has to ask `isActive()`.
 */
export interface RunReadNeeds {
  readonly engine: Pick<WorkflowEngine, 'rehydrateRun'>;
  readonly tasks: Pick<TaskStore, 'listWorkspaces'>;
  readonly taskRuns: Pick<TaskRuns, 'findTaskRun'>;
  readonly transcripts: Pick<TranscriptStore, 'getTranscript'>;
  readonly workFolders: Pick<WorkFolderStore, 'get' | 'superTaskDirectory'>;
  readonly defaultFolder: () => string;
  readonly taskRecords?: Pick<TelemetryClient, 'list'> | undefined;
  readonly restoreMasked: TaskRunHome['restoreMasked'];
  readonly artifacts: RunArtifactLedger;
  readonly dependencies: (runId: string) => readonly DependencyRequest[];
  /** What is being written in a group right now. */
  readonly written: (groupSessionId: string) => readonly Utterance[];
  /** Of runs that are still in memory. */
  readonly live: (
    runId: string,
  ) => { readonly run: TaskRun; readonly governance: { readonly state: GovState } } | undefined;
  readonly log: Pick<Log, 'info'>;
}

interface FoundRun {
  readonly task: WorkspaceTask;
  readonly record: TaskRunRecord;
}

/**
 * Looks first for a task that lists the run among its `runs`. Only when none does are the tasks
 * with archived runs asked, one after the other, until one gives the record. An id that nobody
 * knows gives undefined, which each caller here turns into an empty answer or a refusal.
 */
function find({ taskRuns, tasks }: Pick<RunReadNeeds, 'taskRuns' | 'tasks'>, runId: string): FoundRun | undefined {
  const all = [...tasksIn(tasks.listWorkspaces())].map(({ task }) => task);
  const known = all.find(({ runs }) => runs.some((run) => run.runId === runId));
  for (const task of known ? [known] : all.filter(({ archivedRuns }) => archivedRuns)) {
    const record = taskRuns.findTaskRun(task, runId);
    if (record) return { task, record };
  }
  return undefined;
}

/**
 * With what employees are writing now, and before it what they said in earlier runs at steps that this one hasn't done again.
 * Lines that were said between runs belong to the one before them.
 */
export async function transcriptOf(needs: RunReadNeeds, runId: string, nodeId = ''): Promise<RunTranscript> {
  const found = find(needs, runId);
  if (!found) return { utterances: [], earlier: {}, dependencies: [] };
  const { groupSessionId } = found.task;
  const all = needs.transcripts.getTranscript(groupSessionId);
  // A record without a range counts as reaching over the whole transcript.
  const { from = 0, to = all.length, triggerId } = found.record.transcriptRange ?? {};
  const isOver = found.record.status !== 'running';
  // Lines with this run's id count wherever they stand, and so does the line that triggered it.
  // Lines without a run count by position: with `from` 10 and `to` 14, a finished run takes those
  // at 10 to 13. While it is running `to` is ignored, because the record only has the length from
  // its last save and newer lines would be missing.
  const said = all.filter(
    (line, at) => line.runId === runId || line.id === triggerId || (!line.runId && at >= from && (!isOver || at < to)),
  );
  const reused = reusedLines(needs, found, all, new Set(said.map(({ nodeId }) => nodeId)));
  // A line that is in the transcript already isn't taken again from those being written, or it
  // would show twice.
  const ids = new Set(all.map(({ id }) => id));
  const live = needs.written(groupSessionId).filter((line) => line.runId === runId && !ids.has(line.id));
  const lines = [...reused, ...said, ...live];
  // Asking for one step gives all of its lines, so there is nothing earlier to announce.
  const { newest, earlier } = nodeId
    ? { newest: lines.filter((line) => line.nodeId === nodeId), earlier: {} }
    : newestOfSteps(lines);
  // Comes after the cut, so that only lines which are handed out have their masked parts restored.
  const utterances = await needs.restoreMasked(runId, newest.map(inSetLanguage));
  return { utterances, earlier, dependencies: needs.dependencies(runId) };
}

/**
 * Counts from the end, so that each step keeps its newest lines, then turns the order back. A step
 * with 25 lines keeps the last 20 and has 5 in `earlier`; one with exactly 20 has no entry there.
 * Lines that belong to no step share one count, which isn't reported.
 */
function newestOfSteps(lines: readonly Utterance[]) {
  const counts = new Map<string, number>();
  const newest = lines.toReversed().filter(({ nodeId = '' }) => {
    const count = (counts.get(nodeId) ?? 0) + 1;
    counts.set(nodeId, count);
    return count <= NEWEST_LINES;
  });
  const cut = [...counts].filter(([nodeId, count]) => nodeId && count > NEWEST_LINES);
  return {
    newest: newest.toReversed(),
    earlier: Object.fromEntries(cut.map(([nodeId, count]) => [nodeId, count - NEWEST_LINES])),
  };
}

/** `known`: steps that have their words already. */
function reusedLines(
  { taskRuns }: RunReadNeeds,
  { record, task }: FoundRun,
  all: readonly Utterance[],
  known: Set<string | undefined>,
): readonly Utterance[] {
  const lines: Utterance[] = [];
  // Runs already visited, beginning with this one: records that point at each other in a circle
  // would otherwise keep the loop going forever.
  const seen = new Set([record.runId]);
  let { rerunOf } = record;
  while (rerunOf && !seen.has(rerunOf)) {
    seen.add(rerunOf);
    // What counts is that the step is done in the run that was asked for, not in the earlier one.
    // Its words come from the nearest run back that has any: if C repeats B and B repeats A, a
    // step with lines in both is shown with those of B.
    const isReused = ({ kind, nodeId = '', runId }: Utterance) =>
      runId === rerunOf && kind === 'node' && record.nodeStates[nodeId] === 'done' && !known.has(nodeId);
    const found = all.filter(isReused);
    // The walk goes back in time, so older runs are put in front.
    lines.unshift(...found);
    // Only after the filter has gone through the whole run; marking a step sooner would drop all
    // but its first line.
    for (const { nodeId } of found) known.add(nodeId);
    rerunOf = taskRuns.findTaskRun(task, rerunOf)?.rerunOf;
  }
  return lines;
}

export async function filesOf(needs: RunReadNeeds, runId: string): Promise<RunFiles> {
  const { artifacts, live, workFolders } = needs;
  const found = find(needs, runId);
  if (!found) return { deliverables: [], intermediates: [] };
  const { record, task } = found;
  artifacts.noteRequest(runId, runRootTrigger(record));
  // A run in memory knows its folder. For others it is worked out from where the task works now.
  await artifacts.scanDir(runId, live(runId)?.run.runDir ?? (await runDirOf(needs, task, runId)));
  await artifacts.recordPaths(runId, await runOutputFolderFiles(workFolders, task, runId));
  // Asked for last, so that it covers what the scan and the output folder have just added.
  const { deliverables, intermediates } = await artifacts.summary(runId);
  return { deliverables, intermediates };
}

async function runDirOf({ defaultFolder, workFolders }: RunReadNeeds, task: WorkspaceTask, runId: string) {
  return workflowWorkspacePath((await resolveTaskWorkingRoot(workFolders, task)) ?? defaultFolder(), runId);
}

/** Nothing of runs from before steps were judged. */
async function governanceOf({ engine, live }: RunReadNeeds, runId: string): Promise<GovState | undefined> {
  // The state in memory goes before the checkpoint, which is read only for runs that are no longer
  // held.
  const inMemory = live(runId);
  if (inMemory) return inMemory.governance.state;
  const stored = (await engine.rehydrateRun(runId))?.checkpoint?.variables[VARIABLE.governance];
  return isGovState(stored) ? (stored as unknown as GovState) : undefined;
}

export async function verdictOf(
  needs: RunReadNeeds,
  runId: string,
): Promise<{ readonly verdict?: RunVerdict; readonly nodeVerdicts: Readonly<Record<string, NodeVerdict>> }> {
  const found = find(needs, runId);
  // Without the run in memory the task's present workflow stands in, and its steps may have
  // changed since.
  const workflow = needs.live(runId)?.run.workflow ?? found?.task.workflowDef;
  if (!found || !workflow) return { nodeVerdicts: {} };
  const { nodeStates, verdict } = found.record;
  const nodeVerdicts = nodeVerdictMap(workflow, await governanceOf(needs, runId), nodeStates);
  const accepted = needs.taskRecords?.list(`task:${found.task.id}`, runId)[0]?.acceptance;
  // Any other acceptance is left out, and the verdict then has no `userAcceptance`.
  const userAcceptance = accepted === 'passed' || accepted === 'rejected' ? accepted : undefined;
  return {
    ...(verdict && { verdict: { ...verdictInWords(verdict), ...(userAcceptance && { userAcceptance }) } }),
    nodeVerdicts,
  };
}

export interface RollbackRequest {
  readonly runId: string;
  readonly nodeId: string;
  readonly mode: 'retry_node' | 'rerun_from';
  readonly dryRun: boolean;
}

/** Only once the run has ended: until then its cards do it. */
export async function rollBack(needs: RunReadNeeds, asked: RollbackRequest): Promise<RolledBack> {
  const { dryRun, mode, nodeId, runId } = asked;
  // Refusals are returned, not thrown, with the same lists as a success, only empty.
  const refused = (error: string) => ({ ok: false, error, restored: [], unattributed: [], unrestorable: [] });
  const live = needs.live(runId);
  if (live?.run.isActive()) return refused(t('运行还没结束，结束后才能回退文件'));
  const found = find(needs, runId);
  const workflow = live?.run.workflow ?? found?.task.workflowDef;
  if (!found || !workflow) return refused(t('找不到这次运行'));
  // The workflow may be the task's present one, in which a step of the old run can be gone.
  if (!workflow.nodes.some(({ id }) => id === nodeId)) {
    return refused(t('找不到节点 {p0}，工作流可能已被改动', { p0: nodeId }));
  }
  const gov = await governanceOf(needs, runId);
  if (!gov || Object.keys(gov.snapshots).length === 0) {
    return refused(t('这次运行没有可回退的文件快照（升级前的运行）'));
  }
  try {
    const runDir = live?.run.runDir ?? (await runDirOf(needs, found.task, runId));
    const result = await rollbackRun({ runDir, gov, workflow, nodeId, mode, dryRun });
    if (!dryRun) {
      // The log gets numbers instead of paths: three restored files become `restored: 3`. A dry
      // run isn't logged.
      const counts = Object.fromEntries(Object.entries(result).map(([what, files]) => [what, files.length]));
      needs.log.info('runOrchestrator', '按节点回退运行目录里的文件', { runId, nodeId, mode, ...counts });
    }
    return { ok: true, ...result };
  } catch (error) {
    // Failures while finding the folder or rolling back reach the caller as a refusal with their
    // message.
    return refused(messageOf(error));
  }
}
