/*
 * Checks in which order one event is heard, and that listeners which have ended hear nothing more.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { onRendererEvent } from '../base/broadcast.ts';
import { EventBus } from './eventBus.ts';

test('an event reaches its listeners, then those of every event, then the windows', () => {
  const heard: string[] = [];
  const bus = new EventBus();
  const ends = [
    onRendererEvent((channel) => heard.push(channel)),
    bus.onAny(({ type }) => heard.push(`any ${type}`)),
    bus.on('error', () => heard.push('own')),
  ];
  bus.emit({ type: 'error' });
  assert.deepEqual(heard, ['own', 'any error', 'app:event']);
  for (const end of ends) end();
  // Nobody listens now: Node's emitter would throw for a bare "error", which the bus avoids by
  // prefixing the type.
  bus.emit({ type: 'error' });
  assert.equal(heard.length, 3);
});
