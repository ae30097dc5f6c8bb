/*
 * Runs Node itself in place of a system script host, so that arguments, variables, output and the
 * time limit of `outputOf` can be checked on any system.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { outputOf } from './systemScript.ts';

const node = (script: string, timeoutMs = 60_000) =>
  outputOf(process.execPath, ['-e', script, 'a "b" $c'], { env: { WINDOW: '7' }, timeoutMs });

test('a script gives what it printed, and gets its data as it is', async () => {
  assert.equal(await node('console.log(process.argv[1], process.env.WINDOW, "é")'), 'a "b" $c 7 é');
});

test('a script that hangs is ended, and one that is missing gives nothing', async () => {
  // The interval keeps the script from ending by itself. Each try doubles the limit, 2000, 4000,
  // 8000 ms, until the output before the kill has arrived.
  let said = '';
  // On a busy computer it may take longer until it says anything.
  for (let timeoutMs = 2000; said === ''; timeoutMs *= 2) {
    said = await node('console.log("half"); setInterval(() => {}, 1000)', timeoutMs);
  }
  assert.equal(said, 'half');
  assert.equal(await outputOf('no-such-program', [], { timeoutMs: 1000 }), '');
});
