/*
 * Runs `resolveAccount` against real temporary folders and checks which account ends up active and
 * what its home then holds. `device` lays out saved sessions with chosen ages, and each test adds
 * the registry entries or files its case needs. The results are read back through the same
 * `AccountScope` that was resolved.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdirSync, mkdtempSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { silentLog } from '../../base/log/log.ts';
import { AccountScope } from '../../core/accounts/accountScope.ts';
import { deriveAccountKey, registryEntryForUser } from '../../core/accounts/userRecord.ts';
import { resolveAccount } from './resolveAccount.ts';

const SESSION = 'auth/service-auth-session.json';
const [ann, ben] = [{ id: 'u1', email: 'ann@example.com', phone: '13800001234' }, { id: 'u2' }];
const keyOf = (user: unknown) => deriveAccountKey(user) ?? '';

function device(sessions: Readonly<Record<string, unknown>> = {}): AccountScope {
  const root = mkdtempSync(join(tmpdir(), 'device-'));
  // The position in the object sets the age: the first session gets the modification time 1000,
  // the second 999, so the one listed first is the newest.
  Object.entries(sessions).forEach(([path, user], age) => {
    const file = join(root, path);
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(file, JSON.stringify({ accessToken: 'token', user }));
    utimesSync(file, 1000 - age, 1000 - age);
  });
  return new AccountScope(root);
}

// The third case has two homes and no registry. Ben's session is listed first and so is the
// newest, which is why his key is expected.
for (const [what, sessions, expected] of [
  ['nobody, before the first sign-in', {}, undefined],
  ['whoever signed in before accounts had homes', { [SESSION]: ann }, keyOf(ann)],
  [
    'the newest session when the registry is gone',
    { [`accounts/${keyOf(ben)}/${SESSION}`]: ben, [`accounts/${keyOf(ann)}/${SESSION}`]: ann },
    keyOf(ben),
  ],
] as const) {
  test(`the application opens for ${what}`, async () => {
    const scope = device(sessions);
    await resolveAccount(scope, silentLog);
    assert.equal(scope.getActiveAccountKey(), expected);
    assert.equal(scope.registry.readRegistry().activeKey, expected);
  });
}

test('an account that the service merged with another opens with the chats of both', async () => {
  // The spread leaves ann's email and phone but ben's id `u2`, so the session in ann's home
  // belongs to a user whose own key is ben's.
  const scope = device({ [`accounts/${keyOf(ann)}/${SESSION}`]: { ...ann, ...ben } });
  scope.registry.setRegistryActive(keyOf(ann), registryEntryForUser(ann, ''));
  mkdirSync(scope.devicePath('accounts', keyOf(ben)));
  writeFileSync(scope.devicePath('accounts', keyOf(ben), 'conversations.json'), '["his"]');
  await resolveAccount(scope, silentLog);
  assert.equal(scope.getActiveAccountKey(), keyOf(ann));
  // The file was written into ben's home; `accountPath` looks in the active one, which is ann's.
  assert.ok(existsSync(scope.accountPath('conversations.json')));
});

test('data from before the first sign-in moves into the home, and the registry names its owner', async () => {
  const scope = device({ [SESSION]: ann });
  writeFileSync(scope.devicePath('conversations.json'), '[]');
  await resolveAccount(scope, silentLog);
  assert.equal(existsSync(scope.accountPath(SESSION)), true);
  const entry = scope.registry.readRegistry().accounts[keyOf(ann)];
  // The name shown is the email, and the phone keeps its first three and last four digits.
  assert.partialDeepStrictEqual(entry, { displayName: 'ann@example.com', maskedIdentity: '138****1234' });
});
