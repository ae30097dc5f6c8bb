/*
 * Drives the real ladder with faked steps and a clock that moves only when a test moves it, so
 * days of cooldown take no time. The defaults describe a sound engine, and each test replaces just
 * the steps that should go wrong. Results are read from the state that `run` gives, from `done`,
 * which lists restores and preferred forms, and from the diagnostics text. Many expectations
 * depend on what ran before on the same ladder and how far the clock moved in between.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { EngineRepairState } from '../../bridge/requests/engineRepair.ts';
import {
  type EngineRepairDeps,
  EngineRepairLadder,
  type EngineRepairTrigger,
  FAILED_COOLDOWN_MS,
  REPEAT_FAILURE_WINDOW_MS,
} from './ladder.ts';
import { NETWORK_RETRY_DELAYS_MS, OFFLINE_POLL_MS, OFFLINE_WAIT_CAP_MS } from './networkRetry.ts';
import { RestoreFailure } from './reasons.ts';

/**
 * The line break is there on purpose: the diagnostics header keeps it, while a note about a
 * joining report turns it into a space.
 */
const crash: EngineRepairTrigger = {
  raw: 'spawn\nfailed',
  failure: { cause: 'crash', sysCode: 'UNKNOWN', detail: '' },
  source: 'engine:spawn',
};
/**
 * Only sources that begin with 'engine:' count as failures the engine itself met, so this one can
 * pass for a late report.
 */
const seen: EngineRepairTrigger = { ...crash, source: 'ui:chat' };
const broken = { ok: false, form: 'launcher', error: 'spawn x ENOENT' };

/** An engine that starts, on a computer where nothing is wrong. */
function repairOf(changes: Partial<EngineRepairDeps> = {}) {
  // Restore times in the tests relate to this start: 1 and 999_999 both lie within the last day.
  const clock = { now: 1_000_000 };
  const timers: { at: number; action: () => void }[] = [];
  const published: EngineRepairState[] = [];
  const done: string[] = [];
  const ladder = new EngineRepairLadder({
    cleanup: async () => 0,
    mendSettings: async () => ({ actions: [] }),
    probe: async (form) => ({ ok: true, form: form ?? 'launcher' }),
    alternateForms: () => [],
    preferForm: (form) => void done.push(`prefer ${form}`),
    verifyFiles: async () => 'intact',
    restore: async () => {
      done.push('restore');
      return { restartRequired: false };
    },
    diagnoseBlock: async () => undefined,
    fallbackEngine: async () => undefined,
    lastRestoredAt: () => undefined,
    markRestored: () => void done.push('note restore'),
    downloadUrl: () => '',
    now: () => clock.now,
    schedule: (action, milliseconds) => {
      const timer = { at: clock.now + milliseconds, action };
      timers.push(timer);
      // Cancelling a timer that has already fired must remove nothing. `indexOf` then gives -1,
      // which would hit the last timer if the count weren't 0.
      return () => void timers.splice(timers.indexOf(timer), timers.includes(timer) ? 1 : 0);
    },
    log: () => {},
    publish: (state) => void published.push(state),
    isOnline: () => true,
    environmentLine: () => 'app 1',
    ...changes,
  });
  /** Lets time pass, and what was due until then happen. */
  const pass = async (milliseconds: number) => {
    const end = clock.now + milliseconds;
    for (;;) {
      // Looked up anew each round, because an action may schedule further timers that are also due
      // before `end`.
      const due = timers.filter(({ at }) => at <= end).sort((one, other) => one.at - other.at)[0];
      if (!due) break;
      // The clock stands at the timer's own time while it acts, so that delays counted from there
      // add up correctly.
      clock.now = due.at;
      timers.splice(timers.indexOf(due), 1);
      due.action();
      // Lets the repair that the action began run to its end, and with it the scheduling of the
      // next retry.
      await new Promise(setImmediate);
    }
    clock.now = end;
  };
  return { clock, done, ladder, pass, published };
}

test('a sound engine is left as it is, and who reports meanwhile joins', async () => {
  const { done, ladder } = repairOf();
  // The second call comes while the first still runs, so it gets the same promise and leaves only
  // a note.
  const [one, two] = await Promise.all([ladder.run(crash), ladder.run(seen)]);
  assert.deepEqual([one.episode, one.outcome, done], [1, { kind: 'repaired' }, []]);
  assert.deepEqual(two, one);
  assert.match(one.diagnostics, /^app 1\nsource: engine:spawn\ncause: crash \(UNKNOWN\)\nerror: spawn\nfailed\n/);
  assert.match(one.diagnostics, /\] \+ ui:chat: spawn failed\n/);
});

// The last column is what `done` must hold. A row with its own `restore` loses the default's
// 'restore' entry, so files in use leave only 'note restore'.
for (const [what, changes, outcome, did] of [
  [
    'missing files come back',
    { verifyFiles: async () => 'damaged' },
    { kind: 'repaired' },
    ['restore', 'note restore'],
  ],
  [
    'not twice a day',
    { verifyFiles: async () => 'damaged', lastRestoredAt: () => 1 },
    { kind: 'failed', reason: 'damaged' },
    [],
  ],
  [
    'another launch form works',
    { alternateForms: () => ['venv-cli', 'venv-python'] },
    { kind: 'repaired' },
    ['prefer venv-python'],
  ],
  [
    'another engine takes over',
    { fallbackEngine: async () => 'Hermes' },
    { kind: 'repaired', fallbackEngine: 'Hermes' },
    [],
  ],
  [
    'files that are in use wait for the next start',
    { verifyFiles: async () => 'damaged', restore: async () => ({ restartRequired: true }) },
    { kind: 'repaired', restartRequired: true },
    ['note restore'],
  ],
  [
    'the disk is full',
    {
      verifyFiles: async () => 'damaged',
      // Fails before `markRestored`, so a restore that didn't work doesn't use up the one allowed
      // each day.
      restore: () => Promise.reject(new RestoreFailure('ENOSPC', 'disk')),
    },
    { kind: 'failed', reason: 'disk' },
    [],
  ],
  ['nothing helps', {}, { kind: 'failed', reason: 'damaged' }, []],
] as const satisfies readonly (readonly [string, Partial<EngineRepairDeps>, object, readonly string[]])[]) {
  test(`an engine that doesn't start: ${what}`, async () => {
    let isRestored = false;
    const { done, ladder } = repairOf({
      // The engine starts once the restore is marked, which the ladder does before it probes
      // again. 'venv-python' works from the beginning, so 'venv-cli' is tried and passed over
      // first.
      probe: async (form) => (isRestored || form === 'venv-python' ? { ok: true } : broken),
      markRestored: () => {
        isRestored = true;
        done.push('note restore');
      },
      ...changes,
    });
    assert.deepEqual([(await ladder.run(crash)).outcome, done], [outcome, did]);
  });
}

test('the window may tell late of what was repaired; whatever breaks again then is not repaired in circles', async () => {
  const { clock, ladder } = repairOf();
  await ladder.run(crash);
  clock.now += 1000;
  // The first window report after a repair is taken for the old failure; the second, just below,
  // is a new one and ends as a repeat without any step.
  assert.equal((await ladder.run(seen)).episode, 1);
  const again = await ladder.run(seen);
  assert.deepEqual([again.episode, again.outcome], [2, { kind: 'failed', reason: 'persistent' }]);
  // One millisecond short of the cooldown, so the report is only noted and the episode stays 2.
  clock.now += FAILED_COOLDOWN_MS - 1;
  assert.equal((await ladder.run(crash)).episode, 2);
  assert.equal((await ladder.run({ ...seen, force: true })).phase, 'repaired');
  // Exactly the window's length is already outside it, so the next crash starts episode 4 instead
  // of counting as a repeat.
  clock.now += REPEAT_FAILURE_WINDOW_MS;
  assert.equal((await ladder.run(crash)).phase, 'repaired');
  assert.equal((await ladder.run({ ...crash, occurredAt: clock.now - 1 })).episode, 4);
});

test('two windows that tell late of the same failure don’t make it a new one', async () => {
  const { clock, ladder } = repairOf();
  await ladder.run(crash);
  clock.now += 1000;
  // Later than the end of the repair, so the time alone doesn't show it as handled. The first
  // report moves that limit to its own time, and the second then falls under it.
  const late = { ...seen, occurredAt: clock.now };
  await ladder.run(late);
  assert.deepEqual((await ladder.run(late)).outcome, { kind: 'repaired' });
});

test('while the repaired engine waits for a restart, nobody is told that it is lost', async () => {
  const { clock, ladder } = repairOf({
    probe: async () => broken,
    verifyFiles: async () => 'damaged',
    restore: async () => ({ restartRequired: true }),
  });
  await ladder.run(crash);
  clock.now += 1000;
  // Even a failure from the engine itself is only noted here, since the restored files take effect
  // after the restart.
  const { episode, outcome } = await ladder.run(crash);
  assert.deepEqual([episode, outcome], [1, { kind: 'repaired', restartRequired: true }]);
  clock.now += REPEAT_FAILURE_WINDOW_MS;
  assert.equal((await ladder.run(crash)).episode, 2);
});

test('an engine that has lost settings is whole after a restart', async () => {
  // The notice alone makes the outcome ask for a restart, although the probe succeeds and the
  // files are intact.
  const { ladder } = repairOf({ mendSettings: async () => ({ actions: [], notice: 'Your hooks are lost' }) });
  assert.deepEqual((await ladder.run(crash)).outcome, { kind: 'repaired', restartRequired: true });
});

// The second row was restored one millisecond ago, which would rule out another restore if `force`
// weren't set.
for (const [what, trigger, lastRestoredAt] of [
  ['by itself', crash, undefined],
  ['however short ago, when a person asks', { ...seen, force: true }, 999_999],
] as const) {
  test(`an engine that starts although files are missing gets them back ${what}`, async () => {
    const { done, ladder } = repairOf({ verifyFiles: async () => 'damaged', lastRestoredAt: () => lastRestoredAt });
    assert.equal((await ladder.run(trigger)).phase, 'repaired');
    assert.deepEqual(done, ['restore', 'note restore']);
  });
}

test('an engine that breaks after somebody had it looked at is repaired', async () => {
  let files: 'intact' | 'damaged' = 'intact';
  const { done, ladder } = repairOf({ verifyFiles: async () => files });
  // Finds nothing to do, and the ladder remembers that. Otherwise the crash below would count as a
  // repeat within ten minutes and end without a restore.
  await ladder.run({ ...seen, force: true });
  files = 'damaged';
  assert.deepEqual((await ladder.run(crash)).outcome, { kind: 'repaired' });
  assert.deepEqual(done, ['restore', 'note restore']);
});

test('only a block that is the reason stays explained', async () => {
  const block = { kind: 'antivirus', message: 'Trust us' } as const;
  // The block is found in both runs. It stays in the state only if the final reason is 'blocked',
  // which the ENOENT of the second run prevents.
  const failing = { diagnoseBlock: async () => block, probe: async () => ({ ok: false, error: 'spawn UNKNOWN' }) };
  const blocked = await repairOf(failing).ladder.run(crash);
  assert.deepEqual([blocked.blockKind, blocked.guidance], ['antivirus', 'Trust us']);
  const missing = await repairOf({ ...failing, probe: async () => broken }).ladder.run(crash);
  assert.deepEqual([missing.blockKind, missing.guidance], [undefined, undefined]);
});

test('without a network it tries again, each time later, and not before the computer is online', async () => {
  let isOnline = true;
  const { clock, ladder, pass } = repairOf({
    probe: async () => broken,
    verifyFiles: async () => 'damaged',
    restore: () => Promise.reject(new RestoreFailure('fetch failed', 'network')),
    isOnline: () => isOnline,
  });
  const [first = 0, second = 0, ...others] = NETWORK_RETRY_DELAYS_MS;
  assert.equal((await ladder.run(crash)).nextRetryAt, clock.now + first);
  // The retry fires exactly at its time and fails again, which arms the second, longer delay.
  await pass(first);
  assert.match(ladder.current().diagnostics, /source: engine:spawn \(network retry 1\)\n/);
  isOnline = false;
  // The second retry is due in this span but finds the computer offline, so it keeps polling and
  // no episode begins.
  await pass(second + OFFLINE_POLL_MS);
  assert.equal(ladder.current().episode, 2);
  isOnline = true;
  await pass(OFFLINE_POLL_MS);
  assert.match(ladder.current().diagnostics, /source: engine:spawn \(network retry 2\)\n/);
  // The remaining retries all fail: three episodes so far and two more make 5, after which none is
  // planned.
  await pass(others.reduce((sum, delay) => sum + delay, 0));
  assert.deepEqual([ladder.current().episode, ladder.current().nextRetryAt], [5, undefined]);
  assert.match(ladder.current().diagnostics, /network retries exhausted$/);

  isOnline = false;
  await ladder.run({ ...crash, force: true });
  // Stays offline past the longest wait, so the retry is given up without having run: the episode
  // is still 6.
  await pass(first + OFFLINE_WAIT_CAP_MS + OFFLINE_POLL_MS);
  assert.deepEqual([ladder.current().episode, ladder.current().nextRetryAt], [6, undefined]);
});

test('who stops a repair needs not wait for its step, and drops a retry that is due', async () => {
  const { ladder } = repairOf({ probe: () => new Promise(() => {}) });
  const running = ladder.run(crash);
  // Deferred so that the repair has reached the probe, which never settles; only the abort can end
  // the wait.
  setImmediate(() => ladder.cancel());
  const { diagnostics, phase, step } = await running;
  assert.deepEqual([phase, step], ['idle', undefined]);
  assert.match(diagnostics, /cancelled by user$/);

  const settings = Promise.withResolvers<{ actions: string[]; notice: string }>();
  const mending = repairOf({ mendSettings: () => settings.promise }).ladder;
  const stopped = mending.run(crash);
  setImmediate(() => mending.cancel());
  await stopped;
  // The settings step goes on after the stop. Its notice must still reach the state, without
  // waking the repair: the phase stays idle.
  settings.resolve({ actions: [], notice: 'Your hooks are lost' });
  await new Promise(setImmediate);
  assert.deepEqual([mending.current().phase, mending.current().notice], ['idle', 'Your hooks are lost']);

  const offline = repairOf({
    probe: async () => broken,
    verifyFiles: async () => 'damaged',
    restore: () => Promise.reject(new RestoreFailure('fetch failed', 'network')),
  });
  await offline.ladder.run(crash);
  // No repair runs any more, so this takes the other branch of `cancel` and drops the planned
  // retry.
  offline.ladder.cancel();
  assert.equal(offline.ladder.current().nextRetryAt, undefined);
});

test('of many notes the newest stay, behind the failure itself', async () => {
  const { ladder } = repairOf({
    // 99 failing forms give 99 probe notes, of which at most 60 lines stay: form-1 is gone and
    // form-98 is kept. The header isn't counted and can't be pushed out.
    alternateForms: () => Array.from({ length: 99 }, (_, n) => `form-${n}`),
    probe: async () => broken,
  });
  const { diagnostics } = await ladder.run(crash);
  assert.match(diagnostics, /^app 1\n.*\n.*\nerror: spawn\nfailed\n… \d+ earlier lines omitted\n\[/);
  assert.match(diagnostics, /form-98/);
  assert.doesNotMatch(diagnostics, /form-1\b/);
});
