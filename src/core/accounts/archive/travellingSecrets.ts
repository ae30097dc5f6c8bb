// Secrets in our files are sealed for one installation. On their way to another they are sealed with the archive's own key,
// so they never lie on a disk in the clear.

import { createCipheriv, createDecipheriv, hkdfSync, randomBytes } from 'node:crypto';
import { join } from 'node:path';
import {
  decryptLocalConfigString,
  encryptLocalConfigString,
  isLocalConfigEncEnvelope,
} from '../../../base/localSeal.ts';
import { isRecord } from '../../../base/loose.ts';
import { isSafeStorageEncEnvelope, type SealedFields } from '../sealedFields.ts';

const ALGORITHM = 'aes-256-gcm';
const IV_BYTES = 12;
const TAG_BYTES = 16;
const MEMBER = '__travelling';
/** Longer files are papers of people, and too long for a text. */
export const MAX_BYTES_WITH_SECRETS = 64 * 1024 * 1024;

export interface Seals {
  readonly open: (sealed: unknown) => string | undefined;
  readonly seal: (secret: string) => unknown;
}

/** The agent's program seals what it keeps with a key in its own home. */
export function sealsOf(home: string, way: string, sealedFields: Pick<SealedFields, 'open' | 'seal'>): Seals {
  const agentHome = join(home, 'quorvane-agent');
  if (!way.startsWith('quorvane-agent/')) {
    return { open: (sealed) => sealedFields.open(sealed), seal: (secret) => sealedFields.seal(secret) };
  }
  return {
    open: (sealed) => (isLocalConfigEncEnvelope(sealed) ? openedLocally(sealed, agentHome) : undefined),
    seal: (secret) => encryptLocalConfigString(secret, agentHome),
  };
}

function openedLocally(sealed: Parameters<typeof decryptLocalConfigString>[0], folder: string): string | undefined {
  try {
    return decryptLocalConfigString(sealed, folder);
  } catch {
    return undefined; // nobody can read it here either
  }
}

export const secretsKey = (archiveKey: Buffer): Buffer =>
  Buffer.from(hkdfSync('sha256', archiveKey, '', 'secrets', archiveKey.length));

/** The JSON text with its secrets ready to travel. What nobody can open here goes as it is. */
export function packSecrets(json: string, { open }: Seals, key: Buffer): string {
  if (!json.includes('"__enc')) return json;
  return replaced(json, (value) => {
    if (!isLocalConfigEncEnvelope(value) && !isSafeStorageEncEnvelope(value)) return undefined;
    const secret = open(value);
    if (secret === undefined) return value;
    const iv = randomBytes(IV_BYTES);
    const cipher = createCipheriv(ALGORITHM, key, iv);
    const sealed = Buffer.concat([iv, cipher.update(secret, 'utf8'), cipher.final(), cipher.getAuthTag()]);
    return { [MEMBER]: sealed.toString('base64') };
  });
}

/** The JSON text with its secrets sealed for this installation. Fails when they weren't packed with this key. */
export function unpackSecrets(json: string, { seal }: Seals, key: Buffer): string {
  if (!json.includes(`"${MEMBER}"`)) return json;
  return replaced(json, (value) => {
    const packed = isRecord(value) ? value[MEMBER] : undefined;
    if (typeof packed !== 'string') return undefined;
    const sealed = Buffer.from(packed, 'base64');
    const decipher = createDecipheriv(ALGORITHM, key, sealed.subarray(0, IV_BYTES), { authTagLength: TAG_BYTES });
    decipher.setAuthTag(sealed.subarray(-TAG_BYTES));
    const secret = Buffer.concat([decipher.update(sealed.subarray(IV_BYTES, -TAG_BYTES)), decipher.final()]);
    return seal(secret.toString());
  });
}

/** `by` gives undefined for what stays. Text that is no JSON stays whole. */
function replaced(json: string, by: (value: unknown) => unknown): string {
  let stored: unknown;
  try {
    stored = JSON.parse(json);
  } catch {
    return json;
  }
  return JSON.stringify(stored, (_name, value) => by(value) ?? value);
}
