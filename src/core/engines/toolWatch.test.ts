/*
 * Plays tool calls to the watch through a bare emitter and collects the warning codes and runtime
 * event kinds it sends back. Each use goes out before its result, because the watch finds name and
 * input by the call's id.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { silentLog } from '../../base/log/log.ts';
import { SessionEmitter } from './sessionEvents.ts';
import { watchTools } from './toolWatch.ts';

class Session extends SessionEmitter {
  readonly engineId = 'test';
}

function watched() {
  const session = new Session(silentLog);
  const told: string[] = [];
  session.on('warning', ({ code }) => told.push(code));
  session.on('runtimeEvent', ({ kind }) => told.push(kind));
  watchTools(session, silentLog);
  const run = (times: number, toolInput: unknown, output: string, isError = false) => {
    for (let call = 0; call < times; call++) {
      session.emit('toolUse', { toolUseId: `c${call}`, toolName: 'search', toolInput });
      session.emit('toolResult', { toolUseId: `c${call}`, output, isError });
    }
  };
  return { session, told, run };
}

test('eight equal results in a row are reported, once for each row', () => {
  const { told, run } = watched();
  run(7, { q: 'a' }, 'nothing');
  // Another input breaks the row at seven, so counting restarts at 1.
  run(1, { q: 'b' }, 'nothing');
  assert.deepEqual(told, []);
  // The eighth call warns; the ninth makes the count 9, which no longer equals the threshold.
  run(9, { q: 'a' }, 'nothing');
  assert.deepEqual(told, ['TOOL_LOOP_SUSPECTED']);
  run(4, { q: 'a' }, 'failed', true);
  // Equal failures form one row although the input differs: 4 + 4 gives the second warning.
  run(4, { q: 'b' }, 'failed', true);
  assert.equal(told.length, 2);
});

test('a tool that waits for an approval that was never asked for is reported once', () => {
  const { session, told, run } = watched();
  run(2, {}, 'approval_required: true');
  assert.deepEqual(told, ['approval-required-hint']);
  // Needs a new watch, since the first has already given its only hint.
  const asked = watched();
  asked.session.emit('permissionRequest', {
    requestId: 'r',
    toolName: 'search',
    description: '',
    riskLevel: 'low',
    toolInput: {},
  });
  asked.run(1, {}, 'approval_required: true');
  assert.deepEqual(asked.told, []);
  assert.notEqual(session, asked.session);
});
