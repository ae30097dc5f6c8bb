/*
 * Exercises the telemetry client from outside: work goes in through its methods, and the result is
 * read from its diagnostics, its lists, and the requests that reach a substituted `fetch`. `open`
 * gives each test a client with a temporary folder and a real SQLite file. Its `state` object is
 * shared with the client through closures, so a test can change the signed-in user, the clock or
 * the service's answer between two calls. Nothing goes over a network and retry times aren't
 * waited out: the tests set the clock forward and flush by hand.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, readdirSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { test } from 'node:test';
import type { Loose } from '../../../base/loose.ts';
import { openRegistry } from '../../../bridge/testing/askAsPage.ts';
import { openTelemetryClient, type TelemetryOptions } from './client.ts';
import { registerTelemetryHandlers } from './commands.ts';
import type { TelemetryEvent } from './queue.ts';

/**
 * `orgId` matters as much as `userId`: an owner given with the work has to match both. The token
 * comes back as "Bearer of-ann", which shows in whose name a batch was sent.
 */
const ann = { userId: 'ann', orgId: 'acme', token: 'of-ann' };
const ben = { userId: 'ben', orgId: null, token: 'of-ben' };
const DAY_MS = 86_400_000;

interface Sent {
  readonly path: string;
  readonly token: string | null;
  readonly body: Loose;
  readonly events: readonly TelemetryEvent[];
}

/**
 * A plain object becomes an ordinary JSON response, while a `Response` is passed on as it is, for
 * tests that need a status or an unreadable body.
 */
type Answer = (events: readonly TelemetryEvent[]) => Response | Loose;
const acceptAll: Answer = (events) => ({
  results: events.map(({ event_id }) => ({ event_id, status: 'accepted' })),
});

/** Telemetry on a device of its own, with a service that answers as the test says. */
function open(more: Partial<TelemetryOptions> = {}) {
  // Months count from zero, so the clock starts on 1 June 2026, at midnight UTC. It stands still
  // until a test moves it.
  const state = { user: ann as typeof ann | typeof ben | undefined, now: Date.UTC(2026, 5, 1), answer: acceptAll };
  const sent: Sent[] = [];
  const options: TelemetryOptions = {
    directory: mkdtempSync(join(tmpdir(), 'tasks-')),
    source: { environment: 'test', appVersion: '1', os: 'linux', edition: 'default' },
    baseUrl: () => 'https://cloud.example/',
    identity: () => state.user,
    now: () => state.now,
    // With a constant here nothing that draws on it differs between runs, and retry times can be
    // compared exactly.
    random: () => 0,
    // A test that passes its own `fetch` replaces this one, because `more` is spread last; `sent`
    // then stays empty.
    fetch: async (url, init) => {
      const body = JSON.parse(String(init?.body));
      const path = String(url).replace('https://cloud.example/api/telemetry/v1/client/', '');
      // Answered before anything is noted, so that `sent` holds only uploads and its length and
      // positions can be relied on.
      if (path === 'session/restore') return Response.json({ auth_session_id: 'one' });
      sent.push({ path, token: new Headers(init?.headers).get('authorization'), body, events: body.events });
      const answer = state.answer(body.events);
      return answer instanceof Response ? answer : Response.json(answer);
    },
    ...more,
  };
  const client = openTelemetryClient(options);
  // `rest` comes last and may replace the scope and even `requestId`. Refused work yields an empty
  // text instead of undefined.
  const work = (requestId: string, rest = {}) => client.begin({ scope: 'chat', requestId, ...rest }) ?? '';
  // Gives the latest upload so far, which is an earlier one when this flush sent nothing.
  return { client, options, sent, state, work, flushed: () => client.flush().then(() => sent.at(-1)) };
}

const names = (events: readonly TelemetryEvent[] = []) => events.map(({ event_name }) => event_name);

test('a task is accepted once, ends once and is judged once; the service learns each of it once', async () => {
  const { client, options, work, flushed } = open();
  const id = work('1');
  assert.equal(work('1'), id);
  // Attempts are rounded down and are never below one: 2.9 becomes 2, as checked below.
  client.finish(id, 'success', null, 2.9);
  // Has no effect: the record is no longer "accepted", and only such a record can be ended.
  client.finish(id, 'failed', 'NETWORK_ERROR');
  assert.equal(client.findRequest('chat', '1')?.status, 'success');
  assert.equal(client.acceptance(id, 'passed').acceptance, 'passed');
  assert.equal(client.acceptance(id, 'passed').acceptance, 'passed');
  assert.throws(() => client.acceptance(id, 'rejected'), { code: 'ALREADY_DECIDED' });

  const sent = await flushed();
  const database = new DatabaseSync(join(options.directory, 'events.db'), { readOnly: true });
  // A delivered event loses its content but keeps its row. The semantic key in that row stops the
  // same fact from being queued again.
  assert.deepEqual(database.prepare(`SELECT id FROM events WHERE data <> ''`).all(), [], 'only their keys stay');
  database.close();
  assert.equal(sent?.token, 'Bearer of-ann');
  assert.deepEqual(names(sent?.events), ['task_started', 'task_finished', 'task_acceptance_recorded']);
  const [started, finished] = sent?.events ?? [];
  assert.partialDeepStrictEqual(started, { user_id: 'ann', org_id: 'acme', source: 'desktop', schema_version: 1 });
  assert.partialDeepStrictEqual(finished?.properties, {
    root_task_id: id,
    feature_id: 'chat_task',
    status: 'success',
    error_code: null,
    attempt_count: 2,
  });
  assert.equal(client.diagnostics().pending, 0);
});

// Each case differs from acceptable work in one respect. The second is still "manual", but naming
// an owner is enough to have the owner checked, and 129 characters is one more than a request id
// may have.
for (const [what, start, code] of [
  ['nobody set up', { runType: 'scheduled' }, 'automatic_owner_unknown'],
  ['somebody of another company set up', { owner: { userId: 'ann', orgId: 'other' } }, 'automatic_owner_unknown'],
  ['has too long an id', { requestId: 'x'.repeat(129) }, 'invalid_request_id'],
  ['has a schedule but no time', { scheduleId: 'job' }, 'runtime_schedule_time_missing'],
] as const) {
  test(`work that ${what} isn't recorded, only counted`, () => {
    const { client, work } = open();
    assert.equal(work('1', start), '');
    assert.deepEqual([client.diagnostics().counters, client.list()], [{ [code]: 1 }, []]);
  });
}

test('a run is found by its id or by that of the engine, and its error says how it ended', () => {
  const { client, work } = open();
  const run = { workflowId: 'w', runId: 'run', executorRunId: 'engine' };
  work('1', run);
  // The engine's id finds the same task as the run's own id, as long as it hasn't ended.
  client.attemptRun('engine');
  // The caller says "failed", but the status is derived again from the error, so a step that timed
  // out ends the task as "timeout".
  client.finishRun('run', 'failed', new Error('The step timed out'));
  assert.deepEqual(
    client.list(undefined, 'engine').map(({ status, runId }) => [status, runId]),
    [['timeout', 'run']],
  );
  assert.deepEqual([client.list('other'), client.list('chat').length], [[], 1]);
  // Only successful work can be judged, and this task ended as "timeout".
  assert.throws(() => client.acceptance(client.list()[0]?.rootTaskId ?? '', 'passed'), { code: 'TASK_NOT_SUCCESSFUL' });
});

test('a batch holds the events of one user, and nobody else sends them', async () => {
  const { client, sent, state, work, flushed } = open();
  work("Ann's");
  state.user = ben;
  work("Ben's");
  assert.deepEqual(client.list().length, 1);
  assert.equal(client.diagnostics().pendingForCurrentUser, 1);
  assert.deepEqual(
    (await flushed())?.events.map(({ user_id }) => user_id),
    ['ben'],
  );
  // With nobody signed in, only events without a user qualify. Ann's event therefore stays in the
  // queue, and no request is made.
  state.user = undefined;
  await client.flush();
  assert.equal(sent.length, 1);
  assert.equal(client.diagnostics().pending, 1);
  state.user = ann;
  client.start();
  await new Promise(setImmediate);
  state.now += 1;
  await client.flush();
  // A batch takes the user of its oldest event and passes over the others. Ann's event was queued
  // first and goes with her token; `app_started` belongs to nobody and follows in a batch of its
  // own, without a token.
  assert.deepEqual(
    sent.slice(1).map(({ token, events }) => [token, names(events)]),
    [
      ['Bearer of-ann', ['task_started']],
      [null, ['app_started']],
    ],
  );
  client.stop();
});

test('only what the service took or refused for good leaves the queue', async () => {
  const { client, state, work, sent, flushed } = open();
  for (const id of ['1', '2', '3', '4']) work(id);
  // Three outcomes for four events: the first counts as delivered, the second is refused for good,
  // "busy" isn't a final refusal, and the fourth gets no result at all. The last two stay pending.
  const outcomes = [
    { status: 'duplicate' },
    { status: 'rejected', code: 'invalid_event' },
    { status: 'rejected', code: 'busy' },
  ];
  state.answer = (events) => ({
    results: events.flatMap(({ event_id }, index) => (outcomes[index] ? [{ event_id, ...outcomes[index] }] : [])),
    server_time: new Date(state.now + 5000).toISOString(),
  });
  await client.flush();
  assert.partialDeepStrictEqual(client.diagnostics(), {
    pending: 2,
    rejected: 1,
    retryAt: new Date(state.now + 1000).toISOString(),
    counters: { 'rejected:invalid_event': 1 },
  });
  // The retry time hasn't come yet, so this flush sends nothing.
  await client.flush();
  assert.equal(sent.length, 1);
  state.now += 1000;
  state.answer = acceptAll;
  const second = await flushed();
  assert.equal(second?.events.length, 2);
  // The service's clock was five seconds ahead in the first answer, and the next upload reports
  // that difference.
  assert.partialDeepStrictEqual(second?.body.clock, { offset_ms: 5000 });
  assert.partialDeepStrictEqual(client.diagnostics(), { pending: 0, retryAt: null });
});

// `waits` lists the expected pause in seconds after each failure in a row. Pauses double from one
// second up to 60, a `retry-after` of 120 is followed beyond that limit, and a batch that is too
// large waits the full 60 at once.
for (const [what, answer, code, waits] of [
  ['is down', () => Promise.reject(new TypeError('fetch failed')), 'upload_failed', [1, 2, 4, 8, 16, 32, 60, 60]],
  ['asks for time', () => new Response('', { status: 503, headers: { 'retry-after': '120' } }), 'http_503', [120]],
  ['finds the batch too large', () => new Response('', { status: 413 }), 'http_413', [60, 60]],
  ['says nonsense', () => new Response('<html>'), 'invalid_response', [1, 2]],
] as const) {
  test(`everything waits while the service ${what}`, async () => {
    const { client, state, work } = open({ fetch: async () => answer() });
    work('1');
    for (const seconds of waits) {
      await client.flush();
      assert.equal(client.diagnostics().retryAt, new Date(state.now + seconds * 1000).toISOString());
      // Moves the clock exactly to the retry time, the earliest moment at which the next flush may
      // try again.
      state.now += seconds * 1000;
    }
    const { pending, counters } = client.diagnostics();
    assert.deepEqual([pending, counters[code]], [1, waits.length]);
  });
}

test('what found no room in the queue is told later', async () => {
  const { client, work, flushed } = open({ queueLimit: 1 });
  const id = work('1');
  client.finish(id, 'success');
  assert.equal(client.diagnostics().counters['queue_full:task_finished'], 1);
  assert.deepEqual(names((await flushed())?.events), ['task_started']);
  // The record kept the event that found no room. Repair offers all events of the task again, but
  // `task_started` is already known by its key, so only the end is sent.
  assert.deepEqual(names((await flushed())?.events), ['task_finished']);
});

test('the twentieth waiting event is sent at once, without waiting for the next pass', async () => {
  const { sent, work } = open();
  // Chat work queues one event when it begins, so this leaves 19 waiting, one short of a full
  // batch.
  for (let index = 1; index < 20; index++) work(String(index));
  await new Promise(setImmediate);
  assert.equal(sent.length, 0);
  work('20');
  // `begin` returns before the upload is made, so the test yields to the event loop until the
  // request appears.
  while (sent.length === 0) await new Promise(setImmediate);
  assert.equal(sent[0]?.events.length, 20);
});

test('after a restart a task that was broken off stays open until its real end is known', () => {
  const { client, options, work } = open();
  const id = work('1');
  const since = client.measurementStart();
  client.stop();
  assert.equal(work('2'), '');

  const next = openTelemetryClient({ ...options, now: () => Date.UTC(2026, 5, 2) });
  assert.equal(next.measurementStart(), since);
  assert.equal(next.diagnostics().unresolved, 1);
  // The start was measured in the memory of the first client, so this one knows no duration.
  // Rather than invent one, it leaves the task open and counts the case.
  next.finish(id, 'success');
  assert.deepEqual([next.list()[0]?.status, next.diagnostics().counters.recovery_unresolved], ['accepted', 1]);
  // An end measured elsewhere brings its own time and duration, and is accepted.
  next.finish(id, 'cancelled', null, 1, { at: '2026-06-01T08:00:00.000Z', durationMs: 5 });
  assert.deepEqual([next.list()[0]?.status, next.diagnostics().unresolved], ['cancelled', 0]);
  next.stop();

  // Records are kept for 90 days. At 92 days the limit lies on 3 June, so both the task and its
  // unsent events of 1 June are removed, and the latter are counted by name.
  const later = openTelemetryClient({ ...options, now: () => Date.UTC(2026, 5, 1) + 92 * DAY_MS });
  assert.deepEqual(later.list(), []);
  assert.partialDeepStrictEqual(later.diagnostics(), { pending: 0, counters: { 'queue_expired:task_started': 1 } });
});

test('a file of an earlier version gets what it lacks', () => {
  const { options, client, work } = open();
  work('1', { runId: 'run' });
  client.stop();
  const file = new DatabaseSync(join(options.directory, 'events.db'));
  // SQLite won't drop a column that an index still uses, so the indexes go first.
  file.exec('DROP INDEX tasks_run_id; DROP INDEX tasks_executor_run');
  for (const column of ['run_id', 'executor_run_id', 'status']) file.exec(`ALTER TABLE tasks DROP COLUMN ${column}`);
  file.close();
  // Finding the task by its run takes more than adding the columns: they must also be filled from
  // the JSON of the existing row.
  assert.equal(openTelemetryClient(options).list(undefined, 'run').length, 1);
});

test('a damaged file is set aside, and recording begins anew', () => {
  const directory = mkdtempSync(join(tmpdir(), 'tasks-'));
  // Some 6000 bytes without SQLite's header, which the first statement on the file rejects.
  writeFileSync(join(directory, 'events.db'), 'no database '.repeat(500));
  assert.ok(open({ directory }).work('1'));
  assert.ok(readdirSync(directory).some((name) => name.startsWith('events.db.corrupt-')));
});

test('automatic work is recorded for whoever set it up', () => {
  const { client, state, work } = open();
  client.rememberSchedule('job', { userId: 'ann', orgId: 'acme' });
  assert.deepEqual(client.scheduleOwner('job'), client.currentOwner());
  const scheduled = { runType: 'scheduled', scheduleId: 'job', scheduledFor: '2026-06-01T08:00:00.000Z' };
  assert.ok(work('1', { ...scheduled, owner: client.scheduleOwner('job') }));
  state.user = ben;
  // Ownership is looked up for whoever is signed in, so ben doesn't get the schedule that ann set
  // up.
  assert.equal(client.scheduleOwner('job'), undefined);
});

test('the service hears once who was signed in when the application started, and of nobody else', async () => {
  const asked: (string | null)[] = [];
  const answers = [Response.json({}), Response.json({ auth_session_id: 'one' })];
  const { client, state } = open({
    fetch: async (_url, init) => {
      asked.push(new Headers(init?.headers).get('authorization'));
      return answers.shift() ?? Response.json({});
    },
  });
  // The client was opened while ann was signed in, so ben's flush asks nothing. Ann's first answer
  // lacks a session id and is counted, her second brings one, and her third flush has nothing left
  // to ask.
  for (const user of [ben, ann, ann, ann]) {
    Object.assign(state, { user, now: state.now + 60_000 });
    await client.flush();
  }
  assert.deepEqual(asked, ['Bearer of-ann', 'Bearer of-ann']);
  assert.deepEqual(client.diagnostics().counters, { restore_unavailable: 1 });
});

test('nothing is told over a connection that others can read', async () => {
  const { client, work, sent } = open({ baseUrl: () => 'http://cloud.example' });
  work('1');
  await client.flush();
  // The failure is counted without any request: `sent` would show one, since the usual `fetch` is
  // still in place.
  assert.deepEqual([sent.length, client.diagnostics().counters.upload_failed], [0, 1]);
});

test('pages get the list, and a sentence when something is wrong', async () => {
  const { client, work } = open();
  work('1');
  const { registry, ask } = openRegistry();
  registerTelemetryHandlers(registry, client);
  assert.equal((await ask('TELEMETRY_TASKS', {})).length, 1);
  await assert.rejects(ask('TELEMETRY_TASKS', { scope: 5 }), { code: 'INVALID_PAYLOAD' });
  await assert.rejects(ask('TELEMETRY_ACCEPTANCE', { rootTaskId: 'none', decision: 'passed' }), {
    code: 'TASK_NOT_FOUND',
  });

  const folder = join(mkdtempSync(join(tmpdir(), 'tasks-')), 'telemetry');
  // A folder stands where the database file belongs, so opening fails for good instead of starting
  // with a new file.
  mkdirSync(join(folder, 'events.db'), { recursive: true });
  assert.throws(() => open({ directory: folder }));
  const without = openRegistry();
  // Without a client the pages still get answers: an empty list, and a counter that says why.
  registerTelemetryHandlers(without.registry, undefined);
  assert.deepEqual(await without.ask('TELEMETRY_TASKS'), []);
  assert.deepEqual((await without.ask('TELEMETRY_DIAGNOSTICS')).counters, { initialization_failed: 1 });
});
