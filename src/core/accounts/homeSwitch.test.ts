/*
 * Plays sign-ins, switches and restarts on throwaway device folders and checks that data ends in
 * the home of its own account. signIn runs the switch, useStores writes as the running application
 * would, startAccounts stands for the next start, and assertNothingLost looks at the result. The
 * tests with interruptAt repeat a scenario with the failure one step later each time, on a new
 * device, until no step is left to fail.
 */
import assert from 'node:assert/strict';
import { cpSync, existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { test } from 'node:test';
import { writeFileCoalesced } from '../../base/files/coalescedWrite.ts';
import { silentLog } from '../../base/log/log.ts';
import { AccountScope } from './accountScope.ts';
import { selfHealAccountHomes } from './homeHealing.ts';
import { switchAccountHomeForUser } from './homeSwitch.ts';
import { contentOf, emptyDevice, sessionFile, startAccounts, writeFiles } from './testing/homes.ts';
import { interruptAt } from './testing/interruptions.ts';
import { deriveAccountKey } from './userRecord.ts';

/**
 * The registries written by hand below name '7' as owner of a home, which is this id as text.
 */
const anna = { id: 7, phone: '13812345678', nickname: 'Anna' };
const ben = { id: 8, email: 'ben@example.com' };
/**
 * The key is undefined for a user without a usable identity; the empty string only satisfies the
 * type.
 */
const annasKey = deriveAccountKey(anna) ?? '';
const bensKey = deriveAccountKey(ben) ?? '';

/**
 * onSwitched can be left out where a test doesn't look at who is told.
 */
function signIn(scope: AccountScope, user: unknown, onSwitched: (key: string) => void = () => {}) {
  return switchAccountHomeForUser(scope, user, { log: silentLog, onSwitched });
}

/** A database whose newest row is only in its "-wal" file, as a crash leaves it. */
const crashedDatabase = (() => {
  const folder = emptyDevice();
  const database = new DatabaseSync(join(folder, 'open.db'));
  database.exec('PRAGMA journal_mode=WAL; CREATE TABLE memory (fact TEXT);');
  database.exec("INSERT INTO memory VALUES ('kept')");
  // Copied while the connection is open, because closing the last one moves the rows into the main
  // file and removes the "-wal" file.
  for (const suffix of ['', '-wal', '-shm']) {
    cpSync(join(folder, `open.db${suffix}`), join(folder, `shared-memory.db${suffix}`));
  }
  database.close();
  return folder;
})();

/**
 * Data as it lies in the device folder before anybody has signed in. The install id belongs to the
 * device and has to stay there; the rest has to move.
 */
function deviceBeforeSignIn(): string {
  const device = emptyDevice();
  writeFiles(device, {
    'conversations.json': ['old'],
    'roles/custom/writer.md': 'my writer',
    'quorvane-agent/config.yaml': 'model: x',
    'install-id': 'abcdefgh',
  });
  for (const suffix of ['', '-wal', '-shm']) {
    cpSync(join(crashedDatabase, `shared-memory.db${suffix}`), join(device, `shared-memory.db${suffix}`));
  }
  return device;
}

/** What the stores do in the folder that is theirs now, whatever they find there. */
function useStores(scope: AccountScope): void {
  // Appends to what is there, so the old entry survives only if it was moved before the store
  // wrote. That is why the check later looks for "old" within the file and not for an exact
  // content.
  const conversations = JSON.parse(contentOf(scope.accountPath('conversations.json')) ?? '[]');
  writeFiles(scope.privateRoot(), { 'conversations.json': [...conversations, 'new'], 'roles/custom/index': '' });
  const database = new DatabaseSync(scope.accountPath('shared-memory.db'));
  // Creates an empty database where none has arrived, so the move also has to cope with a new file
  // in the place of the old one.
  database.exec('CREATE TABLE IF NOT EXISTS memory (fact TEXT)');
  database.close();
}

/**
 * `after` names the moment or step in the message of a failing assertion.
 */
function assertNothingLost(scope: AccountScope, after: string): void {
  assert.equal(scope.getActiveAccountKey(), annasKey, after);
  const home = scope.privateRoot();
  assert.match(contentOf(home, 'conversations.json') ?? '', /"old"/, after);
  assert.equal(contentOf(home, 'roles/custom/writer.md'), 'my writer', after);
  assert.equal(contentOf(home, 'quorvane-agent/config.yaml'), 'model: x', after);
  const database = new DatabaseSync(join(home, 'shared-memory.db'));
  // The row was only in the "-wal" file, so it is missing if the database is moved without it.
  assert.equal(database.prepare('SELECT fact FROM memory').get()?.fact, 'kept', after);
  database.close();
  // Neither half-moved files nor their temporary names may remain in the home.
  const leftovers = readdirSync(home).filter((name) => name.includes('.qv-migrating-'));
  assert.deepEqual(leftovers, [], after);
}

test('the first sign-in takes along what was written before it', async () => {
  const device = deviceBeforeSignIn();
  const scope = new AccountScope(device);
  // A store that prepares its folder as soon as it hears of the switch.
  scope.onAccountKeyChange(() => writeFiles(scope.privateRoot(), { 'roles/custom/index': '' }));
  const told: string[] = [];
  assert.deepEqual(
    signIn(scope, anna, (key) => told.push(key)),
    { switched: true, key: annasKey },
  );
  assert.deepEqual(told, [annasKey]);
  assertNothingLost(scope, 'after the sign-in');
  assertNothingLost(await startAccounts(device), 'after a restart');
  // Nothing of the user's data is left at the top of the device folder.
  assert.deepEqual(readdirSync(device).sort(), ['accounts', 'install-id']);
  assert.ok(existsSync(scope.accountPath('.account-migrated')));
});

test('what still waits to be written at the first sign-in comes along', async () => {
  const device = deviceBeforeSignIn();
  const scope = new AccountScope(device);
  // Still pending when the sign-in begins. The sign-in has to get the newest content into the
  // home, and the late write must not bring the old path back.
  const written = writeFileCoalesced(join(device, 'conversations.json'), () => '["newest"]');
  signIn(scope, anna);
  await written;
  assert.equal(contentOf(scope.accountPath('conversations.json')), '["newest"]');
  assert.equal(contentOf(device, 'conversations.json'), undefined);
});

for (const [what, failing, goesOn] of [
  ['is killed', 'fromThere', false],
  ['finds the disk full', 'fromThere', true],
  ['fails once', 'once', true],
] as const) {
  test(`a first sign-in that ${what} at any step loses nothing`, async () => {
    // Has no upper bound: it ends when interruptAt reports that the sign-in had fewer steps than
    // this.
    for (let step = 1; ; step++) {
      const device = deviceBeforeSignIn();
      const scope = new AccountScope(device);
      const wasReached = interruptAt(step, failing, () => signIn(scope, anna));
      if (!wasReached) break;
      // A killed process writes nothing more, so the stores run only where the application goes
      // on.
      if (goesOn) useStores(scope);
      let next = await startAccounts(device);
      // The failure may have come before the account was saved as active. Then the start finds
      // nobody, and the user signs in again and restarts.
      if (!next.getActiveAccountKey()) {
        signIn(next, anna);
        next = await startAccounts(device);
      }
      assertNothingLost(next, `after step ${step}`);
    }
  });
}

test('a second account has a home of its own, and the first finds its own again', () => {
  const scope = new AccountScope(emptyDevice());
  signIn(scope, anna);
  writeFiles(scope.privateRoot(), { 'tasks.json': ['hers'] });
  // The same user again causes no switch.
  assert.deepEqual(signIn(scope, anna), { switched: false, key: annasKey });
  // A record that identifies nobody leaves the active home as it is.
  assert.deepEqual(signIn(scope, {}), { switched: false, key: annasKey });
  assert.deepEqual(signIn(scope, ben), { switched: true, key: bensKey });
  assert.equal(contentOf(scope.accountPath('tasks.json')), undefined);
  signIn(scope, anna);
  assert.equal(contentOf(scope.accountPath('tasks.json')), '["hers"]');
  // The registry holds 13812345678 only in this masked form.
  assert.equal(scope.registry.readRegistry().accounts[annasKey]?.maskedIdentity, '138****5678');
});

test('an id that a number can not hold leads to nobody, since several users would share it', () => {
  // 2 ** 53 + 1 is rounded to 2 ** 53, so two different ids would give one key.
  assert.equal(deriveAccountKey({ id: 2 ** 53 }), undefined);
});

test('the owner of the active home stays there, whatever key the record gives', () => {
  const device = emptyDevice();
  // Differs from the key derived from Anna's record. The match of serverUserId 7 alone keeps her
  // here.
  const home = 'aaaaaaaaaaaaaaaa';
  writeFiles(device, { 'accounts/registry.json': { accounts: { [home]: { serverUserId: '7' } } } });
  const scope = new AccountScope(device);
  scope.setActiveAccountKey(home);
  assert.deepEqual(signIn(scope, anna), { switched: false, key: home });
});

test('an account is switched and the application restarted even if the registry can not be written', () => {
  const scope = new AccountScope(emptyDevice());
  signIn(scope, anna);
  // A folder under the name of the temporary file makes writing the registry fail.
  writeFiles(scope.deviceRoot(), { 'accounts/registry.json.tmp/in-the-way': '' });
  const told: string[] = [];
  assert.throws(() => signIn(scope, ben, (key) => told.push(key)));
  // Although signIn threw, the scope has the new key and the callback was told once.
  assert.deepEqual([scope.getActiveAccountKey(), ...told], [bensKey, bensKey]);
});

test('whatever fails at the first sign-in, its data never goes to the next account', async () => {
  for (let step = 1; ; step++) {
    const device = deviceBeforeSignIn();
    const scope = new AccountScope(device);
    // Only this one step fails, so the sign-in may go on past it and leave part of the data
    // unmoved.
    const wasReached = interruptAt(step, 'once', () => signIn(scope, anna));
    useStores(scope);
    signIn(scope, ben);
    // Ben's home must not take up what Anna's sign-in left behind.
    assert.equal(contentOf(scope.accountPath('conversations.json')), undefined, `after step ${step}`);
    const started = await startAccounts(device);
    assert.deepEqual(
      [started.getActiveAccountKey(), contentOf(started.accountPath('conversations.json'))],
      [bensKey, undefined],
    );
    // What was left is still hers: it has to reach her home when she signs in later.
    signIn(started, anna);
    assertNothingLost(await startAccounts(device), `after step ${step}`);
    // Tested at the end, so the run in which nothing failed is checked too.
    if (!wasReached) break;
  }
});

test('an account that the service merges with another keeps its home', async () => {
  const device = emptyDevice();
  const before = new AccountScope(device);
  signIn(before, anna);
  // The same phone with id 9 in place of 7, as after a merge by the service.
  writeFiles(before.privateRoot(), {
    'tasks.json': ['hers'],
    [sessionFile]: { accessToken: 'x', user: { ...anna, id: 9 } },
  });
  const scope = await startAccounts(device);
  assert.equal(scope.getActiveAccountKey(), annasKey);
  signIn(scope, ben);
  // With the id alone there is no phone to go by, so this finds her home only if the start has
  // recorded the new id.
  signIn(scope, { id: 9 });
  assert.equal(contentOf(scope.accountPath('tasks.json')), '["hers"]');
});

test('a session in the wrong home goes to its own, whatever step fails', async () => {
  for (let step = 1; ; step++) {
    const device = emptyDevice();
    const session = { accessToken: 'sealed', user: ben };
    // Ben's session lies in the home that the registry gives to user 7.
    writeFiles(device, {
      'accounts/registry.json': { activeKey: annasKey, accounts: { [annasKey]: { serverUserId: '7' } } },
      [`accounts/${annasKey}/${sessionFile}`]: session,
    });
    const interrupted = new AccountScope(device);
    interrupted.setActiveAccountKey(annasKey);
    // From this step on nothing succeeds, and the next start has to finish the work.
    const wasReached = interruptAt(step, 'fromThere', () => selfHealAccountHomes(interrupted, silentLog));
    const scope = await startAccounts(device);
    assert.equal(scope.getActiveAccountKey(), bensKey, `after step ${step}`);
    assert.deepEqual(JSON.parse(contentOf(scope.accountPath(sessionFile)) ?? ''), session);
    assert.equal(contentOf(device, 'accounts', annasKey, sessionFile), undefined);
    // Moving the session away must leave the entry of the home's owner untouched.
    assert.equal(scope.registry.readRegistry().accounts[annasKey]?.serverUserId, '7');
    if (!wasReached) break;
  }
});

test('a session saved in its own home is newer than the stray one', async () => {
  const device = emptyDevice();
  writeFiles(device, {
    'accounts/registry.json': { activeKey: annasKey, accounts: { [annasKey]: { serverUserId: '7' } } },
    [`accounts/${annasKey}/${sessionFile}`]: { accessToken: 'stray', user: ben },
    [`accounts/${bensKey}/${sessionFile}`]: { accessToken: 'own', user: ben },
  });
  const scope = await startAccounts(device);
  // The stray session may be dropped but must not overwrite the one already at home.
  assert.match(contentOf(scope.accountPath(sessionFile)) ?? '', /own/);
});

test('a phone leads to the home of its account', () => {
  const device = emptyDevice();
  // There is no registry file here, so the phone has to be found through the saved session.
  writeFiles(device, { [`accounts/${annasKey}/${sessionFile}`]: { user: anna } });
  const { registry } = new AccountScope(device);
  assert.deepEqual(
    ['13812345678 ', '', '1390000'].map((phone) => registry.findAccountKeyByPhone(phone)),
    [annasKey, undefined, undefined],
  );
});
