/*
 * Checks `openSecrets` from both sides: with no keyring in reach it must say so and refuse to
 * seal, and with a real one sealed text must survive from one process to the next. The second test
 * seals and unseals in separate Node processes inside one private D-Bus session, so they share the
 * keyring and the name file but no memory.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { mkdtempSync, readFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { failWith } from '../failure.ts';
import { openSecrets } from './secrets.ts';

const folder = mkdtempSync(join(tmpdir(), 'secrets-'));

test('without a keyring nothing is sealed here', async () => {
  // The Secret Service is reached over the session bus, so a socket that doesn't exist leaves it
  // out of reach.
  process.env.DBUS_SESSION_BUS_ADDRESS = 'unix:path=/nowhere';
  for (const nameFile of [undefined, join(folder, 'none')]) {
    const secrets = await openSecrets(nameFile, failWith());
    assert.equal(secrets.available(), false);
    assert.throws(() => secrets.seal('x'), { code: 'SECRETS_UNAVAILABLE' });
  }
});

const hasKeyring = () => {
  try {
    execFileSync('sh', ['-c', 'command -v dbus-run-session && command -v gnome-keyring-daemon']);
    return true;
  } catch {
    return false;
  }
};

test('the keyring keeps the key, so that our own files open nothing', { skip: !hasKeyring() }, () => {
  const nameFile = join(folder, 'name');
  const open = `const { openSecrets } = await import(${JSON.stringify(import.meta.resolve('./secrets.ts'))});
    const secrets = await openSecrets(${JSON.stringify(nameFile)}, (code) => new Error(code));`;
  const seal = `${open} console.log(secrets.seal('密钥').toString('base64'));`;
  // Byte 20 lies in the authentication tag, which takes bytes 12 to 27, right after the IV.
  const unseal = `${open} const sealed = Buffer.from(process.env.SEALED.trim(), 'base64');
    console.log(secrets.unseal(sealed));
    sealed[20] ^= 1;
    try { secrets.unseal(sealed) } catch { console.log('changed') }`;
  const script = `printf pw | gnome-keyring-daemon --unlock --components=secrets >/dev/null
    SEALED=$("$NODE" --input-type=module -e "$SEAL") && export SEALED && "$NODE" --input-type=module -e "$UNSEAL"`;
  const env = { ...process.env, HOME: folder, NODE: process.execPath, SEAL: seal, UNSEAL: unseal };
  const said = execFileSync('dbus-run-session', ['--', 'sh', '-c', script], {
    env,
    encoding: 'utf8',
    stdio: ['ignore', 'pipe', 'ignore'],
  });
  assert.equal(said, '密钥\nchanged\n');
  // A UUID has 36 characters; the key itself would take 44 in base64.
  assert.match(readFileSync(nameFile, 'utf8'), /^[\w-]{36}$/);
});
