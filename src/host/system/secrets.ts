// Protected storage: secrets are sealed with a key that the system's keyring keeps for this user, so that nobody can open
// them with our files alone. What lies beside our data is only the name of that key.

import { createCipheriv, createDecipheriv, randomBytes, randomUUID } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import type { Fail } from '../failure.ts';
import { within } from '../within.ts';

/** The keyring may ask the user to unlock it. */
const PATIENCE_MS = 60_000;
const SERVICE = 'Quorvane';
const CIPHER = 'aes-256-gcm';
const KEY_BYTES = 32;
const IV_BYTES = 12;
const TAG_BYTES = 16;

export interface Secrets {
  /** False where the system has no keyring, or none that opens. The other two then fail. */
  available(): boolean;
  seal(text: string): Buffer;
  /** Fails for what was sealed for another user or changed since. */
  unseal(sealed: Buffer): string;
}

/** `nameFile` holds the key's name. Without one there is no storage, nor on macOS, whose keychain asks for a password. */
export async function openSecrets(nameFile: string | undefined, fail: Fail): Promise<Secrets> {
  const isWanted = nameFile !== undefined && process.platform !== 'darwin';
  const key = isWanted ? await within(PATIENCE_MS, keyFromKeyring(nameFile), undefined) : undefined;
  const known = () => {
    if (key) return key;
    throw fail('SECRETS_UNAVAILABLE', process.platform);
  };
  return {
    available: () => key !== undefined,
    seal: (text) => {
      const iv = randomBytes(IV_BYTES);
      const cipher = createCipheriv(CIPHER, known(), iv);
      const sealed = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()]);
      return Buffer.concat([iv, cipher.getAuthTag(), sealed]);
    },
    unseal: (sealed) => {
      const [tagAt, textAt] = [IV_BYTES, IV_BYTES + TAG_BYTES];
      const decipher = createDecipheriv(CIPHER, known(), sealed.subarray(0, tagAt), { authTagLength: TAG_BYTES });
      decipher.setAuthTag(sealed.subarray(tagAt, textAt));
      return Buffer.concat([decipher.update(sealed.subarray(textAt)), decipher.final()]).toString('utf8');
    },
  };
}

/** Undefined unless the keyring really keeps it. */
async function keyFromKeyring(nameFile: string): Promise<Buffer | undefined> {
  const { AsyncEntry } = await import('@napi-rs/keyring');
  const name = existsSync(nameFile) ? readFileSync(nameFile, 'utf8') : randomUUID();
  // The kernel's own keyring would forget it when the computer restarts.
  const entry = new AsyncEntry(SERVICE, name, { linux: { store: 'secret-service' } });
  const read = async () => {
    const key = Buffer.from((await entry.getPassword()) ?? '', 'base64');
    return key.length === KEY_BYTES ? key : undefined;
  };
  const known = await read();
  if (known) return known;
  await entry.setPassword(randomBytes(KEY_BYTES).toString('base64'));
  const key = await read();
  if (key) writeWhole(nameFile, name);
  return key;
}

function writeWhole(file: string, content: string): void {
  mkdirSync(dirname(file), { recursive: true, mode: 0o700 });
  writeFileSync(`${file}.tmp`, content, { mode: 0o600, flush: true });
  renameSync(`${file}.tmp`, file);
}
