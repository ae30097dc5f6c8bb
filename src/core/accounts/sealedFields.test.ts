/*
 * Checks how SealedFields stores secrets and opens them again, both with protected storage and
 * with the installation's key alone. Each test builds its instances through `fields`, and a second
 * instance plays the application after a restart. What an instance remembers about secrets it
 * couldn't open comes from its own `decryptStringField` calls, so a test has to decrypt before it
 * looks at that memory.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { localConfigKeyPath } from '../../base/localSeal.ts';
import { silentLog } from '../../base/log/log.ts';
import { isSafeStorageEncEnvelope, SealedFields, type SealingPlace } from './sealedFields.ts';

const emptyFolder = () => mkdtempSync(join(tmpdir(), 'sealed-'));

/** Turns texts around in place of encrypting them. */
const storage = (isAvailable: () => boolean) => ({
  available: isAvailable,
  // The buffer made from the text is new, so turning it around in place harms nobody. `unseal`
  // copies first, since it is handed somebody else's buffer.
  seal: (text: string) => Buffer.from(text).reverse(),
  unseal: (sealed: Buffer) => Buffer.from(sealed).reverse().toString(),
});

/**
 * By default there is no protected storage, so the installation's key does the sealing. Each call
 * without a `folder` gets a new one and with it another key, which is why a bare `fields()` can't
 * open what another instance sealed.
 */
function fields(more: Partial<SealingPlace> = {}) {
  const secrets = storage(() => false);
  return new SealedFields({ folder: emptyFolder(), log: silentLog, platform: 'linux', secrets, ...more });
}

test('a secret opens again on this installation only', () => {
  const folder = emptyFolder();
  const sealed = fields({ folder }).encryptStringField('sk-1', 'key');
  assert.ok(!JSON.stringify(sealed).includes('sk-1'));
  assert.equal(fields({ folder }).decryptStringField(sealed, 'key'), 'sk-1');
  assert.equal(fields().decryptStringField(sealed, 'key'), undefined);
});

test('a secret that could not be opened stays stored until a new one comes', () => {
  let isAvailable = true;
  const place = { secrets: storage(() => isAvailable) };
  const sealed = fields(place).encryptStringField('sk-1', 'key');
  assert.ok(isSafeStorageEncEnvelope(sealed));
  isAvailable = false;
  const restarted = fields(place);
  assert.equal(restarted.decryptStringField(sealed, 'key'), undefined);
  // The failed decryption remembered the envelope under `key`, so an empty value gives it back
  // unchanged instead of wiping it. Another field has nothing remembered and stores the empty
  // text.
  assert.deepEqual(restarted.encryptStringField('', 'key'), sealed);
  assert.equal(restarted.encryptStringField('', 'another'), '');
  restarted.encryptStringField('sk-2', 'key');
  // Sealing `sk-2` dropped the remembered envelope, so from now on an empty value does clear the
  // field.
  assert.equal(restarted.encryptStringField('', 'key'), '');
});

test('macOS never opens the keychain, and names what is left in there', () => {
  // Merely asking whether the storage is available fails the test, so neither sealing nor opening
  // may get that far.
  const mac = fields({ platform: 'darwin', secrets: storage(() => assert.fail('asked the keychain')) });
  assert.equal(mac.decryptStringField({ __enc: 'eA==' }, 'key'), undefined);
  assert.deepEqual(mac.legacyKeychainFields(), ['key']);
  assert.equal(isSafeStorageEncEnvelope(mac.encryptStringField('sk-2', 'key')), false);
  assert.deepEqual(mac.legacyKeychainFields(), []);
});

test('a secret that nothing can seal fails the save', () => {
  const folder = emptyFolder();
  // A folder stands where the key file belongs, so the key can be neither read nor written.
  mkdirSync(localConfigKeyPath(folder));
  assert.throws(() => fields({ folder }).encryptStringField('sk-1', 'key'), { code: 'SECRET_NOT_SEALED' });
  assert.throws(() => fields({ folder }).seal('sk-1'));
});

for (const [stored, opened] of [
  ['from before', 'from before'],
  [undefined, undefined],
  [{ __enc: 5 }, undefined],
] as const) {
  test(`${JSON.stringify(stored)} opens as ${opened}`, () => {
    assert.equal(fields().decryptStringField(stored, 'key'), opened);
  });
}
