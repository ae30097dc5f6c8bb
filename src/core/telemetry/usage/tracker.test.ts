/*
 * Runs the token tracker against real files in temporary folders, with a clock and prices that
 * each test can change. `open` builds the tracker and gathers its alerts in an array; opening the
 * same folder again after a flush stands for a restart. Sums are read back through the tracker,
 * and where it matters the file itself is looked at. Tests of the delayed budget check replace
 * `setTimeout` before the first call, so that they can move time on by hand.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { silentLog } from '../../../base/log/log.ts';
import type { BudgetAlert, TokenUse } from '../../../bridge/requests/usage.ts';
import { ModelPrices } from '../prices/modelPrices.ts';
import { MAX_RECORDS } from './records.ts';
import { TokenTracker } from './tracker.ts';

// Midnight is at another moment than in UTC, and the 29th of March has 23 hours.
process.env.TZ = 'Europe/Berlin';

/**
 * A date and time without a zone is read as local time, so these strings depend on the time zone
 * set above.
 */
const at = (time: string) => new Date(time).getTime();
const million = { tokensIn: 1_000_000, tokensOut: 0 };

/**
 * The default folder is made anew on each call, so tests share no files unless they pass one on.
 */
function open({ folder = mkdtempSync(join(tmpdir(), 'usage-')), now = '2026-03-30T12:00' } = {}) {
  const prices = new ModelPrices();
  prices.setPricingSource(new Map([['pro', { input: 4, output: 16 }]]));
  const alerts: BudgetAlert[] = [];
  // An object, so that a test can move the time on after the tracker was built: both the tracker
  // and `use` read `clock.now` when they are called.
  const clock = { now: at(now) };
  const tracker = new TokenTracker({
    folder,
    prices,
    onBudgetExceeded: (alert) => alerts.push(alert),
    log: silentLog,
    now: () => clock.now,
  });
  // One plain call is 10 + 5 = 15 tokens, the unit that the expected sums below are counted in.
  const use = (more: Partial<TokenUse> = {}) =>
    tracker.record({
      timestamp: clock.now,
      model: 'pro',
      tokensIn: 10,
      tokensOut: 5,
      roleId: 'writer',
      sessionId: 's',
      durationMs: 1,
      ...more,
    });
  return { folder, prices, alerts, clock, tracker, use };
}

test('what was used outlives a restart, and each sum holds what belongs to it', () => {
  const { folder, tracker, use } = open();
  use({ ...million, conversationId: 'chat' });
  // 30 March 2026 is a Monday, so this Sunday evening belongs to the week but not to today. The
  // next call is in the month only, and the one from February just in the total.
  use({ timestamp: at('2026-03-29T23:59'), roleId: 'analyst', runId: 'run', nodeId: 'one' });
  use({ timestamp: at('2026-03-28T23:59'), model: 'another', runId: 'run', nodeId: 'two' });
  use({ timestamp: at('2026-02-28T12:00'), model: '' });
  // Without this the records would still wait for the timer, and the second tracker would find no
  // file.
  tracker.flush();

  const again = open({ folder }).tracker;
  const { today, thisWeek, thisMonth, total, byRole, byModel, byConversation } = again.getStats();
  assert.deepEqual(
    [today, thisWeek, thisMonth, total].map(({ totalTokens }) => totalTokens),
    [1_000_000, 1_000_015, 1_000_030, 1_000_045],
  );
  assert.equal(today.estimatedCostUSD, 4);
  assert.deepEqual(Object.keys(byRole), ['writer', 'analyst']);
  assert.deepEqual(Object.keys(byModel), ['pro', 'another', 'unknown']);
  assert.deepEqual(Object.keys(byConversation), ['chat', 's']);
  assert.equal(again.getTokensByRun('run').totalTokens, 30);
  assert.equal(again.getTokensByNode('run', 'two').totalTokens, 15);
  // Recent means recorded last, not used last: the call from February comes first because it was
  // added at the end.
  assert.deepEqual(again.getRecent(1)[0]?.model, 'unknown');
});

test("costs follow today's prices; a model without a price costs nothing", () => {
  const { clock, prices, tracker, use } = open();
  use(million);
  use({ ...million, model: 'another' });
  assert.equal(tracker.getStats().total.estimatedCostUSD, 4);
  // The latest record is that of `another`. Its stored cost comes from `resolvePricing`, which
  // gave a price here, while the sums ask `resolvePricingDetailed` and count it as nothing.
  assert.equal(tracker.getRecent(1)[0]?.costUSD, 4, 'a guess is kept beside the record');
  prices.setPricingSource(new Map([['pro', { input: 2, output: 8 }]]));
  // Statistics are reused for 2000 ms, and a new price source alone doesn't discard them. At
  // exactly 2000 they are worked out again.
  clock.now += 2000;
  assert.equal(tracker.getStats().total.estimatedCostUSD, 2);
});

test('input that the provider still had costs its own price, where that is known', () => {
  const { clock, folder, prices, tracker, use } = open();
  use({ ...million, cachedTokens: 900_000 });
  assert.equal(tracker.getStats().total.estimatedCostUSD, 4);
  prices.setPricingSource(new Map([['pro', { input: 4, output: 16, cachedInput: 1 }]]));
  clock.now += 2000;
  // 100,000 tokens at 4 per million are 0.4, and the 900,000 cached ones at 1 are 0.9. Cached
  // tokens are thus a part of `tokensIn`, not an addition to it.
  assert.equal(tracker.getStats().total.estimatedCostUSD, 1.3);
  tracker.flush();
  assert.equal(open({ folder }).tracker.getRecent(1)[0]?.cachedTokens, 900_000);
});

test('each day of the calendar has its place, also one of 23 hours', () => {
  const { tracker, use } = open({ now: '2026-03-30T00:30' });
  use({ timestamp: at('2026-03-29T00:10') });
  use({ timestamp: at('2026-03-27T12:00') });
  // Later than the last day shown, so it must not be counted in that day either.
  use({ timestamp: at('2026-04-02T12:00') });
  assert.deepEqual(
    tracker.getDailySeries(3).map(({ date, tokens }) => [date, tokens]),
    [
      ['2026-03-28', 0],
      ['2026-03-29', 15],
      ['2026-03-30', 0],
    ],
  );
  assert.deepEqual(tracker.getDailySeries(0), []);
});

test('only the newest records are kept', () => {
  const { tracker, use } = open();
  // The `<=` makes one call more than fits, so just the first, the only one of 'oldest', has to
  // go.
  for (let index = 0; index <= MAX_RECORDS; index++) use({ roleId: index === 0 ? 'oldest' : 'writer' });
  const { byRole, total } = tracker.getStats();
  assert.deepEqual(Object.keys(byRole), ['writer']);
  assert.equal(total.totalTokens, MAX_RECORDS * 15);
});

test('a budget tells once in each period, also over a restart, and anew when it is changed', () => {
  const budget = { enabled: true, dailyLimitUSD: 4, weeklyLimitUSD: 0, monthlyLimitUSD: 8 };
  const { alerts, clock, folder, tracker, use } = open();
  // Checks at once instead of waiting for the timer, and empties the list, so each result holds
  // only the alerts of this step.
  const spend = (by = tracker, record = use) => {
    record(million);
    by.checkBudget();
    return alerts.splice(0).map(({ period, actual }) => `${period} ${actual}`);
  };
  tracker.setBudget({ ...budget, enabled: false });
  assert.deepEqual(spend(), []);
  tracker.setBudget(budget);
  // The call made while the budget was off counts too: 4 + 4 = 8. The week has also reached 8, but
  // a limit of 0 is none.
  assert.deepEqual(spend(), ['daily 8', 'monthly 8']);
  assert.deepEqual(spend(), []);
  tracker.flush();

  const again = open({ folder });
  again.use(million);
  again.tracker.checkBudget();
  assert.deepEqual(again.alerts, []);

  clock.now = at('2026-03-31T12:00');
  // A new day can be told again, while the month, now at 16, was already told.
  assert.deepEqual(spend(), ['daily 4']);
  tracker.setBudget(budget);
  // Five calls of 4 make 20 in this tracker; the one made through `again` is known only there.
  assert.deepEqual(spend(), ['daily 8', 'monthly 20']);
});

test('a budget is reached, too, when prices come after what was used', (context) => {
  context.mock.timers.enable({ apis: ['setTimeout'] });
  const { alerts, prices, tracker, use } = open();
  tracker.setBudget({ enabled: true, dailyLimitUSD: 4, weeklyLimitUSD: 0, monthlyLimitUSD: 0 });
  prices.setPricingSource(new Map());
  use(million);
  // As long as the tracker waits before it checks the budget.
  context.mock.timers.tick(1000);
  assert.deepEqual(alerts, []);
  prices.setPricingSource(new Map([['pro', { input: 4, output: 16 }]]));
  // The tracker doesn't notice new prices by itself. This drops the statistics of the first check,
  // which would still pass as fresh because the clock stands still.
  tracker.pricesChanged();
  context.mock.timers.tick(1000);
  assert.deepEqual(
    alerts.map(({ period }) => period),
    ['daily'],
  );
});

test('an alert comes by itself, but never after somebody else has signed in', (context) => {
  context.mock.timers.enable({ apis: ['setTimeout'] });
  const { alerts, tracker, use } = open();
  tracker.setBudget({ enabled: true, dailyLimitUSD: 4, weeklyLimitUSD: 8, monthlyLimitUSD: 0 });
  const told = () => {
    context.mock.timers.tick(1000);
    return alerts.splice(0).map(({ period }) => period);
  };
  use(million);
  assert.deepEqual(told(), ['daily']);
  tracker.setBudget({ enabled: true, dailyLimitUSD: 3, weeklyLimitUSD: 8, monthlyLimitUSD: 0 });
  assert.deepEqual(told(), ['daily'], 'at once, without another call');
  // Brings the week to 8, its limit, so an alert would be due if the flush didn't cancel the
  // check.
  use(million);
  tracker.flush();
  assert.deepEqual(told(), []);
});

test('a file that cannot be read is not written over, and recording goes on', () => {
  const folder = mkdtempSync(join(tmpdir(), 'usage-'));
  // A folder in the file's place makes reading fail in another way than a missing file would.
  mkdirSync(join(folder, 'records.json'));
  const { tracker, use } = open({ folder });
  use();
  tracker.flush();
  assert.equal(tracker.getStats().total.totalTokens, 15);
});

test('a damaged file is set aside', () => {
  const folder = mkdtempSync(join(tmpdir(), 'usage-'));
  writeFileSync(join(folder, 'records.json'), '[{"id":');
  const { tracker, use } = open({ folder });
  use();
  tracker.flush();
  assert.equal(JSON.parse(readFileSync(join(folder, 'records.json'), 'utf8')).length, 1);
});

test('many calls are one write, and nothing is written while they come', () => {
  const { folder, tracker, use } = open();
  for (let index = 0; index < 10; index++) use();
  assert.ok(!existsSync(join(folder, 'records.json')));
  tracker.flush();
  assert.equal(JSON.parse(readFileSync(join(folder, 'records.json'), 'utf8')).length, 10);
});

test('a role that gets another id takes its records along', () => {
  const { tracker, use } = open();
  use({ roleId: 'old', sessionId: 'old', conversationId: 'old' });
  // Only the role changes its id here: the conversation 'chat' and the session 's' have names of
  // their own and keep them.
  use({ roleId: 'old', conversationId: 'chat' });
  use();
  assert.equal(tracker.renameRole('old', 'new'), 2);
  assert.deepEqual(Object.keys(tracker.getStats().byConversation), ['new', 'chat', 's']);
  assert.equal(tracker.renameRole('old', 'new'), 0);
});
