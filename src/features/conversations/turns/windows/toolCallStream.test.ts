/*
 * Checks which tool calls reach the windows, and when, by listening to the renderer events that a
 * ToolCallStream causes. Each test starts with an empty list of pushes and a mocked clock that
 * moves only through `tick`. The listener and the clock are global, so both are undone after each
 * test.
 */
import assert from 'node:assert/strict';
import { afterEach, beforeEach, mock, test } from 'node:test';
import { onRendererEvent } from '../../../../base/broadcast.ts';
import { EventBus } from '../../../../bridge/eventBus.ts';
import type { ToolCallRecord } from '../../transcripts/utterance.ts';
import { ToolCallStream } from './toolCallStream.ts';

interface Push {
  readonly toolCalls: readonly ToolCallRecord[];
  readonly toolSegments?: object;
}

let pushes: Push[] = [];
let endListening = () => {};
beforeEach(() => {
  pushes = [];
  // Date is mocked along with the timer, because the wait is reckoned from the time of the last
  // push. A stream takes `Date.now` when it is made, so it has to be made inside a test, after
  // this line.
  mock.timers.enable({ apis: ['setTimeout', 'Date'], now: 1_000_000 });
  endListening = onRendererEvent((channel, payload) => {
    if (channel === 'conversation:tool-calls') pushes.push(payload as Push);
  });
});
afterEach(() => {
  endListening();
  mock.timers.reset();
});

/**
 * Makes a new record each time, and a new record counts as a change. That is why the first test
 * keeps `first` and passes it twice.
 */
const call = (toolUseId: string, output?: string): ToolCallRecord => ({
  toolUseId,
  toolName: 'bash',
  status: output === undefined ? 'running' : 'success',
  ...(output !== undefined && { output }),
});
const pushed = () => pushes.map(({ toolCalls }) => toolCalls.map(({ toolUseId, status }) => `${toolUseId} ${status}`));

test('changes go out at once, then together, and unchanged calls not again', () => {
  const events: unknown[] = [];
  const eventBus = new EventBus();
  eventBus.on('session.tool.use', ({ toolUseId }) => events.push(toolUseId));
  const stream = new ToolCallStream(eventBus);
  const first = call('a');
  stream.pushToolCalls('c', '写手', [first], 1, () => 3);
  stream.pushToolCalls('c', '写手', [first, call('b')], 1);
  // The new record of b replaces the waiting one and keeps its place, so b still goes out before
  // a.
  stream.pushToolCalls('c', '写手', [call('a', 'ok'), call('b')], 1);
  mock.timers.tick(249);
  assert.deepEqual(pushed(), [['a running']]);
  mock.timers.tick(1);
  assert.deepEqual(pushed(), [['a running'], ['b running', 'a success']]);
  assert.deepEqual([pushes[0]?.toolSegments, events], [{ a: 3 }, ['a', 'b']]);
});

test('the end of a turn leaves nothing behind, and the next one begins anew', () => {
  const stream = new ToolCallStream();
  const output = 'x'.repeat(9999);
  stream.pushToolCalls('c', '', [call('a')], 1);
  stream.pushToolCalls('c', '', [call('a', output)], 1);
  assert.equal(stream.liveToolOutput('c', 'a'), output);
  // Another turn first pushes what waited from the old one, then starts a fresh stream, whose
  // first call needn't wait.
  stream.pushToolCalls('c', '', [call('b')], 2);
  assert.deepEqual(pushed(), [['a running'], ['a success'], ['b running']]);
  assert.ok(String(pushes[1]?.toolCalls[0]?.output).length < output.length);
  stream.resendToolCalls('c');
  stream.clearToolOutput('c');
  assert.deepEqual([pushed().at(-1), stream.liveToolOutput('c', 'a')], [['b running'], undefined]);
});
