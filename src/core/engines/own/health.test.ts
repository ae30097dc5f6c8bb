import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { silentLog } from '../../../base/log/log.ts';
import { EngineHealthTracker } from './health.ts';

const newFile = () => join(mkdtempSync(join(tmpdir(), 'health-')), 'home', 'engine-health.json');

test('failures in a row survive a restart, one success ends them', () => {
  const file = newFile();
  const open = () => new EngineHealthTracker(file, silentLog, () => 0);
  const tracker = open();
  tracker.recordFailure('spawn_exit');
  tracker.recordFailure('turn_hard_cap');
  const next = open();
  assert.equal(next.count(), 2);
  next.recordSuccess();
  const stored = '{"consecutiveFailures":0,"lastFailureKind":null,"updatedAt":"1970-01-01T00:00:00.000Z"}';
  assert.equal(readFileSync(file, 'utf8'), stored);
});

for (const [content, count] of [
  ['{"consecutiveFailures":2.7}', 2],
  ['{"consecutiveFailures":-1}', 0],
  ['{"consecutiveFailures":"3"}', 0],
  ['{"consecutiveFail', 0],
] as const) {
  test(`${content} counts as ${count}, and a success without failures leaves the file alone`, () => {
    const file = join(mkdtempSync(join(tmpdir(), 'health-')), 'engine-health.json');
    writeFileSync(file, content);
    const tracker = new EngineHealthTracker(file);
    assert.equal(tracker.count(), count);
    if (count > 0) return;
    tracker.recordSuccess();
    assert.equal(readFileSync(file, 'utf8'), content);
  });
}

test('it counts where nothing can be stored', () => {
  for (const file of [undefined, '/dev/null/engine-health.json']) {
    const tracker = new EngineHealthTracker(file);
    tracker.recordFailure('spawn_exit');
    assert.equal(tracker.count(), 1);
  }
});
