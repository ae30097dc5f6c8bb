/*
 * Puts the shared memory's two stores through one common test, so that a store in a file and one
 * in the process keep the same rules. A second test fills a file with several rows for one key and
 * reads it back through the repository. The last follows one account-bound memory through account
 * switches, a damaged file and a reopening; its steps build on each other, so their order matters.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { test } from 'node:test';
import type { MemoryDegraded } from '../../../bridge/requests/sharedMemory.ts';
import { AccountScope } from '../accountScope.ts';
import { emptyDevice } from '../testing/homes.ts';
import { accountScopedMemoryRepository, SHARED_MEMORY_FILE } from './accountMemory.ts';
import { LocalMemoryRepository } from './localMemory.ts';
import { SqliteMemoryRepository } from './sqliteMemory.ts';

const runs = { type: 'local', namespace: 'runs' };
/**
 * `more` is spread last, so it can move an entry out of the scope that `runs` names.
 */
const entry = (key: string, value: unknown, more = {}) => ({ scope: 'local', namespace: 'runs', key, value, ...more });
const newFile = () => join(emptyDevice(), SHARED_MEMORY_FILE);

for (const [where, memory] of [
  ['in the file', new SqliteMemoryRepository(newFile())],
  ['without it', new LocalMemoryRepository()],
] as const) {
  test(`an entry takes the place of the one before, and scopes don't mix (${where})`, async () => {
    const first = await memory.write(entry('a', 1, { metadata: { size: 1 } }));
    await memory.write(entry('b', { list: [1, 'x', null] }));
    // Leaves out the metadata of the first write, which must not survive: the strict comparison of
    // the summary below fails even on a `metadata` key holding undefined.
    const second = await memory.write(entry('a', 2));
    assert.notEqual(second.id, first.id);
    // Twelve characters of a UUID are eight hex digits, a hyphen and three more.
    assert.match(second.id, /^mem_[0-9a-f]{8}-[0-9a-f]{3}$/);
    assert.deepEqual(await memory.read({ ...runs, roleId: '', sessionId: '' }, 'a'), second);

    // Each differs from `runs` in one part, so a store that ignored that part would overwrite the
    // 2 read further down.
    for (const other of [
      { roleId: 'ann' },
      { sessionId: 's1' },
      { namespace: 'others' },
      { scope: 'cluster_shared' },
    ]) {
      await memory.write(entry('a', 'theirs', other));
    }
    assert.equal((await memory.read({ ...runs, roleId: 'ann' }, 'a'))?.value, 'theirs');
    const keys = async (limit?: number) => (await memory.list(runs, limit)).map(({ key }) => key);
    // Rewriting "a" moves it ahead of "b", even when both writes fall into the same millisecond.
    assert.deepEqual(await keys(), ['a', 'b']);
    // 1.7 is rounded down to 1, while 0 and -1 set no limit.
    assert.deepEqual([await keys(1.7), await keys(0), await keys(-1)], [['a'], ['a', 'b'], ['a', 'b']]);
    const [summary] = await memory.listSummaries(runs, 1);
    assert.deepEqual(summary, { key: 'a', updatedAt: second.updatedAt });

    // JSON has no form for undefined or a bigint; the write must fail before it touches the old
    // value.
    await assert.rejects(memory.write(entry('a', undefined)));
    await assert.rejects(memory.write(entry('a', 1n)));
    assert.equal((await memory.read(runs, 'a'))?.value, 2);
    await memory.delete(runs, 'a');
    await memory.delete(runs, 'never there');
    assert.equal(await memory.read(runs, 'a'), null);
    assert.deepEqual(await keys(), ['b']);
  });
}

test('of the many versions that older files hold of a key, the newest stays', async () => {
  const path = newFile();
  // Opening once creates the table that the raw inserts need.
  new SqliteMemoryRepository(path).close();
  const file = new DatabaseSync(path);
  const insert = file.prepare(`INSERT INTO memory_entries
    (id, scope_type, namespace, key, value, created_at, updated_at) VALUES (?, 'local', 'runs', 'a', ?, 0, ?)`);
  // Rows m1 and m2 tie at time 9; the one inserted later wins, hence the value 2.
  for (const [id, time] of [5, 9, 9, 7].entries()) insert.run(`m${id}`, String(id), time);
  file.close();
  const memory = new SqliteMemoryRepository(path);
  assert.deepEqual(
    (await memory.list(runs)).map(({ value }) => value),
    [2],
  );
});

test('each account has its own, and a file that cannot be opened is told once', async () => {
  const scope = new AccountScope(emptyDevice());
  const told: MemoryDegraded[] = [];
  const memory = accountScopedMemoryRepository({ scope, onDegraded: (why) => told.push(why) });
  scope.setActiveAccountKey('ann');
  assert.ok(!existsSync(scope.accountPath(SHARED_MEMORY_FILE)));
  await memory.write(entry('a', "Ann's"));
  // Whoever leaves an account saves without waiting.
  scope.beforeAccountKeyChange(() => void memory.write(entry('last', scope.getActiveAccountKey())));

  // The hook still sees "ann" and its write must land in her store before the switch closes it.
  scope.setActiveAccountKey('ben');
  assert.equal(await memory.read(runs, 'a'), null);
  scope.setActiveAccountKey('ann');
  assert.equal((await memory.read(runs, 'a'))?.value, "Ann's");
  assert.equal((await memory.read(runs, 'last'))?.value, 'ann');
  assert.equal(memory.degraded, false);

  scope.setActiveAccountKey('damaged');
  // Nothing has been opened for this account yet, so its folder may not exist.
  mkdirSync(scope.privateRoot(), { recursive: true });
  writeFileSync(scope.accountPath(SHARED_MEMORY_FILE), 'This is no database, but it is long enough to look like one.');
  await memory.write(entry('a', 'kept for now'));
  assert.equal((await memory.read(runs, 'a'))?.value, 'kept for now');
  assert.equal(memory.degraded, true);
  // Two operations, one report: the substitute store stays in use after the first.
  assert.deepEqual(
    told.map(({ from, to, reason }) => ({ from, to, reason })),
    [{ from: 'sqlite', to: 'in-memory', reason: 'file is not a database' }],
  );

  // The next start.
  memory.close();
  // Closing let go of the substitute, so this write opens the path afresh.
  await memory.write(entry('a', 'kept for good'));
  assert.equal(memory.degraded, false);
  assert.ok(readdirSync(scope.privateRoot()).some((name) => name.startsWith(`${SHARED_MEMORY_FILE}.corrupt-`)));
});
