// Goes on with chains of tasks: starts the stages, and switches on the scheduled jobs, whose turn has come. Ask it after the
// end of each run. Nothing starts before a stage of this round is done, nor what a person starts.

import { messageOf } from '../../../base/errors/messageOf.ts';
import type { Log } from '../../../base/log/log.ts';
import type { ChainJob, TaskChain, TaskLocation, WorkspaceTask } from '../store/task.ts';
import type { TaskStore } from '../store/taskStore.ts';
import { tasksIn } from '../store/tree.ts';
import { chainRoundRuns, chainTaskDone } from './round.ts';

export interface ChainAdvancerNeeds {
  readonly tasks: Pick<TaskStore, 'listWorkspaces' | 'findTaskLocation' | 'setTaskChain'>;
  /** Settles once the run is there. */
  readonly startTaskRun: (request: {
    readonly workspaceId: string;
    readonly departmentId: string;
    readonly taskId: string;
    readonly triggerMessage: string;
  }) => Promise<unknown>;
  readonly enableJob: (cronJobId: string) => Promise<unknown>;
  readonly log: Pick<Log, 'info' | 'warn'>;
  readonly now?: () => number;
}

export class ChainAdvancer {
  readonly #needs: ChainAdvancerNeeds;
  /** Tasks and jobs that are being started. */
  readonly #starting = new Set<string>();

  constructor(needs: ChainAdvancerNeeds) {
    this.#needs = needs;
  }

  async advance(): Promise<void> {
    const stages = [...tasksIn(this.#needs.tasks.listWorkspaces())].filter(({ task }) => task.chain);
    const done = new Set(stages.filter(({ task }) => chainTaskDone(task)).map(({ task }) => task.id));
    const underWay = new Set(stages.filter(({ task }) => done.has(task.id)).map(({ task }) => task.chain?.id));
    const ready = stages.filter(({ task }) => underWay.has(task.chain?.id) && isReady(task, done));
    const jobs = new Set(
      stages.flatMap(({ task }) => (task.chainCronMembers ?? []).flatMap((job) => dueJob(job, done))),
    );
    await Promise.all([
      ...ready.map((stage) => this.#once(stage.task.id, () => this.#start(stage))),
      ...[...jobs].map((cronJobId) => this.#once(cronJobId, () => this.#enable(cronJobId))),
    ]);
  }

  /** Runs end side by side: what one end already starts, the next leaves alone. */
  async #once(id: string, work: () => Promise<void>): Promise<void> {
    if (this.#starting.has(id)) return;
    this.#starting.add(id);
    await work().finally(() => this.#starting.delete(id));
  }

  async #start({ workspaceId, departmentId, task }: TaskLocation): Promise<void> {
    const { log, startTaskRun } = this.#needs;
    const triggerMessage = task.workflowDef?.description || task.name;
    try {
      await startTaskRun({ workspaceId, departmentId, taskId: task.id, triggerMessage });
      log.info('taskChain', '任务链的下一个任务已开始', { taskId: task.id });
    } catch (error) {
      log.warn('taskChain', '任务链的下一个任务没能开始', { taskId: task.id, error: messageOf(error) });
    }
  }

  async #enable(cronJobId: string): Promise<void> {
    const { enableJob, log, now = Date.now } = this.#needs;
    try {
      await enableJob(cronJobId);
      this.#note(cronJobId, { enabled: true, enabledAt: now(), error: undefined });
    } catch (thrown) {
      const error = messageOf(thrown);
      log.warn('taskChain', '任务链的定时任务没能启用', { cronJobId, error });
      this.#note(cronJobId, { enabled: false, error });
    }
  }

  /** Each stage has the chain's jobs with it. */
  #note(cronJobId: string, news: Partial<NonNullable<TaskChain['autoEnable']>>): void {
    const { tasks } = this.#needs;
    for (const { task } of [...tasksIn(tasks.listWorkspaces())]) {
      const { chain, chainCronMembers: jobs } = task;
      if (!chain || !jobs?.some((job) => job.chain.cronJobId === cronJobId)) continue;
      const noted = jobs.map((job) => {
        const { autoEnable } = job.chain;
        if (job.chain.cronJobId !== cronJobId || !autoEnable) return job;
        return { ...job, chain: { ...job.chain, autoEnable: { ...autoEnable, ...news } } };
      });
      tasks.setTaskChain(task.id, chain, noted);
    }
  }
}

function isReady(task: WorkspaceTask, done: ReadonlySet<string>): boolean {
  const { kind, manualStart, dependsOn = [] } = task.chain ?? {};
  if (kind !== 'super' || manualStart || chainRoundRuns(task).length > 0) return false;
  return dependsOn.every((id) => done.has(id));
}

/** Its id, when it is to be switched on now. */
function dueJob({ chain: { cronJobId, autoEnable } }: ChainJob, done: ReadonlySet<string>): string[] {
  if (!cronJobId || !autoEnable || autoEnable.enabled || autoEnable.afterTaskIds.length === 0) return [];
  return autoEnable.afterTaskIds.every((id) => done.has(id)) ? [cronJobId] : [];
}
