// Seals secrets in our own files with AES-256-GCM, under a key that each installation makes for itself. Without the key
// nothing sealed before can be opened again, so only one that is damaged is ever set aside for a new one.

import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import {
  chmodSync,
  closeSync,
  fsyncSync,
  linkSync,
  mkdirSync,
  openSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { quarantineCorruptFile } from './files/jsonFile.ts';
import { retryOnLock } from './files/lockRetry.ts';
import { record } from './loose.ts';
import { t } from './texts/translate.ts';

const KEY_BYTES = 32;
const IV_BYTES = 12;
const TAG_BYTES = 16;
const OWNER_ONLY = 0o600;

/** All three are base64. */
export interface LocalConfigEnvelope {
  readonly __encLocal: 1;
  readonly iv: string;
  readonly tag: string;
  readonly data: string;
}

export const localConfigKeyPath = (folder: string): string => join(folder, 'local-config-crypto-v1.key');

export function isLocalConfigEncEnvelope(value: unknown): value is LocalConfigEnvelope {
  const { __encLocal, iv, tag, data } = record(value);
  return __encLocal === 1 && [iv, tag, data].every((field) => typeof field === 'string');
}

export function encryptLocalConfigString(plain: string, folder: string): LocalConfigEnvelope {
  const iv = randomBytes(IV_BYTES);
  const cipher = createCipheriv('aes-256-gcm', loadOrCreateLocalConfigKey(folder), iv);
  const sealed = Buffer.concat([cipher.update(plain, 'utf8'), cipher.final()]);
  return {
    __encLocal: 1,
    iv: iv.toString('base64'),
    tag: cipher.getAuthTag().toString('base64'),
    data: sealed.toString('base64'),
  };
}

/** Fails when the envelope was changed or sealed under another key. */
export function decryptLocalConfigString(envelope: LocalConfigEnvelope, folder: string): string {
  const key = loadOrCreateLocalConfigKey(folder);
  const [iv, tag, sealed] = [envelope.iv, envelope.tag, envelope.data].map((field) => Buffer.from(field, 'base64'));
  if (iv?.length !== IV_BYTES || tag?.length !== TAG_BYTES || !sealed) throw new Error(t('本地配置密文格式无效'));
  const decipher = createDecipheriv('aes-256-gcm', key, iv).setAuthTag(tag);
  return Buffer.concat([decipher.update(sealed), decipher.final()]).toString('utf8');
}

export function loadOrCreateLocalConfigKey(folder: string): Buffer {
  mkdirSync(folder, { recursive: true });
  const path = localConfigKeyPath(folder);
  return readKey(path) ?? createKey(path);
}

/** Nothing when there is none that can be used. */
function readKey(keyPath: string): Buffer | undefined {
  let key: Buffer;
  try {
    key = retryOnLock(() => readFileSync(keyPath));
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return undefined;
    throw error;
  }
  if (key.length !== KEY_BYTES) {
    const values = { keyPath, p0: key.length, KEY_BYTES };
    const damage = t('本地配置密钥长度异常：{keyPath}（实际 {p0} 字节，要求 {KEY_BYTES} 字节）', values);
    const warn = (warning: string) => process.emitWarning(warning, 'LocalSealWarning');
    if (quarantineCorruptFile(keyPath, damage, warn) === undefined) throw new Error(damage);
    return undefined;
  }
  if (process.platform !== 'win32') chmodSync(keyPath, OWNER_ONLY);
  return key;
}

/** The key appears whole or not at all, and whoever comes second takes the first one's. */
function createKey(path: string): Buffer {
  const key = randomBytes(KEY_BYTES);
  const temporary = `${path}.tmp-${process.pid}-${randomBytes(4).toString('hex')}`;
  try {
    writeFlushed(temporary, key);
    try {
      linkSync(temporary, path);
    } catch (error) {
      // Some network and USB drives know no links.
      if (codeOf(error) !== 'EEXIST') writeFlushed(path, key);
    }
  } catch (error) {
    if (codeOf(error) !== 'EEXIST') throw error;
  } finally {
    rmSync(temporary, { force: true });
  }
  return readKey(path) ?? key;
}

function writeFlushed(path: string, content: Buffer): void {
  const file = openSync(path, 'wx', OWNER_ONLY);
  try {
    writeFileSync(file, content);
    fsyncSync(file);
  } finally {
    closeSync(file);
  }
}

const codeOf = (error: unknown) => (error as NodeJS.ErrnoException).code;
