/*
 * Runs whole passes on small device folders and checks where each version of an item ends up and
 * what stays recorded. Several tests chain a sign-in or a failed start with a later start; as each
 * pass gets a new scope, what links them is the files on the device. Locked files are imitated by
 * replacing functions of `fs` for the whole process, so tests that do this must not overlap with
 * others.
 */
import assert from 'node:assert/strict';
import fs, { existsSync, readdirSync, rmSync } from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { fsRetryPolicy } from '../../../base/files/lockRetry.ts';
import { silentLog } from '../../../base/log/log.ts';
import { AccountScope } from '../accountScope.ts';
import { contentOf, emptyDevice, writeFiles } from '../testing/homes.ts';
import { getAccountMigrationStatus, migrateLegacyToAccount, migrateLegacyToAccountAtBoot } from './movePass.ts';
import { PENDING_FILE, readPendingItems } from './pendingItems.ts';

const key = '1111111111111111';
const other = '2222222222222222';
const home = (device: string) => join(device, 'accounts', key);
/**
 * The start time used below, with its colons and dots turned into hyphens as `asidePath` does;
 * both have to change together.
 */
const set = join('legacy-migrated', '2026-01-02T03-04-05-006Z');

/** Gives what the pass answered and the waits that it made. */
async function start(device: string, wait: (milliseconds: number) => void = () => {}) {
  const waits: number[] = [];
  const result = await migrateLegacyToAccountAtBoot(new AccountScope(device), key, '2026-01-02T03:04:05.006Z', {
    log: silentLog,
    // Takes the place of the real sleep: no time passes, and a test can release files at a chosen
    // delay.
    wait: async (milliseconds) => {
      waits.push(milliseconds);
      wait(milliseconds);
    },
  });
  return { ...result, waits };
}

/**
 * The pass at a sign-in has no waits and no copying, so a held item fails at its first attempt.
 */
const signIn = (device: string) =>
  migrateLegacyToAccount(new AccountScope(device), key, '2026-01-02T03:04:05.006Z', silentLog);

const pendingIn = (device: string) => Object.fromEntries(readPendingItems(device, () => {}));

/** Paths below these can't be renamed or removed, as when another program on Windows holds them. */
function holdFiles(context: TestContext): Set<string> {
  const held = new Set<string>();
  const original = { renameSync: fs.renameSync, rmSync: fs.rmSync };
  const policy = { ...fsRetryPolicy };
  const guarded =
    (change: (...args: never[]) => void) =>
    (path: string, ...rest: never[]) => {
      // Only the exact first argument counts: a folder around a held file can still be renamed.
      if (held.has(path)) throw Object.assign(new Error(`EBUSY: ${path}`), { code: 'EBUSY' });
      Reflect.apply(change, fs, [path, ...rest]);
    };
  Object.assign(fs, { renameSync: guarded(original.renameSync), rmSync: guarded(original.rmSync) });
  // Retries on locks run, but without their pauses.
  Object.assign(fsRetryPolicy, { active: true, sleep: () => {} });
  // Named imports of `node:fs` keep the original functions until this call, so the modules under
  // test would not notice the held files.
  syncBuiltinESMExports();
  context.after(() => {
    Object.assign(fs, original);
    Object.assign(fsRetryPolicy, policy);
    syncBuiltinESMExports();
  });
  return held;
}

test('an item that is released during the waits moves without a copy', async (context) => {
  const device = emptyDevice();
  const held = holdFiles(context);
  writeFiles(device, { 'shared-memory.db': 'facts', 'tasks.json': '[]' });
  held.add(join(device, 'shared-memory.db'));
  // The attempts before and after the 200 ms wait fail. The release during the 400 ms wait lets
  // the third succeed, so the loop ends before 800 and copying is never reached. The database
  // therefore comes second in `moved`.
  const { moved, pending, waits } = await start(device, (milliseconds) => milliseconds === 400 && held.clear());
  assert.deepEqual(
    { moved, pending, waits },
    { moved: ['tasks.json', 'shared-memory.db'], pending: [], waits: [200, 400] },
  );
  assert.ok(existsSync(join(home(device), '.account-migrated')));
});

test('an item held during the whole start is copied, and its remnant goes at the next', async (context) => {
  const device = emptyDevice();
  const held = holdFiles(context);
  writeFiles(device, { 'shared-memory.db': 'facts', 'shared-memory.db-wal': 'newest' });
  held.add(join(device, 'shared-memory.db'));
  // Five waits mean that every delay was used up; after them the pass copies the database together
  // with its "-wal" file.
  assert.equal((await start(device)).waits.length, 5);
  assert.equal(contentOf(home(device), 'shared-memory.db'), 'facts');
  assert.equal(contentOf(home(device), 'shared-memory.db-wal'), 'newest');
  // The held main file couldn't be removed after the copy. The record now says that only a remnant
  // is left, so the next start won't take it for data to merge.
  assert.equal(pendingIn(device)['shared-memory.db']?.stage, 'cleanup');
  // Work that goes on in the home after the copy must survive the tidying of the older remnant.
  writeFiles(home(device), { 'shared-memory.db': 'facts and more' });
  held.clear();
  await start(device);
  assert.equal(contentOf(home(device), 'shared-memory.db'), 'facts and more');
  assert.deepEqual(readdirSync(device), ['accounts']);
});

test('what a sign-in could not move replaces what the stores began meanwhile, and keeps that aside', async (context) => {
  const device = emptyDevice();
  const held = holdFiles(context);
  writeFiles(device, { 'tasks.json': 'old', 'roles/a.md': 'old a', 'roles/b.md': 'old b' });
  for (const item of ['tasks.json', 'roles']) held.add(join(device, item));
  // A failure at a sign-in leaves `bootFailures` at 0. That keeps the status empty and lets the
  // device's version win at the next start.
  assert.deepEqual(signIn(device).pending, ['tasks.json', 'roles']);
  assert.deepEqual(getAccountMigrationStatus(new AccountScope(device), key).items, [], 'no start has failed yet');
  writeFiles(home(device), { 'tasks.json': 'new', 'roles/a.md': 'new a', 'roles/c.md': 'new c' });
  held.clear();
  assert.deepEqual((await start(device)).pending, []);
  const contents = ['tasks.json', 'roles/a.md', 'roles/b.md', 'roles/c.md'].map((name) =>
    contentOf(home(device), name),
  );
  // Folders are merged name by name: a.md is replaced, b.md had no rival, and c.md exists only in
  // the home and isn't touched.
  assert.deepEqual(contents, ['old', 'old a', 'old b', 'new c']);
  const aside = join(home(device), set, 'account-before-merge');
  assert.deepEqual([contentOf(aside, 'tasks.json'), contentOf(aside, 'roles/a.md')], ['new', 'new a']);
});

test('once a start has failed on an item, the version that people work with stays', async (context) => {
  const device = emptyDevice();
  const held = holdFiles(context);
  writeFiles(device, { 'roles/a.md': 'old a', 'roles/b.md': 'old b' });
  writeFiles(home(device), { 'roles/a.md': 'new a' });
  // With `bootFailures` at 1 instead of 0 the account's version wins the merge, and the item shows
  // up in the status.
  const waiting = { owner: key, stage: 'pending', since: '2026-01-01T00:00:00.000Z', bootFailures: 1, lastError: 'x' };
  writeFiles(device, { [PENDING_FILE]: { version: 1, items: { roles: waiting } } });
  const scope = new AccountScope(device);
  assert.deepEqual(getAccountMigrationStatus(scope, key), {
    items: ['roles'],
    labels: ['AI 员工'],
    summary: 'AI 员工',
  });
  // b.md is missing in the home, so it must be moved there; being held, it is copied once the
  // waits are over.
  held.add(join(device, 'roles/b.md'));
  await start(device);
  held.clear();
  await start(device);
  assert.equal(contentOf(home(device), 'roles/a.md'), 'new a');
  assert.equal(contentOf(home(device), 'roles/b.md'), 'old b');
  // The device's losing a.md isn't deleted: what remains of the folder goes aside under
  // "from-root".
  assert.equal(contentOf(home(device), set, 'from-root/roles/a.md'), 'old a');
});

test('a list that people had to begin anew gains what the old one holds', async () => {
  const device = emptyDevice();
  // A file where the home should be makes the move fail, though not as a lock, so there are no
  // waits. The failure is counted, and the next start merges in favour of the account.
  writeFiles(device, { 'conversations.json': [{ id: 'old' }], [`accounts/${key}`]: 'in the way' });
  await start(device);
  rmSync(home(device));
  writeFiles(home(device), { 'conversations.json': [{ id: 'new' }] });
  await start(device);
  // The account's elements come first, then what only the device's list holds.
  const both = [{ id: 'new' }, { id: 'old' }];
  assert.deepEqual(JSON.parse(contentOf(home(device), 'conversations.json') ?? ''), both);
});

test('what the account already has and nobody waits for is put away on the device', async () => {
  const device = emptyDevice();
  // Without a record the device's file is put away, not merged. Its name is already taken in the
  // attic, so it gets the current time as a suffix; that is why contents are compared below, not
  // names.
  writeFiles(device, { 'tasks.json': 'device', 'legacy-migrated/tasks.json': 'older' });
  writeFiles(home(device), { 'tasks.json': 'account' });
  await start(device);
  assert.equal(contentOf(home(device), 'tasks.json'), 'account');
  const attic = join(device, 'legacy-migrated');
  assert.deepEqual(
    readdirSync(attic)
      .map((name) => contentOf(attic, name))
      .sort(),
    ['device', 'older'],
  );
});

test("another account's items stay and keep nobody from being done", async () => {
  const device = emptyDevice();
  const waiting = { owner: other, stage: 'pending', since: '', bootFailures: 0, lastError: '' };
  writeFiles(device, { 'tasks.json': 'hers', [PENDING_FILE]: { version: 1, items: { 'tasks.json': waiting } } });
  assert.deepEqual((await start(device)).moved, []);
  assert.equal(contentOf(device, 'tasks.json'), 'hers');
  // An item owned by another account doesn't count as remaining, so this account's flag is
  // written.
  assert.ok(existsSync(join(home(device), '.account-migrated')));
});

test('while the list of waiting items can not be read, nothing moves', async () => {
  const device = emptyDevice();
  // A folder in place of the list makes reading fail while the pass is being set up, before any
  // item is touched. Going on without the list could move what belongs to another account.
  writeFiles(device, { 'tasks.json': 'old', [`${PENDING_FILE}/in-the-way`]: '' });
  await assert.rejects(start(device), { code: 'EISDIR' });
  assert.throws(() => signIn(device), { code: 'EISDIR' });
  assert.equal(contentOf(device, 'tasks.json'), 'old');
});
