/*
 * Plays one `LiveUtterance` through on a mocked clock and compares all its deltas, in order, with
 * a fixed list. The callback shortens each delta to its text, its event kind or the word "calls".
 * The calls and clock ticks depend on each other, so moving one changes what is gathered.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { TaskRunNews } from '../../../bridge/requests/taskRuns.ts';
import { LiveUtterance } from './liveUtterance.ts';

test('thoughts come gathered, in order with what the employee does, and nothing comes after the end', ({ mock }) => {
  // Starting at 10 000 puts the first thought well past the 500 ms interval counted from zero, so
  // it goes out at once.
  mock.timers.enable({ apis: ['setTimeout', 'Date'], now: 10_000 });
  const told: unknown[] = [];
  const emit = (news: TaskRunNews) => {
    if (news.kind !== 'utterance-delta') return;
    const { runtimeEvent, text, toolCalls } = news.delta;
    told.push(toolCalls ? 'calls' : (text ?? runtimeEvent?.text ?? runtimeEvent?.kind));
  };
  const live = new LiveUtterance(emit, 'step', { speakerId: 'writer', speakerName: 'Writer' });
  const think = (text?: string) => live.hear({ kind: 'reasoning', ...(text && { text }) });
  for (const thought of ['First', 'then ', 'that']) think(thought);
  live.progress({ toolCalls: [] });
  think();
  live.hear({ kind: 'tool-output' });
  live.hear({ kind: 'retry-status' });
  // The last thoughts went out at 10 000. At 12 000 the heartbeat's 2000 ms are just reached, so
  // the empty thought now shows as "reasoning", unlike the one before.
  mock.timers.tick(2000);
  think();
  think('At last');
  mock.timers.tick(500);
  live.progress({ text: 'Done' });
  think('Too late');
  live.end();
  live.progress({ text: 'Done?' });
  mock.timers.tick(5000);
  assert.deepEqual(told, ['First', 'then that', 'calls', 'retry-status', 'reasoning', 'At last', 'Done']);
});
