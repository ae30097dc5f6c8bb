import assert from 'node:assert/strict';
import { test } from 'node:test';
import { silentLog } from '../../base/log/log.ts';
import type { UpdateStatus } from '../../bridge/requests/updates.ts';
import { createHealth } from '../boot/hotHealth.ts';
import { AppUpdates } from './appUpdates.ts';
import { HotError, type HotErrorCode } from './hotError.ts';
import type { CheckResult } from './installHotVersion.ts';

function open(check: () => Promise<CheckResult>, mayQuit = true) {
  const told: UpdateStatus[] = [];
  let starts = 0;
  const updates = new AppUpdates({
    loader: {
      shellVersion: '1.0.0',
      rejected: [{ version: '1.1.0', reason: 'crash-loop' }],
      health: createHealth('', undefined),
      updater: { root: '', check, nextRetryDelayMs: () => null, armRescueChecks: () => {} },
    },
    feedUrl: 'https://a.example/feed',
    downloadUrl: 'https://a.example/download',
    log: silentLog,
    onChange: (status) => told.push(status),
    mayQuit: async () => mayQuit,
    startAgain: async () => void starts++,
    quit: async () => {},
  });
  return { updates, told, starts: () => starts };
}

test('windows hear of a check and of what it brought; the application starts again only when people agree', async () => {
  for (const agrees of [true, false]) {
    const { updates, told, starts } = open(async () => ({ kind: 'ready', version: '1.2.0' }), agrees);
    assert.equal(await updates.apply(), false);
    const [{ ready, givenUp }] = await Promise.all([updates.check(), updates.check()]);
    assert.deepEqual([ready, givenUp], [{ version: '1.2.0', kind: 'hot' }, '1.1.0']);
    assert.deepEqual(
      told.map(({ isChecking }) => isChecking),
      [true, false],
    );
    assert.equal(await updates.apply(), agrees);
    await new Promise(setImmediate);
    assert.equal(starts(), agrees ? 1 : 0);
    updates.stop();
  }
});

test('a failed check says why and keeps what was ready; the next good one forgets it', async () => {
  const answers: (CheckResult | HotErrorCode)[] = [
    { kind: 'ready', version: '1.2.0' },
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
  assert.deepEqual(failed.ready, { version: '1.2.0', kind: 'hot' });
  const { hotError, needsInstallation } = await updates.check();
  assert.deepEqual([hotError, needsInstallation], [undefined, { downloadUrl: 'https://a.example/download' }]);
  updates.stop();
});
