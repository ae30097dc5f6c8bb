/*
 * Checks that ending the watch over reading progress also empties what it had gathered.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { KnowledgeEvent } from '../../src/bridge/requests/knowledge.ts';

let tell = (_: KnowledgeEvent) => {};
const onEvent = (listener: typeof tell) => {
  tell = listener;
  return () => {};
};
// The bridge has to be global before `reading.ts` is loaded; a static import would be evaluated
// ahead of this line.
Object.assign(globalThis, { quorvane: { knowledge: { onEvent } } });
const { followReading, reading } = await import('./reading.ts');

test('whoever signs in next sees nothing of what was being read before', () => {
  const end = followReading();
  tell({ type: 'build-progress', graphId: 'g', docId: 'd', stage: 'reading', percent: 40 });
  assert.deepEqual([...reading.value], [['d', 40]]);
  end();
  assert.equal(reading.value.size, 0);
});
