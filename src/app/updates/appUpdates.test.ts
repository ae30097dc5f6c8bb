/*
 * Runs AppUpdates against hand-made dependencies, so no network, disk install or real window is
 * involved. The open() helper builds an instance from plain closures and hands back what the
 * windows were told and how often a restart was asked for. Tests feed in the outcomes of checks,
 * drive check, apply, startWaits or start, and compare the resulting status. Scripted outcomes are
 * used up one per check, so the order of calls within a test matters.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { silentLog } from '../../base/log/log.ts';
import type { UpdateStatus } from '../../bridge/requests/updates.ts';
import { createHealth } from '../boot/hotHealth.ts';
import { AppUpdates, type AppUpdatesNeeds } from './appUpdates.ts';
import { HotError, type HotErrorCode } from './hotError.ts';
import type { CheckResult } from './installHotVersion.ts';
import type { ReadyPackage } from './package/packageUpdates.ts';

/**
 * The rejected 1.1.0 carries 'crash-loop', one of the reasons AppUpdates counts as a failure, so
 * it shows up as givenUp. A null retry delay makes the next check fall back to the regular four
 * hours.
 */
function open(
  check: () => Promise<CheckResult>,
  mayQuit = true,
  packages?: AppUpdatesNeeds['packages'],
  { health = createHealth('', undefined), hasPage = async () => true } = {},
) {
  const told: UpdateStatus[] = [];
  let starts = 0;
  const updates = new AppUpdates({
    loader: {
      shellVersion: '1.0.0',
      rejected: [{ version: '1.1.0', reason: 'crash-loop' }],
      health,
      updater: { root: '', check, nextRetryDelayMs: () => null, armRescueChecks: () => {} },
    },
    feedUrl: 'https://a.example/feed',
    downloadUrl: 'https://a.example/download',
    log: silentLog,
    onChange: (status) => told.push(status),
    mayQuit: async () => mayQuit,
    startAgain: async () => void starts++,
    quit: async () => {},
    hasPage,
    showPages: async () => {},
    packages,
  });
  // The count is returned as a function because a plain number would stay at 0 while the closure
  // goes on counting.
  return { updates, told, starts: () => starts };
}

test('windows hear of a check and of what it brought; the application starts again only when people agree', async () => {
  for (const agrees of [true, false]) {
    const { updates, told, starts } = open(async () => ({ kind: 'ready', version: '1.2.0', mode: 'restart' }), agrees);
    // Nothing is ready before the first check, so apply answers false even when people would
    // agree.
    assert.equal(await updates.apply(), false);
    // Both calls get the same promise while a check is under way, which is why the windows hear
    // just one true and one false.
    const [{ ready, givenUp }] = await Promise.all([updates.check(), updates.check()]);
    assert.deepEqual([ready, givenUp], [{ version: '1.2.0', kind: 'hot' }, '1.1.0']);
    assert.deepEqual(
      told.map(({ isChecking }) => isChecking),
      [true, false],
    );
    assert.equal(await updates.apply(), agrees);
    // The restart is queued with setImmediate so that apply can answer first. This one is queued
    // later and so runs after it.
    await new Promise(setImmediate);
    assert.equal(starts(), agrees ? 1 : 0);
    updates.stop();
  }
});

test('a failed check says why and keeps what was ready; the next good one forgets it', async () => {
  // A string stands for a failure and is thrown as a HotError with that code.
  const answers: (CheckResult | HotErrorCode)[] = [
    { kind: 'ready', version: '1.2.0', mode: 'restart' },
    'disk-full',
    { kind: 'none', reason: 'other-major' },
  ];
  const { updates } = open(async () => {
    const answer = answers.shift() ?? 'io';
    if (typeof answer === 'string') throw new HotError(answer, 'technical');
    return answer;
  });
  await updates.check();
  const failed = await updates.check();
  assert.match(failed.hotError ?? '', /磁盘空间/);
  // A failed check returns only hotError, so the merge into the status leaves ready as it was.
  assert.deepEqual(failed.ready, { version: '1.2.0', kind: 'hot' });
  const { hotError, needsInstallation } = await updates.check();
  assert.deepEqual([hotError, needsInstallation], [undefined, { downloadUrl: 'https://a.example/download' }]);
  updates.stop();
});

test('a whole application goes first; while it can’t be had, or nobody wants it yet, newer code still comes', async () => {
  // The whole application is refused for its signature, then found, then out of reach. Newer code
  // is found each time, as 1.2.1, 1.2.2 and 1.2.3.
  const answers: (ReadyPackage | HotErrorCode)[] = ['signer', { version: '1.3.0' }, 'network'];
  let codeChecks = 0;
  const newerCode = async (): Promise<CheckResult> => ({
    kind: 'ready',
    version: `1.2.${++codeChecks}`,
    mode: 'restart',
  });
  const { updates } = open(newerCode, true, {
    channel: 'stable',
    channels: ['stable'],
    setChannel: () => {},
    takeFailed: () => undefined,
    confirmHealthyStartup: () => {},
    startWaits: () => {},
    apply: async () => {
      throw new Error('spawn EACCES');
    },
    async check() {
      const answer = answers.shift() ?? 'io';
      if (typeof answer === 'string') throw new HotError(answer, 'technical');
      return answer;
    },
  });
  const refused = await updates.check();
  assert.deepEqual(refused.ready, { version: '1.2.1', kind: 'hot' });
  assert.deepEqual(refused.needsInstallation, { downloadUrl: 'https://a.example/download' });
  assert.match(refused.hotError ?? '', /签名/);
  // In round 2 the package 1.3.0 overrides the code 1.2.2. In round 3 the network failure keeps
  // that package and stays silent, because the code check got through.
  for (const codeVersion of [2, 3]) {
    const { hotError, ready } = await updates.check();
    assert.deepEqual([hotError, ready, codeChecks], [undefined, { version: '1.3.0', kind: 'package' }, codeVersion]);
  }
  // The installer fails to start, so apply answers false, drops what was ready and puts the reason
  // into the status.
  assert.equal(await updates.apply(), false);
  assert.match(updates.status().hotError ?? '', /没有启动/);
  updates.stop();
});

test('a start that waits is judged by what follows, once people see that it waits', async () => {
  let hasPage = false;
  const marks: string[] = [];
  const mark = (name: string) => () => void marks.push(name);
  const health = { markWaiting: mark('waits'), markLaunched: mark('goes on'), markCrashed: mark('blank') };
  const { updates } = open(async () => ({ kind: 'none', reason: '' }), true, undefined, {
    health: { ...createHealth('', undefined), ...health },
    hasPage: async () => hasPage,
  });
  const blank = new AbortController();
  const waited = updates.startWaits(blank.signal);
  // The signal fires before the window has shown anything: 'goes on' is marked, but never 'waits'.
  // 'blank' would take eight looks at an empty window.
  blank.abort();
  await waited;
  hasPage = true;
  const seen = new AbortController();
  await updates.startWaits(seen.signal);
  seen.abort();
  assert.deepEqual(marks, ['goes on', 'waits', 'goes on']);
});

test('a minute after the start, and then again and again, it looks by itself', async (context) => {
  context.mock.timers.enable({ apis: ['setTimeout', 'setInterval'] });
  let checks = 0;
  const { updates } = open(async () => ({ kind: 'none', reason: `${++checks}` }));
  updates.start();
  // The minutes are steps, not totals. The first check comes at minute 1 and the next at 241:
  // after 61 minutes there is still one, after 1 + 60 + 180 there are two.
  for (const [minutes, expected] of [
    [1, 1],
    [60, 1],
    [180, 2],
    [240, 3],
  ] as const) {
    context.mock.timers.tick(minutes * 60_000);
    // setImmediate isn't mocked, so this lets the check finish and set its next timer before the
    // clock moves on.
    await new Promise(setImmediate);
    assert.equal(checks, expected);
  }
  updates.stop();
});
