// What scheduled jobs have done reaches people by the ways that they chose for it.

import type { Log } from '../../base/log/log.ts';
import { t } from '../../base/texts/translate.ts';

export interface CronResult {
  readonly jobName: string;
  readonly ok: boolean;
  readonly skipped?: boolean;
  /** Milliseconds since 1970. */
  readonly firedAt: number;
  readonly runId?: string;
  readonly error?: string;
  readonly summary?: string;
  readonly artifacts?: readonly string[];
}

/** How it went on one of the ways. */
export interface PushOutcome {
  readonly outlet: string;
  readonly ok: boolean;
  readonly message?: string;
}

export interface CronResultNeeds {
  /** By the settings as they are now. */
  readonly push: (jobId: string, result: CronResult) => Promise<readonly PushOutcome[]>;
  readonly log: Log;
}

/** Gives what the scheduler calls: false when nobody wants to hear of the job. Fails when one of the ways does. */
export const cronResultOutlet =
  ({ log, push }: CronResultNeeds) =>
  async (jobId: string, result: CronResult): Promise<boolean> => {
    const outcomes = await push(jobId, result);
    const failed = outcomes.find(({ ok }) => !ok);
    if (failed) throw new Error(failed.message || t('完成通知未确认送达'));
    if (outcomes.length === 0) return false;
    const outlets = outcomes.map(({ outlet }) => `${outlet}:ok`).join(',');
    log.info('cron-notify', '定时任务结果已推送', { jobId, outlets });
    return true;
  };
