// Creates the scheduled jobs that a plan of several tasks asks for. A job that depends on tasks is created paused; one that
// can't be created says why and keeps none of the others back.

import { mkdir } from 'node:fs/promises';
import { CodedError } from '../../../base/codedError.ts';
import { messageOf } from '../../../base/errors/messageOf.ts';
import { userFacingError } from '../../../base/errors/userFacing.ts';
import type { Log } from '../../../base/log/log.ts';
import { t } from '../../../base/texts/translate.ts';

const MAX_SHOWN_ERROR = 200;
const MAX_LOGGED_ERROR = 300;

export interface PlanJob {
  readonly name: string;
  /** As the plan puts it. */
  readonly schedule: string;
  readonly cron: string;
}

export interface SplitPlan {
  readonly jobs: readonly PlanJob[];
  /** The folders that the plan's tasks share. */
  readonly contractRoots: readonly string[];
}

export interface PlannedTask {
  readonly name: string;
}

export interface ScheduledJob {
  readonly id: string;
  readonly name: string;
  readonly cron: string;
  readonly enabled: boolean;
  readonly prompt: string;
  readonly deliver: 'local';
  readonly completionNotify: 'notification';
  readonly workdir?: string;
}

/** The rules of plans, and the scheduler. */
export interface PlanJobNeeds {
  /** The positions of the tasks that must end first. */
  planJobPrerequisites(plan: SplitPlan, job: PlanJob): readonly number[];
  planJobPrompt(plan: SplitPlan, job: PlanJob, dataFolder?: string): string;
  /** Where the tasks of one chain share their files: below the requirements of its first task. */
  planDataFolder(firstTask: PlannedTask, chainId: string): string | Promise<string>;
  saveRuzuRidaCronJobs(jobs: readonly ScheduledJob[]): Promise<{ readonly created: readonly string[] }>;
  readonly log: Log;
}

export interface PlanJobRequest {
  readonly plan: SplitPlan | undefined;
  /** In the order of the plan. */
  readonly tasks: readonly PlannedTask[];
  /** Nothing begins before somebody starts the first task. */
  readonly startsByHand: boolean;
  readonly chainId: string;
}

export interface PlanJobRecord extends Pick<PlanJob, 'name' | 'schedule' | 'cron'> {
  /** The scheduler's id; absent when the job wasn't created. */
  readonly cronJobId?: string;
  /** The positions of the tasks after which it is enabled, and their names. */
  readonly after: readonly number[];
  readonly afterNames: string;
  readonly enabled: boolean;
  /** For people. */
  readonly error?: string;
}

export async function createPlanCronJobs(
  needs: PlanJobNeeds,
  request: PlanJobRequest,
): Promise<readonly PlanJobRecord[]> {
  const { plan, tasks, startsByHand } = request;
  if (!plan) return [];
  const workdir = await makeDataFolder(needs, request);
  const records: PlanJobRecord[] = [];
  for (const job of plan.jobs) {
    const { name, schedule, cron } = job;
    const prerequisites = needs.planJobPrerequisites(plan, job);
    const after = prerequisites.length === 0 && startsByHand ? [0] : prerequisites;
    const afterNames = after.flatMap((at) => tasks[at]?.name ?? []).join(t('、'));
    const state = await createJob(needs, {
      id: `new_plan_${Date.now()}_${records.length}`,
      name,
      cron,
      enabled: after.length === 0,
      prompt: needs.planJobPrompt(plan, job, workdir),
      deliver: 'local',
      completionNotify: 'notification',
      ...(workdir && { workdir }),
    });
    records.push({ name, schedule, cron, after, afterNames, ...state });
  }
  return records;
}

async function createJob(
  needs: PlanJobNeeds,
  job: ScheduledJob,
): Promise<Pick<PlanJobRecord, 'cronJobId' | 'enabled' | 'error'>> {
  const { name, enabled } = job;
  const failure = t('创建失败');
  try {
    const [cronJobId] = (await needs.saveRuzuRidaCronJobs([job])).created;
    if (!cronJobId) throw new CodedError('NOT_CREATED', failure);
    return { cronJobId, enabled };
  } catch (error) {
    needs.log.warn('conversation', '方案里的定时任务没建成', {
      name,
      error: messageOf(error).slice(0, MAX_LOGGED_ERROR),
    });
    return { enabled: false, error: userFacingError(error, failure).slice(0, MAX_SHOWN_ERROR) };
  }
}

/** Jobs of a plan whose tasks share files work where these lie; without that folder they work where jobs always do. */
async function makeDataFolder(
  needs: PlanJobNeeds,
  { plan, tasks: [firstTask], chainId }: PlanJobRequest,
): Promise<string | undefined> {
  if (!firstTask || !plan?.jobs.length || plan.contractRoots.length === 0) return undefined;
  try {
    const folder = await needs.planDataFolder(firstTask, chainId);
    await mkdir(folder, { recursive: true });
    return folder;
  } catch (error) {
    needs.log.warn('conversation', 'The data folder of a plan could not be made', { chainId, error: messageOf(error) });
    return undefined;
  }
}
