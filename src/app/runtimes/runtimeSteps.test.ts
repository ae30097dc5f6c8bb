/*
 * Runs steps that fail and steps that take long, and checks what comes back and what is logged. A
 * failing step rejects when required, but gives null and one warning when optional. The second
 * test sets its own clock, so nobody waits.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { silentLog } from '../../base/log/log.ts';
import { runtimeSteps } from './runtimeSteps.ts';

const fail = () => {
  throw new Error('broken');
};

test('only what the application can do without may fail', async () => {
  const warnings: string[] = [];
  const log = { ...silentLog, warn: (_: string, message: string) => void warnings.push(message) };
  const { required, optional } = runtimeSteps(log);
  assert.equal(await optional('A', fail, 'A is off'), null);
  assert.equal(await optional('B', async () => 1), 1);
  await assert.rejects(required('C', fail), { message: 'broken' });
  assert.deepEqual(warnings, ['A is off']);
});

test('a slow step is known by its name', async () => {
  const warnings: unknown[][] = [];
  const log = { ...silentLog, warn: (...line: unknown[]) => void warnings.push(line) };
  let clock = 0;
  const { required } = runtimeSteps(log, () => clock);
  // Exactly 4000 ms still passes as quick. The next step costs 4001 and ends at 4000 + 4001 =
  // 8001.
  await required('quick', () => (clock += 4000));
  await required('slow', () => (clock += 4001));
  assert.deepEqual(warnings, [['startup', 'initRuntimes 段偏慢: slow', { costMs: 4001, sinceMs: 8001 }]]);
});
