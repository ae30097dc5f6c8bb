/*
 * Checks how rows in the agent's ledger turn into telemetry tasks, and what a fired job can learn
 * of its own start. Tests write rows to a real SQLite file in a temporary agent home, then call
 * look(), which observes the ledger and lists the tasks. The clock stands still, so times come
 * from the rows alone. A task needs an owner, so rememberSchedule() has to come before the look
 * that should record it.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { test } from 'node:test';
import { openTelemetryClient } from '../../../core/telemetry/tasks/client.ts';
import { ScheduledTaskRecords } from './taskRecords.ts';

const ann = { userId: 'ann', orgId: null };
const began = Date.UTC(2026, 5, 1, 8);
/**
 * at(5) is five minutes after `began`, at(-1) one minute before. ISO texts of this form sort by
 * time, which the ledger's comparison of claimed_at relies on.
 */
const at = (minute: number) => new Date(began + minute * 60_000).toISOString();

/** An agent with these jobs, whose ledger the test writes. */
function openSchedule(...jobs: readonly object[]) {
  const agentHome = mkdtempSync(join(tmpdir(), 'agent-'));
  mkdirSync(join(agentHome, 'cron'));
  writeFileSync(join(agentHome, 'cron', 'jobs.json'), JSON.stringify({ jobs }));
  const path = join(agentHome, 'cron', 'executions.db');
  const ledger = new DatabaseSync(path);
  // Most columns have no type, so SQLite keeps a number as a number and duration_ms passes the
  // integer check.
  ledger.exec(`CREATE TABLE executions (id TEXT PRIMARY KEY, job_id, claimed_at, started_at, scheduled_for, finished_at,
    status, source, error, duration_ms)`);
  const telemetry = openTelemetryClient({
    directory: join(agentHome, 'telemetry'),
    source: { environment: 'test', appVersion: '', os: '', edition: '' },
    baseUrl: () => '',
    identity: () => ({ ...ann, token: 'x' }),
    now: () => began,
  });
  // Measuring starts at `began`: rows claimed at at(1) are in, one claimed at at(-1) is out.
  telemetry.measurementStart();
  const records = new ScheduledTaskRecords(telemetry);
  let version = 1;
  return {
    agentHome,
    telemetry,
    records,
    write(id: string, row: Readonly<Record<string, string | number>>) {
      const all = { id, job_id: 'report', claimed_at: at(1), started_at: at(1), scheduled_for: at(0), ...row };
      const names = Object.keys(all);
      const values = names.map(() => '?').join(', ');
      // A second write with the same id replaces the whole row; columns it doesn't name become
      // null again.
      ledger
        .prepare(`INSERT OR REPLACE INTO executions (${names.join(', ')}) VALUES (${values})`)
        .run(...Object.values(all));
      // Sets the file's time by hand to 1, 2, 3 and so on. Two quick writes could otherwise share
      // a time, and the observer would skip a ledger that looks unchanged.
      utimesSync(path, version, version++);
    },
    /** As "execution: how it ended". */
    look() {
      records.observeCronTelemetry(agentHome);
      return telemetry.list().map(({ runId, status }) => `${runId}: ${status}`);
    },
  };
}

test('what the agent did by itself becomes a task, which ends once the agent has ended', () => {
  const { telemetry, look, write } = openSchedule({ id: 'report', prompt: 'Write the report' });
  telemetry.rememberSchedule('report', ann);
  write('a', { status: 'running' });
  assert.deepEqual(look(), ['a: accepted']);
  // Ended, but without a duration: the task stays accepted and the gap is counted. The next write
  // brings the duration and ends it.
  write('a', { status: 'failed', error: 'The model timed out', finished_at: at(5) });
  assert.deepEqual(look(), ['a: accepted']);
  write('a', { status: 'failed', error: 'The model timed out', finished_at: at(5), duration_ms: 240_000 });
  assert.deepEqual(look(), ['a: timeout']);
  assert.deepEqual(telemetry.diagnostics().counters, { runtime_duration_missing: 1 });
});

// Each entry gives a title, changes to the job and changes to a row that is otherwise complete.
for (const [what, job, row] of [
  ['reminders', { prompt: '到点提醒：喝水' }, {}],
  ['jobs that the application delivers', { deliver: 'host' }, {}],
  ['what was before the first look', {}, { claimed_at: at(-1) }],
  ['what never began', {}, { started_at: '' }],
  ['other states', {}, { status: 'missed' }],
] as const) {
  test(`${what} are no tasks here`, () => {
    const { telemetry, look, write } = openSchedule({ id: 'report', ...job });
    telemetry.rememberSchedule('report', ann);
    write('a', { status: 'completed', finished_at: at(5), duration_ms: 1, ...row });
    assert.deepEqual(look(), []);
  });
}

test('without an owner nothing is recorded, and that is counted once', () => {
  const { telemetry, look, write } = openSchedule({ id: 'report' });
  write('a', { status: 'completed' });
  // This state is no run, so its owner isn't looked up and the count stays with "a". The repeated
  // write makes the ledger look new, so that "a" is met twice yet counted once.
  write('b', { status: 'claimed' });
  look();
  write('b', { status: 'claimed' });
  assert.deepEqual(look(), []);
  assert.deepEqual(telemetry.diagnostics().counters, { automatic_owner_unknown: 1 });
});

test('a fired job knows when it was planned and who wanted it', () => {
  const { agentHome, records, telemetry, write } = openSchedule();
  const fact = () => records.cronTriggerFact(agentHome, 'report');
  assert.equal(fact(), undefined);
  write('a', { source: 'manual' });
  // Newer than "a" by claimed_at, so it is the one reported. For this fact, sources other than
  // "manual" read as scheduled.
  write('b', { source: 'cli', claimed_at: at(2) });
  assert.deepEqual(fact(), { requestId: 'b', runType: 'scheduled', scheduledFor: at(0), triggeredAt: at(1) });
  write('c', { source: 'manual', claimed_at: at(3) });
  assert.equal(fact()?.runType, 'manual');

  // A missing ledger is no failure and isn't counted; the unreadable one after it is, hence 1.
  assert.equal(records.cronTriggerFact(join(agentHome, 'none'), 'report'), undefined);
  writeFileSync(join(agentHome, 'cron', 'executions.db'), 'no database');
  assert.equal(fact(), undefined);
  assert.equal(telemetry.diagnostics().counters.cron_trigger_fact_unavailable, 1);
});
