/*
 * Drives one MarketStatistics with a hand-set clock and a fake fetch, counting requests and
 * notices, then opens a second one on the same file to show that stored numbers outlast a failed
 * request.
 */
import assert from 'node:assert/strict';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { MarketStatistics } from './marketStatistics.ts';

test('numbers are asked for now and then, tell when they are new, and stay offline', async () => {
  const file = join(mkdtempSync(join(tmpdir(), 'statistics-')), 'a.json');
  const skill = { owner: 'ann', slug: 'tea' };
  let [asked, told, clock, downloads] = [0, 0, 1e12, 7];
  const open = (fetch: () => Promise<Response>) =>
    new MarketStatistics({ file, address: () => '', fetch, onFresh: () => told++, now: () => clock });
  const statistics = open(async () => {
    asked += 1;
    return Response.json({ 'ann/tea': { downloads }, 'ann/odd': 'many' });
  });
  const refreshed = async (hours: number) => {
    clock += hours * 3_600_000;
    statistics.refresh();
    // refresh hands back no promise, so a few turns of the event loop let the request finish
    // before the counts are read.
    for (let turn = 0; turn < 5; turn++) await nextTurn();
    return [asked, told];
  };
  assert.deepEqual(await refreshed(0), [1, 1]);
  assert.deepEqual(await refreshed(1), [1, 1]);
  // Seven hours after the first answer the numbers are due again, but they are the same, so nobody
  // is told.
  assert.deepEqual(await refreshed(6), [2, 1]);
  downloads = 8;
  assert.deepEqual(await refreshed(6), [3, 2]);
  const offline = open(() => Promise.reject(new Error('offline')));
  offline.refresh();
  assert.deepEqual(offline.of(skill), { downloads: 8 });
});
