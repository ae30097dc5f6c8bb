/*
 * Drives the throttle on a mocked clock and checks which events come out, in what order and when.
 * `sink` puts a throttle in front of a list of short strings, `calls` feeds it states of tool
 * calls, and `news` feeds it other events. The tests compare the list as a whole, so an extra push
 * fails them as surely as a lost one.
 */
import assert from 'node:assert/strict';
import { beforeEach, mock, test } from 'node:test';
import type { TaskRunEvent, TaskRunNews, UtteranceDelta } from '../../../bridge/requests/taskRuns.ts';
import type { ToolCallRecord } from '../../conversations/transcripts/utterance.ts';
import { throttleRunToolDeltas } from './toolThrottle.ts';

beforeEach(() => {
  mock.timers.reset();
  // The clock starts far above zero because the last push of a new run counts as time 0, so its
  // first calls go out at once.
  mock.timers.enable({ apis: ['setTimeout', 'Date'], now: 1_000_000 });
});

function sink() {
  const told: string[] = [];
  const emit = throttleRunToolDeltas((event: TaskRunEvent) => {
    if (event.kind !== 'utterance-delta') return void told.push(event.kind);
    const { text, toolCalls = [] } = event.delta;
    told.push([text, ...toolCalls.map(({ output, toolUseId }) => `${toolUseId}=${output}`)].filter(Boolean).join(' '));
  });
  const news = (one: TaskRunNews) => emit({ runId: 'run', groupSessionId: 'group', at: 0, ...one });
  const calls = (outputs: Readonly<Record<string, string>>, more: Partial<UtteranceDelta> = {}) => {
    const toolCalls = Object.entries(outputs).map(
      ([toolUseId, output]): ToolCallRecord => ({ toolUseId, toolName: 'read_file', status: 'running', output }),
    );
    news({ kind: 'utterance-delta', nodeId: 'step', delta: { utteranceId: 'u', toolCalls, ...more } });
  };
  return { told, news, calls };
}
const completed = { kind: 'node-completed', nodeId: 'step' } as const;

test('of calls that change quickly windows get the last state, and only of those that changed', () => {
  const { calls, told } = sink();
  calls({ a: '1', b: '1' });
  calls({ a: '2', b: '1' });
  calls({ a: '3', b: '1' });
  mock.timers.tick(249);
  assert.deepEqual(told, ['a=1 b=1']);
  // The 250th millisecond ends the wait: `a=2` was replaced by `a=3` meanwhile, and `b` is left
  // out because it didn't change.
  mock.timers.tick(1);
  calls({ a: '3', b: '1' });
  mock.timers.tick(1000);
  assert.deepEqual(told, ['a=1 b=1', 'a=3']);
});

test('calls come before what happened after them, texts at once, and nothing after the end', () => {
  const { calls, news, told } = sink();
  calls({ a: '1' });
  // The text goes out at once, while `a=2` waits until `node-completed` pushes it out ahead of
  // itself.
  calls({ a: '2' }, { text: 'Hello', offset: 0 });
  news(completed);
  calls({ a: '3' });
  news({ kind: 'run-failed', nodeStates: {}, error: 'No' });
  mock.timers.tick(1000);
  assert.deepEqual(told, ['a=1', 'Hello', 'a=2', 'node-completed', 'a=3', 'run-failed']);
});
