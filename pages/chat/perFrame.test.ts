/*
 * Drives the drawing limiter with invented frame times through a replaced requestAnimationFrame,
 * so the pauses can be checked without a real screen or clock.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { oncePerFrame } from './perFrame.ts';

test('a long reply takes pauses between drawings, but none as long as the window was hidden', () => {
  let waiting: FrameRequestCallback[] = [];
  globalThis.requestAnimationFrame = (callback) => waiting.push(callback);
  const frameAt = (now: number) => {
    // Emptied before the callbacks run, because they may ask for the next frame themselves.
    const due = waiting;
    waiting = [];
    for (const callback of due) callback(now);
  };
  let drawn = 0;
  const draw = oncePerFrame(() => drawn++);
  const drawnAt = (...moments: number[]) =>
    moments.map((now) => {
      draw();
      frameAt(now);
      return drawn;
    });
  // The frame after the drawing at 0 comes at 217, so the pause is 217 - 0 - 17 = 200 and ends at
  // 417.
  assert.deepEqual(drawnAt(0, 217, 300, 417), [1, 1, 1, 2]);
  const anHour = 3_600_000;
  assert.deepEqual(drawnAt(anHour, anHour + 1000), [2, 3]);
});
