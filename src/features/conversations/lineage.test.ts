/*
 * Checks what Lineage keeps, cuts and refuses, with a temporary folder for each test. Where
 * something has to survive a restart, one instance writes and a second one over the same folder
 * reads.
 */
import assert from 'node:assert/strict';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { silentLog } from '../../base/log/log.ts';
import { Lineage } from './lineage.ts';

const newHome = () => mkdtempSync(join(tmpdir(), 'lineage-'));
/**
 * Instances made for the same home share one file, and no other state.
 */
const lineageIn = (home: string) =>
  new Lineage({ scope: { accountPath: (...segments) => join(home, ...segments) }, log: silentLog });
const fork = { sourceId: 'a', newId: 'b', sourceTitle: 'A', newTitle: 'B', beforeUserTurn: 2, at: 5 };

test('a fork links both ways and survives a restart', () => {
  const home = newHome();
  lineageIn(home).recordFork(fork);
  const lineage = lineageIn(home);
  assert.deepEqual(lineage.getLineage('a').forks, [{ conversationId: 'b', title: 'B', beforeUserTurn: 2, at: 5 }]);
  assert.deepEqual(lineage.getLineage('b').forkedFrom, { conversationId: 'a', title: 'A', beforeUserTurn: 2, at: 5 });
  // Afterwards the strict comparison also proves that forkedFrom is left out, not present as
  // undefined.
  lineage.forgetLineage('b');
  assert.deepEqual(lineage.getLineage('b'), { conversationId: 'b', forks: [], rollbacks: [] });
});

test('keeps the newest forks and rollbacks and a limited list of files', () => {
  const lineage = lineageIn(newHome());
  // 101 forks are one more than the limit, so the one with at 1 drops out and 2 comes first.
  for (let at = 1; at <= 101; at++) lineage.recordFork({ ...fork, newId: `b${at}`, at });
  const files = Array.from({ length: 250 }, (_, index) => `file${index}`);
  // Each list has 252 entries. Without the empty one and the second 'file0' 250 are left, of which
  // the first 200 stay.
  for (let turns = 1; turns <= 51; turns++) lineage.recordRollback('a', turns, ['file0', '', ...files]);
  const { forks, rollbacks } = lineage.getLineage('a');
  assert.deepEqual([forks.length, forks[0]?.at, rollbacks.length, rollbacks[0]?.turns], [100, 2, 50, 2]);
  assert.deepEqual(rollbacks[0]?.changedFiles, files.slice(0, 200));
});

test('the copy of the repository is switched for one conversation', () => {
  const home = newHome();
  lineageIn(home).setWorktreeEnabled('a', true);
  const lineage = lineageIn(home);
  assert.deepEqual([lineage.isWorktreeEnabled('a'), lineage.isWorktreeEnabled('b')], [true, false]);
  lineage.setWorktreeEnabled('a', false);
  assert.equal(lineage.isWorktreeEnabled('a'), false);
});

for (const id of ['', 'a ', 'x'.repeat(257), 'a\n']) {
  test(`records nothing under the id ${JSON.stringify(id.slice(0, 9))}`, () => {
    const lineage = lineageIn(newHome());
    // The source 'a' is valid, yet it must not get a link to an id that can't have a record.
    lineage.recordFork({ ...fork, newId: id });
    lineage.recordRollback(id, 1, []);
    assert.deepEqual([lineage.getLineage('a').forks, lineage.getLineage(id).rollbacks], [[], []]);
  });
}

test('ids may be called like members of every object', () => {
  const lineage = lineageIn(newHome());
  assert.deepEqual(lineage.getLineage('constructor').forks, []);
  // On a plain object, assigning to '__proto__' would change the prototype instead of adding an
  // entry.
  lineage.setWorktreeEnabled('__proto__', true);
  assert.deepEqual([lineage.isWorktreeEnabled('__proto__'), lineage.isWorktreeEnabled('a')], [true, false]);
});
