// Scheduled jobs run inside the agent, whether the application is open or not. What its ledger says of them becomes a task
// like any other, with the agent's own times.

import { errorCode, failedStatus } from '../../../base/errors/taskFailure.ts';
import { type Loose, text } from '../../../base/loose.ts';
import type { TelemetryClient } from '../../../core/telemetry/tasks/client.ts';
import {
  type AgentExecution,
  executionsSince,
  hasLedger,
  ledgerVersion,
  newestExecution,
  scheduledJobs,
} from './agentLedger.ts';

/** What a run that the scheduler fired knows of its beginning. Times are ISO texts. */
export interface TriggerFact {
  /** The execution's id. */
  readonly requestId: string;
  readonly runType: 'manual' | 'scheduled';
  readonly scheduledFor?: string;
  readonly triggeredAt: string;
}

type Telemetry = Pick<
  TelemetryClient,
  'begin' | 'currentOwner' | 'findRequest' | 'finish' | 'measurementStart' | 'note' | 'noteOnce' | 'scheduleOwner'
>;

const REMINDER = /^(?:到点)?提醒[：:]/;
const RUNS = ['running', 'completed', 'failed', 'cancelled'];

export class ScheduledTaskRecords {
  /** Absent while nothing can be recorded. */
  readonly #telemetry: Telemetry | undefined;
  /** What each agent's ledger was like, and for whom, when it was read last. */
  readonly #seen = new Map<string, string>();

  constructor(telemetry: Telemetry | undefined) {
    this.#telemetry = telemetry;
  }

  /** Of the job's newest execution. Nothing when the agent hasn't started it. Never fails. */
  cronTriggerFact(agentHome: string, jobId: string): TriggerFact | undefined {
    try {
      const execution = hasLedger(agentHome) ? newestExecution(agentHome, jobId) : undefined;
      if (!execution?.startedAt) return undefined;
      const { id, source, scheduledFor, startedAt } = execution;
      return {
        requestId: id,
        runType: source === 'manual' ? 'manual' : 'scheduled',
        ...(scheduledFor && { scheduledFor }),
        triggeredAt: startedAt,
      };
    } catch {
      this.#telemetry?.noteOnce('cron_trigger_fact_unavailable', jobId);
      return undefined;
    }
  }

  /** Records what the agent has done since the last look. `jobs` is for callers that have the list already. Never fails. */
  observeCronTelemetry(agentHome: string, jobs?: readonly Loose[]): void {
    const telemetry = this.#telemetry;
    if (!telemetry || !hasLedger(agentHome)) return;
    try {
      const version = `${telemetry.currentOwner()?.userId ?? ''}:${ledgerVersion(agentHome)}`;
      if (this.#seen.get(agentHome) === version) return;
      const recorded = new Set((jobs ?? scheduledJobs(agentHome)).filter(isRecordedHere).map(({ id }) => text(id)));
      const since = new Date(telemetry.measurementStart() ?? Date.now()).toISOString();
      for (const execution of executionsSince(agentHome, since)) {
        if (recorded.has(execution.jobId)) record(telemetry, execution);
      }
      this.#seen.set(agentHome, version);
    } catch {
      telemetry.note('cron_ledger_unavailable');
    }
  }
}

/** Reminders are no tasks; jobs that the application itself delivers are recorded where it runs them. */
const isRecordedHere = ({ deliver, prompt }: Loose) => deliver !== 'host' && !REMINDER.test(text(prompt));

function record(telemetry: Telemetry, execution: AgentExecution): void {
  const { id, jobId, status, error, finishedAt, durationMs } = execution;
  const scope = `cron:${jobId}`;
  if (!telemetry.findRequest(scope, id)) begin(telemetry, scope, execution);
  const task = telemetry.findRequest(scope, id);
  if (task?.status !== 'accepted' || !RUNS.includes(status) || status === 'running') return;
  if (!finishedAt || durationMs === undefined || !Number.isInteger(durationMs) || durationMs < 0) {
    telemetry.noteOnce('runtime_duration_missing', id);
    return;
  }
  const end = { at: finishedAt, durationMs };
  const code = status === 'failed' ? errorCode(error) : null;
  const ended = code ? failedStatus(code) : status === 'cancelled' ? 'cancelled' : 'success';
  telemetry.finish(task.rootTaskId, ended, code, 1, end);
}

function begin(telemetry: Telemetry, scope: string, execution: AgentExecution): void {
  const { id, jobId, source, startedAt, scheduledFor, status } = execution;
  if (!startedAt || !RUNS.includes(status)) return;
  const owner = telemetry.scheduleOwner(jobId);
  const problem = !owner ? 'automatic_owner_unknown' : scheduledFor ? undefined : 'runtime_schedule_time_missing';
  if (problem) telemetry.noteOnce(problem, id);
  if (problem || !owner) return;
  telemetry.begin({
    scope,
    requestId: id,
    runId: id,
    scheduleId: jobId,
    runType: source === 'manual' || source === 'cli' ? 'manual' : 'scheduled',
    owner,
    acceptedAt: startedAt,
    triggeredAt: startedAt,
    scheduledFor,
  });
}
