/*
 * Runs SpendWatch against a hand-driven run, and checks how older spend records and task limits
 * turn into Orvel. The watch sees the run only through callbacks that read one mutable object, so
 * a test changes cost, cap or state between calls and the next look finds it. Events are recorded
 * in order, and a card stays open until the test calls `run.answer`. The numbers rest on 1 yuan
 * being 100 Orvel.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { migrateLegacySpendCap, type SpendCap } from './cap.ts';
import { taskSpendLimitOrvel } from './taskLimit.ts';
import { SpendWatch } from './watch.ts';

/** A run that costs yuan. Cards are answered by hand. */
function newRun(limitOrvel: number | undefined) {
  const run = {
    cap: limitOrvel === undefined ? undefined : ({ limitOrvel, usedOrvel: 0, grants: 0 } as SpendCap | undefined),
    cost: 0,
    blocked: false,
    active: true,
    events: [] as string[],
    // Fails until `ask` has put the card's own resolver here, so an answer given too early breaks
    // the test.
    answer: (_: 'grant' | 'stop_run'): void => assert.fail('nobody was asked'),
  };
  const say = (what: string) => () => void run.events.push(what);
  const watch = new SpendWatch({
    cap: () => run.cap,
    traceCostCny: () => run.cost,
    save: (cap) => {
      run.cap = cap;
    },
    blocked: () => run.blocked,
    active: () => run.active,
    pause: say('pause'),
    resume: say('resume'),
    stop: say('stop'),
    ask: () => {
      say('ask')();
      const { promise, resolve } = Promise.withResolvers<'grant' | 'stop_run'>();
      run.answer = resolve;
      return promise;
    },
    // Stands in for the half-second wait in `decide`. It also closes the other card, so the next
    // round of the loop may ask.
    sleep: async () => {
      run.blocked = false;
    },
  });
  return { run, watch };
}

// 0.99 yuan is 99 of 100 Orvel, so nothing happens yet. At 100 the yes makes `grants` 1 and the
// bound 200, which leaves 100.
test('a run that has cost what it may pauses and asks once; a yes gives it as much again', async () => {
  const { run, watch } = newRun(100);
  run.cost = 0.99;
  await watch.tick();
  assert.deepEqual([run.events, Math.round(watch.remaining() ?? 0)], [[], 1]);
  run.cost = 1;
  // The first tick runs up to the open card before it returns; the other two calls find that card
  // and wait for it.
  const asked = [watch.tick(), watch.tick(), watch.decide()];
  assert.equal(watch.open, true);
  run.answer('grant');
  assert.deepEqual(await Promise.all(asked), [undefined, undefined, true]);
  assert.deepEqual([run.events, watch.open, watch.remaining()], [['pause', 'ask', 'resume'], false, 100]);
});

// 3.5 yuan are 350 Orvel. One grant would only reach 200, so `withGrant` takes floor(350 / 100) =
// 3: the bound is 400 and 50 remain.
test('a yes is a yes, also when a step has cost several times the limit', async () => {
  const { run, watch } = newRun(100);
  run.cost = 3.5;
  const decision = watch.decide();
  run.answer('grant');
  assert.deepEqual([await decision, watch.remaining()], [true, 50]);
});

test('a no stops the run; one that ended meanwhile is left alone', async () => {
  for (const isActive of [true, false]) {
    const { run, watch } = newRun(100);
    run.cost = 1;
    const decision = watch.decide();
    // Set before the answer, because `#ask` looks at `active` once the answer is there, and then
    // neither stops nor resumes.
    run.active = isActive;
    run.answer('stop_run');
    assert.deepEqual([await decision, run.events], [false, isActive ? ['pause', 'ask', 'stop'] : ['pause', 'ask']]);
  }
});

test('a higher limit makes the answer superfluous', async () => {
  const { run, watch } = newRun(100);
  run.cost = 1;
  const asked = watch.tick();
  // 100 of 500 is below the limit, so the yes only resumes and no grant is saved.
  run.cap = { limitOrvel: 500, usedOrvel: 100, grants: 0 };
  run.answer('grant');
  await asked;
  assert.equal(run.cap.grants, 0);
});

test('while another card is open nobody is asked, and work waits', async () => {
  const { run, watch } = newRun(100);
  run.cost = 1;
  run.blocked = true;
  await watch.tick();
  assert.deepEqual(run.events, []);
  const decision = watch.decide();
  // Lets the loop get through its sleep to the second tick; before that there is no card to
  // answer.
  await new Promise(setImmediate);
  assert.deepEqual(run.events, ['pause', 'ask']);
  run.answer('grant');
  assert.equal(await decision, true);
});

test('without a limit nobody is asked, and what it cost is never counted later', async () => {
  const { run, watch } = newRun(undefined);
  run.cost = 50;
  assert.deepEqual([await watch.decide(), watch.remaining()], [true, undefined]);
  // The 50 yuan were marked as seen while there was no cap, so the new one starts with its full
  // 100.
  run.cap = { limitOrvel: 100, usedOrvel: 0, grants: 0 };
  assert.equal(watch.remaining(), 100);
  run.cap = { limitOrvel: 0, usedOrvel: 900, grants: 0 };
  run.cost = 99;
  await watch.tick();
  assert.deepEqual([watch.remaining(), run.events], [undefined, []]);
});

/**
 * 50,000 tokens for 2 yuan: a limit of 100,000 tokens is worth 4 yuan, so 400 Orvel, and 50,000
 * used ones 200.
 */
const trace = { tokensIn: 40_000, tokensOut: 10_000, costCny: 2 };
for (const [what, stored, spent, cap] of [
  ['today’s form', { limitOrvel: 5, usedOrvel: 1, grants: 2 }, trace, { limitOrvel: 5, usedOrvel: 1, grants: 2 }],
  [
    'tokens',
    { limitTokens: 100_000, usedTokens: 50_000, grants: 1.5 },
    trace,
    { limitOrvel: 400, usedOrvel: 200, grants: 1 },
  ],
  ['tokens of unknown worth', { limitTokens: 9, usedTokens: 9 }, {}, { limitOrvel: 2000, usedOrvel: 0, grants: 0 }],
  ['something else', { limit: 9 }, trace, undefined],
] as const) {
  test(`what a run kept of its spending: ${what}`, () => assert.deepEqual(migrateLegacySpendCap(stored, spent), cap));
}

// Rounding goes up, since 0.4 rounded down would be 0 and so lift the limit.
test('a limit is a whole amount; 0 or less is none', () => {
  assert.deepEqual(
    [0.4, 12, 0, -5, undefined, 'x', Number.NaN].map(taskSpendLimitOrvel),
    [1, 12, 0, 0, 2000, 2000, 2000],
  );
});
