// While the company keeps this computer from working by itself, its scheduled jobs stand still. Exactly those that were
// paused for that reason go on afterwards.

import { messageOf } from '../../base/errors/messageOf.ts';
import { audit } from '../../base/log/auditTrail.ts';
import type { Log } from '../../base/log/log.ts';
import { finiteNumber, list, record } from '../../base/loose.ts';
import { AccountFile } from '../accounts/accountFile.ts';
import type { AccountScope } from '../accounts/accountScope.ts';

export interface ScheduledJob {
  readonly id: string;
  readonly name?: string;
  readonly enabled: boolean;
}

export interface ReconcileNeeds {
  readonly gateClosed: () => boolean;
  readonly record: AutomationRecord;
  /** Of the scheduler. `pause` and `resume` answer whether it worked. */
  readonly ops: {
    readonly list: () => Promise<readonly ScheduledJob[]>;
    readonly pause: (id: string) => Promise<boolean>;
    readonly resume: (id: string) => Promise<boolean>;
  };
  readonly logger: Pick<Log, 'info' | 'warn'>;
  readonly now?: () => number;
}

export interface Reconciled {
  readonly action: 'none' | 'paused' | 'resumed';
  readonly paused: readonly string[];
  readonly resumed: readonly string[];
  readonly failed: readonly string[];
}

interface Paused {
  readonly version: 1;
  readonly pausedIds: readonly string[];
  /** When the first of them was paused, in milliseconds since 1970. */
  readonly pausedAt?: number;
}

const NOTHING: Reconciled = { action: 'none', paused: [], resumed: [], failed: [] };

/** The jobs that wait for the gate to open. */
export class AutomationRecord {
  readonly #file: AccountFile<Paused>;

  constructor(scope: Pick<AccountScope, 'accountPath'>) {
    this.#file = new AccountFile(scope, 'local-automation-paused.json', readRecord);
  }

  read(): Paused {
    return this.#file.read();
  }

  write(pausedIds: readonly string[], pausedAt: number | undefined): void {
    this.#file.write({ version: 1, pausedIds, ...(pausedIds.length > 0 && pausedAt !== undefined && { pausedAt }) });
  }
}

export function readRecord(stored: unknown): Paused {
  const { pausedIds, pausedAt } = record(stored);
  const ids = list(pausedIds).filter((id): id is string => typeof id === 'string' && id !== '');
  const at = finiteNumber(pausedAt);
  return { version: 1, pausedIds: [...new Set(ids)], ...(at !== undefined && { pausedAt: at }) };
}

/** Never fails: what didn't work is tried again at the next call. Callers wait for one to end before the next. */
export async function doReconcile(needs: ReconcileNeeds): Promise<Reconciled> {
  const { pausedIds } = needs.record.read();
  const isClosed = isGateClosed(needs);
  if (!isClosed && pausedIds.length === 0) return NOTHING;
  let jobs: readonly ScheduledJob[];
  try {
    jobs = await needs.ops.list();
  } catch (error) {
    needs.logger.warn('policy', 'local automation: cannot list scheduled tasks', { error: messageOf(error) });
    return NOTHING;
  }
  return isClosed ? pauseJobs(jobs, needs) : resumeJobs(jobs, needs);
}

async function pauseJobs(jobs: readonly ScheduledJob[], needs: ReconcileNeeds): Promise<Reconciled> {
  const { record: paused, ops, logger, now = Date.now } = needs;
  const running = jobs.filter(({ id, enabled }) => enabled && id !== '');
  if (running.length === 0) return NOTHING;
  const { pausedIds: earlier, pausedAt = now() } = paused.read();
  // First the record: a crash in between must leave no job paused for good.
  save(needs, [...new Set([...earlier, ...running.map(({ id }) => id)])], pausedAt);
  const { done, failed } = await forEach(
    running.map(({ id }) => id),
    ops.pause,
  );
  if (failed.length > 0) save(needs, [...new Set([...earlier, ...done])], pausedAt);
  tell(
    'pause',
    running.map(({ id, name }) => name || id),
    failed,
  );
  const counts = { paused: done.length, failed: failed.length };
  logger.info('policy', 'local automation disabled by policy: scheduled tasks paused', counts);
  return { action: 'paused', paused: done, resumed: [], failed };
}

async function resumeJobs(jobs: readonly ScheduledJob[], needs: ReconcileNeeds): Promise<Reconciled> {
  const { pausedIds, pausedAt } = needs.record.read();
  // The user deleted the others, or let them run again.
  const waiting = pausedIds.filter((id) => jobs.some((job) => job.id === id && !job.enabled));
  const { done, failed } = await forEach(waiting, needs.ops.resume);
  save(needs, failed, pausedAt);
  tell('resume', done, failed);
  return { action: 'resumed', paused: [], resumed: done, failed };
}

/** A gate that can't be asked counts as open. */
function isGateClosed({ gateClosed }: ReconcileNeeds): boolean {
  try {
    return gateClosed();
  } catch {
    return false;
  }
}

async function forEach(ids: readonly string[], work: (id: string) => Promise<boolean>) {
  const done: string[] = [];
  const failed: string[] = [];
  for (const id of ids) {
    const worked = await work(id).catch(() => false);
    (worked ? done : failed).push(id);
  }
  return { done, failed };
}

function save({ record: paused, logger }: ReconcileNeeds, ids: readonly string[], pausedAt: number | undefined): void {
  try {
    paused.write(ids, pausedAt);
  } catch (error) {
    logger.warn('policy', 'local automation: cannot save paused task record', { error: messageOf(error) });
  }
}

function tell(what: 'pause' | 'resume', subjects: readonly string[], failed: readonly string[]): void {
  audit({
    actor: 'policy',
    action: `admin-gate.localAutomation.${what}`,
    result: failed.length > 0 ? 'fail' : 'ok',
    subject: subjects.join(', '),
    ...(failed.length > 0 && { reason: `failed: ${failed.join(', ')}` }),
    source: 'requirements',
  });
}
