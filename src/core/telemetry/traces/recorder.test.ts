/*
 * Checks the trace recorder, and the clipping of texts it stores, against a repository in memory
 * with a fixed clock. A second recorder built over the same memory plays a later process: it knows
 * only what the first one has written. Changes reach the repository after a pause, so the tests
 * flush before they look at what is stored or hand the memory on. Prices are small round numbers
 * for a million tokens, which lets the expected amounts be worked out by hand.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { TokenPrice } from '../../../bridge/requests/usage.ts';
import { LocalMemoryRepository } from '../../accounts/sharedMemory/localMemory.ts';
import { ModelPrices } from '../prices/modelPrices.ts';
import { clip, findSecretLeaks } from './clip.ts';
import { RunTraceRecorder } from './recorder.ts';
import { RETENTION_MS } from './storedTraces.ts';

const DAY = 24 * 60 * 60_000;
const prices = new ModelPrices();
prices.setPricingSource(
  new Map<string, TokenPrice>([
    ['main', { input: 10, output: 100, cachedInput: 1 }],
    ['spare', { input: 1, output: 2 }],
  ]),
);
const run = { id: 'r1', workflowId: 'w1', startedAt: 1000 };
const step = { id: 'a', name: 'Advice', type: 'llm_call', config: { roleId: 'ann' } };

/**
 * Passing undefined as the memory gives a fresh one, so a test can set the clock alone.
 */
function recorderOver(memory = new LocalMemoryRepository(), now = () => 2000) {
  const errors: unknown[] = [];
  const leaks: (readonly string[])[] = [];
  const recorder = new RunTraceRecorder({
    ...{ memory, prices, now },
    // Usage that names no model is charged at this one's price.
    modelInUse: () => 'spare',
    onError: (error) => errors.push(error),
    onSecretLeak: (_runId, names) => leaks.push(names),
  });
  return { recorder, memory, errors, leaks };
}

test('texts are cut and their secrets masked, also one that the cut goes through', () => {
  // Fifteen characters with a limit of 10 keep ten, and the mark tells of the five left out.
  assert.equal(clip('fifteen letters', 10), 'fifteen le…[+5]');
  assert.equal(clip({ a: [1] }), '{"a":[1]}');
  assert.equal(clip(undefined), '');
  const secret = `Bearer ${'x'.repeat(60)}`;
  // The token starts at character 97, so a plain cut at 100 would leave its first three letters,
  // too few to be recognised. clip masks a longer piece first and cuts afterwards.
  assert.ok(!clip(`${'.'.repeat(90)}${secret}`, 100).includes('xx'));
  const variables = {
    plain: 'The quarter was fine',
    header: secret,
    apiKey: 'hunter22',
    __gov: secret,
    list: [secret],
  };
  // The header is found by its content, apiKey by its name although the value looks harmless, and
  // the list through its JSON text. __gov holds the same secret but is skipped for its prefix.
  assert.deepEqual(findSecretLeaks(variables), ['header', 'apiKey', 'list']);
});

test('money is counted once: each call by its model, cached tokens for less, retries and late usage on top', async () => {
  const { recorder, memory } = recorderOver();
  const heard: string[] = [];
  recorder.onUsage((runId) => heard.push(runId));
  recorder.runStarted(run);
  recorder.record(run, (trace) => trace.nodeEntered(step, {}));
  const call = { tokensIn: 1_000_000, tokensOut: 10_000, cacheReadTokens: 900_000, model: 'main', prompt: 'Advise' };
  // Of the million tokens read, 100,000 cost 10 a million and make 1; the 900,000 cached ones cost
  // 1 a million and make 0.9; the 10,000 written at 100 a million make 1.
  assert.equal(recorder.noteLlmCall('r1', 'a', call).costCny, 1 + 0.9 + 1);
  recorder.record(run, (trace) => trace.nodeFailed(step, 'No answer'));
  recorder.record(run, (trace) => trace.nodeEntered(step, {}));
  recorder.noteLlmCall('r1', 'a', { tokensIn: 1_000_000, tokensOut: 1_000_000, model: 'spare' });
  // A model without a price costs 0, yet its tokens count, hence the odd 500 in both sums below.
  recorder.noteLlmCall('r1', 'a', { tokensIn: 500, tokensOut: 500, model: 'nobody knows its price' });
  const priced = 2.9 + 3;
  // No trace is kept under this id, so neither the totals of r1 nor the listener notice, but the
  // caller still gets the price: a million tokens of the model in use.
  assert.equal(recorder.noteLlmCall('not traced', 'a', { tokensIn: 1_000_000, tokensOut: 0 }).costCny, 1);
  assert.equal(recorder.get('r1')?.totals.costCny, priced);
  assert.deepEqual(recorder.usageOf('r1', 'a'), {
    ...{ tokensIn: 2_000_500, tokensOut: 1_010_500, costCny: priced, cacheReadTokens: 900_000 },
  });

  // Helpers report their sum so far.
  const batch = (tokens: number) => ({
    phase: 'batch_progress',
    batch: 1,
    usage: { tokensIn: tokens, tokensOut: 0, model: 'spare' },
  });
  // Each report replaces the one before, so only the growth is added: 1, then 2, then nothing for
  // the repeated sum. The late report of 4,000,000 adds one more million, which makes 4 in all.
  for (const tokens of [1_000_000, 3_000_000, 3_000_000]) {
    recorder.record(run, (trace) => trace.scaleOut('a', batch(tokens)));
  }
  recorder.runFinished(run, 'cancelled');
  recorder.lateScaleOutEvent('r1', 'a', batch(4_000_000));
  assert.equal(recorder.get('r1')?.totals.costCny, priced + 4);
  // Listeners hear only when token totals change: three calls on r1, two of the three progress
  // reports and the late one.
  assert.equal(heard.length, 6);
  // The late report came after the write at the run's end and still waits for its timer.
  recorder.flushAll();

  // Its process is gone: only the disk knows the run.
  const later = recorderOver(memory).recorder;
  await later.lateScaleOutUsage('r1', 'a', { tokensIn: 1_000_000, tokensOut: 0, model: 'spare' });
  // The late usage was added to the stored trace directly, without taking the run up in this
  // recorder.
  assert.equal(later.get('r1'), undefined);
  assert.equal((await later.load('r1'))?.totals.costCny, priced + 5);
  const [summary] = await later.list('w1');
  assert.equal(summary?.costCny, priced + 5);
});

test('a run that goes on in another process keeps what it did before', async () => {
  const before = recorderOver();
  before.recorder.runStarted(run);
  const confirm = { id: 'b', type: 'human_confirm' };
  before.recorder.record(run, (trace) => trace.nodeEntered(step, { input: 1 }));
  before.recorder.noteLlmCall('r1', 'a', { tokensIn: 1_000_000, tokensOut: 0, model: 'spare' });
  before.recorder.record(run, (trace) => trace.nodeCompleted(step, 'Take the north'));
  before.recorder.record(run, (trace) => trace.nodeEntered(confirm, {}));
  before.recorder.flushAll();

  const { recorder } = recorderOver(before.memory);
  // This recorder hasn't seen the run start, so it begins a new trace at once and joins the stored
  // part when that has been read.
  recorder.record(run, (trace) => trace.nodeEntered(confirm, {}));
  recorder.record(run, (trace) => trace.nodeCompleted(confirm, true));
  recorder.runFinished(run, 'success');
  // load waits for that join; without it the trace would lack step a and its cost.
  const trace = await recorder.load('r1');
  assert.equal(trace?.totals.costCny, 1);
  assert.equal(trace?.nodes.a?.attempts[0]?.output, 'Take the north');
  // The step was entered in both processes, but the attempt left open by the first doesn't remain
  // as a second entry.
  assert.deepEqual(
    trace?.nodes.b?.attempts.map(({ status }) => status),
    ['done'],
  );
  const [recent] = await recorderOver(before.memory).recorder.recentTraces({ workflowId: 'w1' });
  assert.equal(recent?.totals.costCny, 1);
  assert.deepEqual(await recorder.recentTraces({ processId: 'other' }), []);
});

test('a run is never harmed by its record, and the record never grows without end', async () => {
  const full = new LocalMemoryRepository();
  full.write = () => Promise.reject(new Error('disk full'));
  full.read = () => Promise.reject(new Error('disk gone'));
  const { recorder, errors, leaks } = recorderOver(full);
  const secret = 'Bearer 0123456789abcdef';
  for (let attempt = 0; attempt < 30; attempt++) {
    recorder.record(run, (trace) => trace.nodeEntered(step, { attempt, secret, __gov: secret, long: 'x'.repeat(1e5) }));
  }
  const finding = { level: 'warn', code: 'prompt_injection', message: 'Look' };
  // One finding more than an attempt keeps, to reach the limit of 50.
  for (let count = 0; count < 51; count++) recorder.flag('r1', 'a', [finding], 'workflow');
  recorder.record(run, () => {
    throw new Error('a fault of ours');
  });
  recorder.runFinished(run, 'success', { variables: { secret } });
  // runFinished doesn't wait for its write. This flush waits for the failing read and then for a
  // write of its own, so both disk errors have been reported by the time they are compared.
  await recorder.flush('r1');
  const attempts = recorder.get('r1')?.nodes.a?.attempts ?? [];
  assert.equal(attempts.length, 20);
  assert.deepEqual(Object.keys(attempts.at(-1)?.variables ?? {}), ['attempt', 'secret', 'long']);
  assert.equal(attempts.at(-1)?.flags?.length, 50);
  assert.ok(!JSON.stringify(attempts).includes('0123456789abcdef'));
  // Thirty texts of 100,000 characters went in; the limit holds only if each is cut and old
  // attempts don't pile up.
  assert.ok(JSON.stringify(attempts).length < 50_000);
  assert.deepEqual(leaks, [['secret']]);
  // Compared as sets, because the failing write is tried, and reported, more than once.
  assert.deepEqual(
    new Set(errors.map(String)),
    new Set(['disk gone', 'disk full', 'a fault of ours'].map((one) => `Error: ${one}`)),
  );

  recorder.close();
  recorder.runStarted({ ...run, id: 'of the next account' });
  assert.equal(recorder.get('of the next account'), undefined);
});

test('only what has ended is deleted after its time', async () => {
  // The clock stands two days past the retention time: a run started on day 1 is a day overdue,
  // one from day 3 has a day left.
  const { recorder, memory } = recorderOver(undefined, () => RETENTION_MS + 2 * DAY);
  for (const [id, startedAt, status] of [
    ['old', DAY, 'success'],
    ['recent', 3 * DAY, 'failed'],
    ['waits for a person', DAY, undefined],
  ] as const) {
    const one = { id, workflowId: 'w1', startedAt };
    recorder.runStarted(one);
    // The third run is left open. It is as old as the first, so only its state can keep it from
    // being deleted.
    if (status) recorder.runFinished(one, status);
    const snapshot = { status: status ?? 'waiting_human', startedAt };
    await memory.write({ scope: 'local', namespace: 'super-task-runs', key: id, value: {}, metadata: snapshot });
  }
  recorder.flushAll();
  assert.deepEqual(await recorder.prune(), { traces: 1, snapshots: 1 });
  for (const namespace of ['run-traces', 'super-task-runs']) {
    const left = await memory.listSummaries({ type: 'local', namespace });
    assert.deepEqual(left.map(({ key }) => key).sort(), ['recent', 'waits for a person']);
  }
});
