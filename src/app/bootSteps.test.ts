/*
 * Feeds the step timer a scripted clock and checks which wording each step gets.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { bootSteps } from './bootSteps.ts';

test('a step of more than five seconds is a warning', () => {
  const lines: string[] = [];
  // One reading at the start, then two per step: A costs exactly 5000 and passes, B costs 5001.
  const times = [0, 5000, 5000, 10_001, 10_001];
  const log = {
    info: (_: string, text: string) => lines.push(text),
    warn: (_: string, text: string) => lines.push(text),
  };
  const done = bootSteps(log, () => times.shift() ?? 0);
  done('A');
  done('B');
  assert.deepEqual(lines, ['启动步骤: A', '启动步骤偏慢: B']);
});
