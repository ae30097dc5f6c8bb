/*
 * Runs ConnectorSecretStore on a real file in a temporary device folder. Opening a second store on
 * the same device plays a restart, since the two share nothing but the disk. The tests then look
 * at the file itself, at odd names, at another account and at a damaged entry.
 */
import assert from 'node:assert/strict';
import { readFileSync, writeFileSync } from 'node:fs';
import { test } from 'node:test';
import { silentLog } from '../../base/log/log.ts';
import { AccountScope } from './accountScope.ts';
import { SealedFields } from './sealedFields.ts';
import { ConnectorSecretStore } from './secretStore.ts';
import { emptyDevice } from './testing/homes.ts';

const noKeychain = { available: () => false, seal: () => Buffer.alloc(0), unseal: () => '' };

function openStore(device = emptyDevice()) {
  const scope = new AccountScope(device);
  // The account key decides in which home the file lies, so it is set before the store is used.
  scope.setActiveAccountKey('0123456789abcdef');
  const sealedFields = new SealedFields({ folder: device, secrets: noKeychain, log: silentLog });
  return { device, scope, store: new ConnectorSecretStore(scope, 'connectors/secrets.json', sealedFields) };
}

test('secrets are back after a restart, sealed on disk, and never in another account', () => {
  const { device, scope, store } = openStore();
  store.set('crm.token', 'hunter2');
  // This name would set the prototype in a plain assignment. The store writes it as a computed
  // key, which makes it an ordinary entry.
  store.set('__proto__', 'odd');
  store.set('mail', 'hunter3');
  assert.doesNotMatch(readFileSync(scope.accountPath('connectors/secrets.json'), 'utf8'), /hunter/);

  const next = openStore(device);
  // Names that aren't stored are passed over, and `mail` still goes.
  next.store.delete('mail', 'unknown');
  assert.deepEqual(next.store.refs(), ['crm.token', '__proto__']);
  assert.deepEqual(
    ['crm.token', '__proto__', 'mail', 'toString'].map((ref) => next.store.get(ref)),
    ['hunter2', 'odd', undefined, undefined],
  );
  // The store looks up its file through the scope, so the same instance turns to the other
  // account's home.
  next.scope.setActiveAccountKey('fedcba9876543210');
  assert.equal(next.store.get('crm.token'), undefined);
});

test('a secret that was tampered with reads as none, and the others stay', () => {
  const { device, scope, store } = openStore();
  store.set('a', 'one');
  store.set('b', 'two');
  const path = scope.accountPath('connectors/secrets.json');
  const stored = JSON.parse(readFileSync(path, 'utf8'));
  // Puts b's authentication tag on a's sealed text, so a no longer passes the check when it is
  // opened. Each value is sealed by itself, which leaves b readable.
  writeFileSync(path, JSON.stringify({ ...stored, a: { ...stored.a, tag: stored.b.tag } }));
  const next = openStore(device).store;
  assert.deepEqual([next.get('a'), next.get('b')], [undefined, 'two']);
});
