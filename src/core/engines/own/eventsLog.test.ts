/*
 * Follows a real events log in a temporary folder while the clock is mocked, so a read happens
 * when a test moves time on or drains the tailer. `follow` sets this up and collects the logged
 * lines. The tests append to, empty or delete the file between reads and compare what came out.
 */
import assert from 'node:assert/strict';
import { appendFileSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { silentLog } from '../../../base/log/log.ts';
import { startEventsLogTailer } from './eventsLog.ts';

function follow(t: import('node:test').TestContext) {
  // Must come before the tailer starts, or its interval would run on the real clock.
  t.mock.timers.enable({ apis: ['setInterval'] });
  const home = mkdtempSync(join(tmpdir(), 'events-'));
  const file = join(home, 'logs', 'events.jsonl');
  mkdirSync(dirname(file));
  // Written before the start, so this line must not turn up in any test.
  writeFileSync(file, '{"kind":"old"}\n');
  const logged: string[] = [];
  const log = { ...silentLog, info: (_: string, message: string) => void logged.push(message) };
  const tailer = startEventsLogTailer(home, log, 'delegate');
  const read = () => {
    t.mock.timers.tick(500);
    // Takes the lines out as it gives them, so each `read` tells only what is new.
    return logged.splice(0).map((line) => line.replace('[quorvane-agent delegate event] ', ''));
  };
  return { file, tailer, read, logged };
}

test('only new lines are logged, each once and whole', (t) => {
  const { file, read } = follow(t);
  assert.deepEqual(read(), []);
  const line = Buffer.from(
    '{"ts":"2026-01-02T03:04:05.678Z","source":"agent","kind":"tool","name":"读","n":{"a":1}}\n',
  );
  // The first 77 bytes hold no line break, so nothing may be logged until the rest arrives.
  appendFileSync(file, line.subarray(0, 77));
  assert.deepEqual(read(), []);
  appendFileSync(file, line.subarray(77));
  assert.deepEqual(read(), ['[03:04:05] agent/tool name=读 n={"a":1}']);
  // The empty line is skipped, text that isn't JSON is cut to 400 characters, and `null` is valid
  // JSON without fields.
  appendFileSync(file, `\n${'x'.repeat(1000)}\nnull\n`);
  assert.deepEqual(read(), ['x'.repeat(400), '[] ?/?']);
});

test('it goes on with a file that was emptied or deleted', (t) => {
  const { file, read } = follow(t);
  // The file now has 29 bytes and ends in half a line. The new one has 13, and being shorter is
  // what shows the fresh start; the half line must not be put before it.
  appendFileSync(file, '{"kind":"cut o');
  read();
  writeFileSync(file, '{"kind":"a"}\n');
  assert.deepEqual(read(), ['[] ?/a']);
  rmSync(file);
  // This read notices that the file is gone and goes back to the start. Without it the longer file
  // that follows would be read from byte 13.
  assert.deepEqual(read(), []);
  writeFileSync(file, '{"kind":"a longer one than before"}\n');
  assert.deepEqual(read(), ['[] ?/a longer one than before']);
});

test('what was written just before the end is still logged, nothing later', (t) => {
  const { file, tailer, read, logged } = follow(t);
  appendFileSync(file, '{"kind":"last"}\n');
  // Reads at once, without the clock moving.
  tailer.drainOnceAndStop();
  assert.equal(logged.splice(0).length, 1);
  appendFileSync(file, '{"kind":"late"}\n');
  // A second drain after the stop must not read, and the tick in `read` must find the interval
  // gone.
  tailer.drainOnceAndStop();
  assert.deepEqual(read(), []);
});
