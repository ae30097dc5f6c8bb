// After a start: the runs that the end of the application broke off go on by themselves, each where it was. Where that
// isn't safe, the task's chat says why, and a person decides.

import { messageOf } from '../../../base/errors/messageOf.ts';
import { userFacingError } from '../../../base/errors/userFacing.ts';
import type { Log } from '../../../base/log/log.ts';
import { t } from '../../../base/texts/translate.ts';
import { nameOf } from '../../workflow/document/definition.ts';
import { resumeNodeOf } from '../runs/resumeNode.ts';
import type { RunPatch, TaskRunRecord } from '../runs/runRecord.ts';
import type { TaskLocation } from '../store/task.ts';

/** In a row, without a step done in between. */
const AUTO_RESUME_MAX = 2;
const AUTO_RESUME_MAX_HOURS = 24;
const AUTO_RESUME_MAX_AGE_MS = AUTO_RESUME_MAX_HOURS * 60 * 60_000;
const LONGEST_ERROR = 200;

type ImOrigin = NonNullable<TaskRunRecord['imOrigin']>;

export interface AutoResumeDeps {
  readonly listTasks: () => Iterable<TaskLocation>;
  /** On disk when it ends. */
  readonly patchRun: (at: TaskLocation, runId: string, patch: RunPatch) => Promise<void>;
  /** Whether the step that was at work may have changed something outside. */
  readonly externalUncertain: (run: TaskRunRecord) => Promise<boolean>;
  /** Starts a run that goes on from this step; fails when it can't start. */
  readonly resume: (
    at: TaskLocation,
    run: TaskRunRecord,
    nodeId: string,
    autoResumes: number,
  ) => Promise<{ readonly runId: string }>;
  /** Tells the task's chat. */
  readonly note: (at: TaskLocation, text: string) => Promise<unknown>;
  /** Absent as long as no chat program is linked. */
  readonly im?: {
    /** That chat hears of this run from now on. */
    readonly relink: (runId: string, taskName: string, origin: ImOrigin) => void;
    readonly push: (origin: ImOrigin, text: string) => Promise<void>;
  };
  readonly log: Pick<Log, 'info' | 'warn'>;
  readonly now?: () => number;
}

/** One after the other, the oldest first. What goes wrong with one keeps none of the others from going on. */
export async function autoResumeInterruptedRuns(deps: AutoResumeDeps): Promise<void> {
  const { listTasks, log } = deps;
  const interrupted = [...listTasks()]
    .flatMap(({ task }) => brokenOff(task.runs) ?? [])
    .toSorted((one, other) => one.startedAt - other.startedAt);
  for (const { runId } of interrupted) {
    // Somebody may have started or deleted the task while others were going on.
    for (const at of listTasks()) {
      const run = brokenOff(at.task.runs);
      if (run?.runId !== runId) continue;
      await resumeOrExplain(deps, at, run).catch((error) =>
        log.warn('auto-resume', '自动接着跑的结果没能告诉用户', { taskId: at.task.id, runId, error: messageOf(error) }),
      );
      break;
    }
  }
}

/** The task's latest run, when it still waits to go on by itself. */
function brokenOff(runs: readonly TaskRunRecord[]): TaskRunRecord | undefined {
  const latest = runs.toSorted((one, other) => other.startedAt - one.startedAt)[0];
  return latest?.interrupted && latest.autoResumePending === true ? latest : undefined;
}

async function resumeOrExplain(deps: AutoResumeDeps, at: TaskLocation, run: TaskRunRecord): Promise<void> {
  const { task } = at;
  const { runId, imOrigin } = run;
  const { im, log, note, patchRun, resume } = deps;
  const tellIm = async (text: string) => {
    if (imOrigin) await im?.push(imOrigin, text).catch(() => {}); // the task's chat says it too
  };

  const nodeId = resumeNodeOf(task, run);
  const node = task.workflowDef?.nodes.find(({ id }) => id === nodeId);
  const staysBroken = () => patchRun(at, runId, { autoResumePending: undefined });
  if (!node) return staysBroken();

  // Before anything else: a run that brings the application down isn't tried again at each start.
  const resumed = await patchRun(at, runId, { autoResumePending: 'begun' })
    .then(async () => {
      const reason = await reasonNotTo(deps, run);
      return reason ? { reason } : await resume(at, run, node.id, (run.autoResumes ?? 0) + 1);
    })
    .catch((error) => {
      const why = userFacingError(error).slice(0, LONGEST_ERROR);
      return { reason: t('自动接着跑没能启动：{error}', { error: why }) };
    });
  const step = { node: nameOf(node) };
  if ('reason' in resumed) {
    const { reason } = resumed;
    await staysBroken().catch(() => {}); // what stands on disk isn't tried again either
    log.warn('auto-resume', '应用重启后没有自动接着跑', { taskId: task.id, runId, reason });
    await note(
      at,
      t('应用重启打断了这次运行，没有自动接着跑：{reason}。确认后点「继续任务」从「{node}」接着做', {
        reason,
        ...step,
      }),
    );
    await tellIm(
      t('「{name}」被应用重启打断了，没法自动接着跑：{reason}。请到电脑上的 Quorvane 里点「继续任务」。', {
        name: task.name,
        reason,
      }),
    );
    return;
  }
  log.info('auto-resume', '应用重启后已自动接着跑', { taskId: task.id, sourceRunId: runId, runId: resumed.runId });
  await note(at, t('应用重启后已自动从「{node}」接着跑', step));
  if (!imOrigin) return;
  await patchRun(at, resumed.runId, { imOrigin });
  im?.relink(resumed.runId, task.name, imOrigin);
  await tellIm(t('「{name}」被应用重启打断了，已自动从中断处接着跑。', { name: task.name }));
}

async function reasonNotTo(
  { externalUncertain, now = Date.now }: AutoResumeDeps,
  run: TaskRunRecord,
): Promise<string | undefined> {
  if (now() - (run.finishedAt ?? run.startedAt) > AUTO_RESUME_MAX_AGE_MS) {
    const hours = AUTO_RESUME_MAX_HOURS;
    return t('被打断已经超过 {hours} 小时，情况可能有变', { hours, n: hours });
  }
  if ((run.autoResumes ?? 0) >= AUTO_RESUME_MAX) return t('连续两次自动接着跑后又被打断了');
  if (await externalUncertain(run).catch(() => true)) {
    return t('中断前这一步已经做过对外操作，结果不确定，需要你先核对');
  }
  return undefined;
}
