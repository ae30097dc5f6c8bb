// What the agent's scheduler notes of each execution of a job. The file is the agent's: it is only read here.

import { existsSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { finiteNumber, type Loose, list, record, text } from '../../../base/loose.ts';

const BUSY_TIMEOUT_MS = 25;
const MAX_READ = 500;

export interface AgentExecution {
  readonly id: string;
  readonly jobId: string;
  /** "running", "completed", "failed" or "cancelled"; others have to do with no run. */
  readonly status: string;
  /** "manual", "cli", or what the scheduler itself writes. */
  readonly source: string;
  readonly error: string;
  /** Times are ISO texts, empty when unknown. */
  readonly startedAt: string;
  readonly scheduledFor: string;
  readonly finishedAt: string;
  readonly durationMs: number | undefined;
}

const ledgerPath = (agentHome: string) => join(agentHome, 'cron', 'executions.db');

export const hasLedger = (agentHome: string): boolean => existsSync(ledgerPath(agentHome));

/** Another text after every change. */
export function ledgerVersion(agentHome: string): string {
  const path = ledgerPath(agentHome);
  const files = [path, `${path}-wal`].map((file) => statSync(file, { throwIfNoEntry: false })?.mtimeMs ?? 0);
  return files.join(':');
}

/** Fails when the ledger can't be read. */
export function newestExecution(agentHome: string, jobId: string): AgentExecution | undefined {
  return fromLedger(agentHome, (ledger) => {
    const newest = ledger.prepare('SELECT * FROM executions WHERE job_id = ? ORDER BY claimed_at DESC LIMIT 1');
    const row = newest.get(jobId);
    return row && executionIn(row);
  });
}

/** Newest first. Fails when the ledger can't be read. */
export function executionsSince(agentHome: string, isoTime: string): readonly AgentExecution[] {
  return fromLedger(agentHome, (ledger) =>
    ledger
      .prepare('SELECT * FROM executions WHERE claimed_at >= ? ORDER BY claimed_at DESC LIMIT ?')
      .all(isoTime, MAX_READ)
      .map(executionIn),
  );
}

/** Fails when the list can't be read. */
export function scheduledJobs(agentHome: string): readonly Loose[] {
  const content = readFileSync(join(agentHome, 'cron', 'jobs.json'), 'utf8');
  return list(record(JSON.parse(content)).jobs).map(record);
}

function fromLedger<Result>(agentHome: string, read: (ledger: DatabaseSync) => Result): Result {
  const ledger = new DatabaseSync(ledgerPath(agentHome), { readOnly: true, timeout: BUSY_TIMEOUT_MS });
  try {
    return read(ledger);
  } finally {
    ledger.close();
  }
}

const executionIn = (row: Loose): AgentExecution => ({
  id: String(row.id),
  jobId: text(row.job_id),
  status: text(row.status),
  source: text(row.source),
  error: text(row.error),
  startedAt: isoTime(row.started_at),
  scheduledFor: isoTime(row.scheduled_for),
  finishedAt: isoTime(row.finished_at),
  durationMs: finiteNumber(row.duration_ms),
});

function isoTime(value: unknown): string {
  const time = new Date(typeof value === 'number' ? value : text(value));
  return Number.isNaN(time.getTime()) ? '' : time.toISOString();
}
