// Tasks that were planned together, and scheduled jobs that come with them, become one chain: each has its place in it and
// says what it waits for.

import type { ChainJob, TaskChain } from '../../../bridge/requests/tasks.ts';

export interface PlannedChain {
  readonly id: string;
  readonly title: string;
  readonly taskIds: readonly string[];
  /** For each task the places of those that come before it. */
  readonly prereqs: readonly (readonly number[])[];
  readonly jobs: readonly PlannedJob[];
  /** A person starts the first task. */
  readonly manualFirst: boolean;
  readonly now: number;
}

export interface PlannedJob extends Pick<ChainJob, 'name' | 'schedule' | 'cron'> {
  /** Places of the tasks that it waits for. */
  readonly after: readonly number[];
  /** Absent when it couldn't be made. */
  readonly cronJobId?: string;
  readonly enabledNow: boolean;
  readonly error?: string;
}

export interface ChainRecords {
  /** One for each task, in their order. */
  readonly tasks: readonly TaskChain[];
  readonly cron: readonly ChainJob[];
}

export function buildChainRecords(planned: PlannedChain): ChainRecords {
  const { id, title, taskIds, prereqs, jobs, manualFirst, now } = planned;
  const shared = { id, title, total: taskIds.length + jobs.length };
  const tasksAt = (places: readonly number[] = []) => places.flatMap((place) => taskIds[place] ?? []);
  return {
    tasks: taskIds.map((_, index) => ({
      ...shared,
      index,
      kind: 'super',
      dependsOn: tasksAt(prereqs[index]),
      ...(manualFirst && index === 0 && { manualStart: true }),
    })),
    cron: jobs.map(({ name, schedule, cron, after, cronJobId, enabledNow, error }, place) => {
      const afterTaskIds = tasksAt(after);
      const enabling = {
        ...{ afterTaskIds, enabled: enabledNow },
        ...(enabledNow && { enabledAt: now }),
        ...(error && { error }),
      };
      const index = taskIds.length + place;
      const job = { ...shared, index, kind: 'cron', dependsOn: afterTaskIds, autoEnable: enabling } as const;
      return { name, schedule, cron, chain: { ...job, ...(cronJobId && { cronJobId }) } };
    }),
  };
}
