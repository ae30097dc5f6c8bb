// Makes a verified process of a task's workflow that has proven itself.

import { CodedError } from '../../../base/codedError.ts';
import type { Log } from '../../../base/log/log.ts';
import { notBuilt } from '../../../base/notBuilt.ts';
import { i18nKey, t } from '../../../base/texts/translate.ts';
import type { RunTraceRecorder } from '../../../core/telemetry/traces/recorder.ts';
import type { RoleLoader } from '../../conversations/roles/roleLoader.ts';
import { computeProductionMetrics } from '../../workflow/traces/metrics.ts';
import { latestTaskRun } from '../chains/round.ts';
import type { WorkflowDefinition, WorkspaceTask } from '../store/task.ts';
import type { TaskStore } from '../store/taskStore.ts';
import { workflowNodesSig } from './treeSummary.ts';

/**
 * Used for two counts: the successful runs on the task itself, and the recorded runs needed before
 * a rework rate is believed.
 */
const L3_MIN_SUCCESS = 3;
/**
 * A share, not a percentage, and inclusive: exactly 0.3 still passes.
 */
const L3_MAX_REWORK = 0.3;
const TRACES_READ = 50;

interface Definition {
  readonly id: string;
  readonly version: string;
}

/** The account's processes. */
export interface ProcessLibrary {
  workflowToProcessDefinition(
    workflow: WorkflowDefinition,
    run: {
      readonly runId: string;
      readonly completedAt: number;
      readonly roleNames: Readonly<Record<string, string>>;
    },
  ): { readonly def: Definition } | { readonly error: string };
  /** Newest versions first. */
  list(): readonly { readonly id: string; readonly versions: readonly string[] }[];
  /** Refuses a version that is there. */
  save(definition: Definition): unknown;
}

export interface PromotionNeeds {
  readonly tasks: Pick<TaskStore, 'findTaskLocation' | 'setTaskPublishedProcess'>;
  readonly runTraces: () => Pick<RunTraceRecorder, 'recentTraces'>;
  readonly roleLoader: Pick<RoleLoader, 'getAll'>;
  /** Absent as long as there is no library. */
  readonly processes?: ProcessLibrary | undefined;
  readonly log: Pick<Log, 'info'>;
  readonly now?: () => number;
}

/**
 * Every refusal comes before the first write. The process is saved before the task is marked as
 * published, so a failed save can't leave the task pointing at a version that isn't in the
 * library.
 */
export async function promoteToProcess(needs: PromotionNeeds, taskId: string) {
  const { tasks, roleLoader, log, now = Date.now } = needs;
  const processes = needs.processes ?? notBuilt(i18nKey('流程库'));
  const location = tasks.findTaskLocation(taskId);
  if (!location) throw new CodedError('TASK_NOT_FOUND', t('任务不存在：{p0}', { p0: taskId }));
  const { workspaceId, departmentId, task } = location;
  const { workflowDef, name } = task;
  if (!workflowDef) throw new CodedError('TASK_WITHOUT_WORKFLOW', t('这个任务还没有工作流'));
  const latest = provenRun(task);
  refuseRework(await reworkRate(needs, workflowDef.id));

  // A deep copy, so the stored workflow keeps its own name and description. The task's name wins
  // over the workflow's, but the workflow's description wins over the task's name, which only
  // fills in when there is none.
  const workflow = {
    ...structuredClone(workflowDef),
    name: name || workflowDef.name,
    description: workflowDef.description || name,
  };
  const made = processes.workflowToProcessDefinition(workflow, {
    runId: latest.runId,
    completedAt: latest.finishedAt ?? now(),
    roleNames: Object.fromEntries(roleLoader.getAll().map((role) => [role.id, role.name])),
  });
  // The library returns this failure as a value. It is thrown here so that callers meet one kind
  // of error for all refusals.
  if ('error' in made) throw new CodedError('NOT_A_PROCESS', made.error);
  // The list has the newest version first, so the first entry is the one to count up from. It is
  // undefined when the process isn't in the library yet, and the version the library proposed is
  // kept.
  const [newest] = processes.list().find(({ id }) => id === made.def.id)?.versions ?? [];
  // Saving refuses a version that exists, so a repeated promotion needs a higher one.
  const def = newest ? { ...made.def, version: nextMinor(newest) } : made.def;
  // The result's type is open; awaiting it covers a plain value and a promise alike, and makes a
  // rejection stop the promotion here.
  await processes.save(def);
  const { id, version } = def;
  // The signature comes from the nodes of the task's own workflow, read before the save, and not
  // from the renamed copy.
  tasks.setTaskPublishedProcess(workspaceId, departmentId, taskId, {
    ...{ id, version },
    sig: workflowNodesSig(workflowDef.nodes),
  });
  log.info('workspace', '任务工作流升为验证过的流程', { taskId, processId: id, version, runId: latest.runId });
  return { ok: true, processId: id, version } as const;
}

/**
 * Two conditions: the latest run succeeded, and at least three did in all, not necessarily in a
 * row. Success, failure, success, success passes; three successes followed by a failure does not.
 * A task without a successful latest run, or with no runs, fails the first test.
 */
function provenRun({ runs }: WorkspaceTask) {
  const latest = latestTaskRun(runs);
  if (latest?.status !== 'success') {
    throw new CodedError('LAST_RUN_FAILED', t('最近一次运行还没有跑通，跑通并确认结果后才能升级'));
  }
  const p0 = runs.filter(({ status }) => status === 'success').length;
  if (p0 >= L3_MIN_SUCCESS) return latest;
  throw new CodedError(
    'TOO_FEW_RUNS',
    t('这个工作流才成功跑通 {p0} 次，至少 {p1} 次后才能升为验证过的流程', { p0, p1: L3_MIN_SUCCESS }),
  );
}

/** Between 0 and 1; nothing when too few runs were recorded to tell. */
async function reworkRate({ runTraces }: PromotionNeeds, workflowId: string): Promise<number | undefined> {
  // The await stands inside the try so that a rejected read is caught as well as a thrown one.
  // Either way the rate is unknown, which doesn't block the promotion.
  try {
    const metrics = computeProductionMetrics(await runTraces().recentTraces({ workflowId, limit: TRACES_READ }));
    return metrics.runs >= L3_MIN_SUCCESS ? metrics.reworkRate : undefined;
  } catch {
    return undefined;
  }
}

/**
 * The default turns an unknown rate into 0, so it passes.
 */
function refuseRework(rate = 0): void {
  if (rate <= L3_MAX_REWORK) return;
  // Turned into whole percentages for the message only; the comparison above uses the exact rate.
  // A rate of 0.456 reads as 46 against 30.
  const [p0, p1] = [rate, L3_MAX_REWORK].map((share) => Math.round(share * 100));
  throw new CodedError('TOO_MUCH_REWORK', t('最近运行的返工率 {p0}%，高于 {p1}%，先把流程改稳再升级', { p0, p1 }));
}

/**
 * Counts up the middle number and resets the last: 1.4.2 becomes 1.5.0, and 1.9.0 becomes 1.10.0
 * because the parts are added as numbers. Parts that are absent count as 0, so 2 becomes 2.1.0.
 */
function nextMinor(version: string): string {
  const [major = 0, minor = 0] = version.split('.').map(Number);
  return `${major}.${minor + 1}.0`;
}
