/*
 * Sends events through one set of windows and listeners and compares everything they received, in
 * order. Listeners and the window source are state of the module, so the test takes them away step
 * by step and checks who is still reached.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type BroadcastWindow, broadcastToRenderers, onRendererEvent, openBroadcast } from './broadcast.ts';

test('reaches listeners first, then every live window, whatever fails on the way', () => {
  const received: unknown[] = [];
  const window = (name: string, look: Partial<BroadcastWindow> = {}): BroadcastWindow => ({
    alive: true,
    send: (...event) => received.push([name, ...event]),
    ...look,
  });
  const broken = window('broken', {
    send: () => {
      throw new Error('closing');
    },
  });
  const closed = window('closed', { alive: false });
  const optedOut = window('opted out', { __qvSkipBroadcast: true });
  // The failing window stands first: if its error got out, "main" would hear nothing.
  const close = openBroadcast(() => [broken, closed, optedOut, window('main')]);
  const endBroken = onRendererEvent(() => {
    throw new Error('listener');
  });
  const end = onRendererEvent((channel, payload) => received.push(['tap', channel, payload]));

  broadcastToRenderers('run:event', { id: 1 }, 'more');
  // `splice(0)` also empties the list, so each step sees its own events only. Listeners get the
  // first argument alone, windows get them all.
  assert.deepEqual(received.splice(0), [
    ['tap', 'run:event', { id: 1 }],
    ['main', 'run:event', { id: 1 }, 'more'],
  ]);

  close();
  broadcastToRenderers('run:event', 2);
  assert.deepEqual(received.splice(0), [['tap', 'run:event', 2]]);

  end();
  // Ending twice does no harm.
  end();
  endBroken();
  broadcastToRenderers('run:event', 3);
  assert.deepEqual(received, []);
});
