/*
 * Runs the account scope, its registry and its small files against real folders on disk. Files
 * that a test starts from are written before the scope is asked for them, and results are read
 * back from disk or through the scope. Switches move between the two keys below. The queue of
 * coalesced writes belongs to the whole process, so the test that fills it also flushes it.
 */
import assert from 'node:assert/strict';
import { readdirSync, rmSync, utimesSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { flushCoalescedWritesSync, writeFileCoalesced } from '../../base/files/coalescedWrite.ts';
import { list, text } from '../../base/loose.ts';
import { AccountFile } from './accountFile.ts';
import { AccountScope } from './accountScope.ts';
import { contentOf, emptyDevice, sessionFile, writeFiles } from './testing/homes.ts';

const first = '1111111111111111';
const second = '2222222222222222';

// A key already seen ends the walk: in the circle `a` leads to `b`, whose link back to `a` is not
// followed. Ten links run from 0 to 10, but the walk stops after eight, at 8.
for (const [what, links, key, leadsTo] of [
  ['a chain', { a: 'b', b: 'c' }, 'a', 'c'],
  ['a link to itself', { a: 'a' }, 'a', 'a'],
  ['a circle', { a: 'b', b: 'a' }, 'a', 'b'],
  ['more than eight hops', Object.fromEntries(Array.from({ length: 10 }, (_, n) => [`${n}`, `${n + 1}`])), '0', '8'],
  ['a damaged list', 'no JSON', 'a', 'a'],
] as const) {
  test(`${what} of superseded keys leads from ${key} to ${leadsTo}`, () => {
    const device = emptyDevice();
    writeFiles(device, { 'accounts/account-links.json': typeof links === 'string' ? links : { links } });
    assert.equal(new AccountScope(device).registry.resolveAccountKey(key), leadsTo);
  });
}

test('a home keeps the id of its first owner and whatever else is known of it', () => {
  const device = emptyDevice();
  const known = { serverUserId: '7', displayName: 'Old', colour: 'red' };
  writeFiles(device, { 'accounts/registry.json': { activeKey: null, accounts: { [first]: known } } });
  // The known id 7 beats the new 8, while the new name replaces the old one and `colour` survives
  // the merge.
  new AccountScope(device).registry.setRegistryActive(first, { serverUserId: '8', displayName: 'New' });
  // A second scope reads the file anew, so the result can't come from the first one's memory.
  const { activeKey, accounts } = new AccountScope(device).registry.readRegistry();
  assert.equal(activeKey, first);
  assert.deepEqual(accounts[first], { serverUserId: '7', displayName: 'New', colour: 'red' });
});

test('a damaged registry is set aside before the next account is written', () => {
  const device = emptyDevice();
  writeFiles(device, { 'accounts/registry.json': '{"activeKey":"11' });
  new AccountScope(device).registry.setRegistryActive(second);
  const [aside] = readdirSync(join(device, 'accounts')).filter((name) => name.includes('corrupt'));
  assert.equal(contentOf(device, 'accounts', aside ?? ''), '{"activeKey":"11');
});

test('the newest session with a token tells the account when the registry is lost', () => {
  const device = emptyDevice();
  const third = '3333333333333333';
  // Times are in seconds. The third file is newest but holds no token, so it is skipped; the
  // sealed token counts because its record isn't empty.
  for (const [key, time, session] of [
    [second, 1000, { accessToken: 'older' }],
    [first, 2000, { accessToken: { __enc: 'sealed' } }],
    [third, 3000, {}],
  ] as const) {
    writeFiles(device, { [`accounts/${key}/${sessionFile}`]: session });
    utimesSync(join(device, 'accounts', key, sessionFile), time, time);
  }
  assert.equal(new AccountScope(device).registry.findActiveKeyFromAccountSessions(), first);
});

test('a switch moves the private root, tells who still listens, and creates nothing', () => {
  const device = emptyDevice();
  const scope = new AccountScope(device);
  assert.equal(scope.accountPath('auth'), join(device, 'auth'));
  const heard: string[] = [];
  const stop = scope.onAccountKeyChange(() => heard.push('ended'));
  scope.onAccountKeyChange(() => {
    throw new Error('a broken listener');
  });
  scope.onAccountKeyChange(() => heard.push(scope.privateRoot()));
  stop();
  scope.setActiveAccountKey(first);
  // The same key again returns early, so listeners hear nothing a second time.
  scope.setActiveAccountKey(first);
  assert.deepEqual(heard, [join(device, 'accounts', first)]);
  assert.deepEqual(readdirSync(device), []);
});

test('what waits to be written reaches the old home as it was, even if the disk lets it only later', () => {
  for (const blocked of [false, true]) {
    const device = emptyDevice();
    const scope = new AccountScope(device);
    scope.setActiveAccountKey(first);
    let tasks = ['one'];
    // Listeners run after the flush; without that order the callback would serialise the emptied
    // list.
    scope.onAccountKeyChange(() => {
      tasks = [];
    });
    // A plain file where the folder belongs makes the write during the switch fail, so its text
    // has to wait for the flush below.
    if (blocked) writeFiles(device, { accounts: 'in the way' });
    const path = scope.accountPath('tasks.json');
    writeFileCoalesced(path, () => JSON.stringify(tasks), { onError: () => {} });
    scope.setActiveAccountKey(second);
    if (blocked) rmSync(join(device, 'accounts'));
    flushCoalescedWritesSync();
    assert.equal(contentOf(path), '["one"]', blocked ? 'written later' : 'written at once');
  }
});

test('a small file of the account changes with the account', () => {
  const scope = new AccountScope(emptyDevice());
  const tiers = new AccountFile(scope, 'models/tiers.json', (stored) => list(stored).map((tier) => text(tier)));
  scope.setActiveAccountKey(first);
  tiers.write(['fast']);
  scope.setActiveAccountKey(second);
  assert.deepEqual(tiers.read(), []);
  tiers.write(['deep']);
  // Coming back opens the path anew, since the file object keeps one path at a time; `fast`
  // therefore comes from disk.
  scope.setActiveAccountKey(first);
  assert.deepEqual(tiers.read(), ['fast']);
});

for (const [content, path] of [
  [{ path: ' /mnt/share/memory.db ' }, '/mnt/share/memory.db'],
  [{ path: '  ' }, undefined],
  ['no JSON', undefined],
] as const) {
  test(`a configured path of ${JSON.stringify(content)} reads as ${path}`, () => {
    const device = emptyDevice();
    writeFiles(device, { 'cluster-memory-path.json': content });
    // No account is active, so the path resolves to the device root.
    assert.equal(new AccountScope(device).readClusterMemPath(), path);
  });
}
