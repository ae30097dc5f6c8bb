// Runs of earlier processes: what was running has failed and can be retried, what waited for a person still waits.

import { t } from '../../../base/texts/translate.ts';
import type { RunPersister } from './configuration.ts';
import { isOver, type WorkflowRun } from './run.ts';

/** The whole run, with its checkpoint. */
export async function loadRun(persister: RunPersister | undefined, runId: string): Promise<WorkflowRun | undefined> {
  if (persister?.loadById) return await persister.loadById(runId);
  return (await persister?.loadAll())?.find(({ id }) => id === runId);
}

interface Recovered {
  /** The oldest first. */
  readonly runs: readonly WorkflowRun[];
  /** Those that were running. */
  readonly interrupted: readonly WorkflowRun[];
}

export async function recoverRuns(persister: RunPersister | undefined): Promise<Recovered> {
  const stored = [...((await persister?.loadAll()) ?? [])].sort((a, b) => a.startedAt - b.startedAt);
  const runs: WorkflowRun[] = [];
  const interrupted: WorkflowRun[] = [];
  for (const listed of stored) {
    const run = { ...listed };
    runs.push(run);
    if (isOver(run)) continue;
    run.checkpoint ??= (await loadRun(persister, run.id).catch(() => undefined))?.checkpoint;
    if (run.status === 'waiting_human') {
      run.error ??= t('进程重启后等待恢复：请在 UI 重新点击审批节点的"确认/拒绝"');
    } else if (run.status === 'running') {
      const why = t('进程退出，恢复时标记为失败');
      run.status = 'failed';
      run.error = run.error ? `${run.error}; ${why}` : why;
      run.completedAt ??= Date.now();
      interrupted.push(run);
    }
  }
  return { runs, interrupted };
}
