// The file in which an account's data travels: what it is, a readable header, then a compressed tar sealed with AES-256-GCM
// under the migration key. A changed byte is noticed at the latest at its end.

import {
  type CipherGCM,
  createCipheriv,
  createDecipheriv,
  type DecipherGCM,
  randomBytes,
  randomInt,
} from 'node:crypto';
import { type FileHandle, open } from 'node:fs/promises';
import { CodedError } from '../../../base/codedError.ts';
import { sha256Hex } from '../../../base/digest.ts';
import { list, number, record, text } from '../../../base/loose.ts';
import { type KeyCost, passwordKey } from '../../../base/passwordKey.ts';
import { t } from '../../../base/texts/translate.ts';

const ALGORITHM = 'aes-256-gcm';
const MAGIC = 'QVDM1';
const START_BYTES = MAGIC.length + 4;
const MAX_HEADER_BYTES = 2 ** 20;
const SALT_BYTES = 16;
const IV_BYTES = 12;
const TAG_BYTES = 16;
/** Files that were written before must stay readable. */
const SALT_PREFIX = 'vestrain-bundles-exports-v9';
const KEY_COST: KeyCost = { N: 2 ** 15, r: 8, p: 1 };

/** Without those that look alike. */
const KEY_LETTERS = 'ABCDEFGHJKLMNPQRSTUVWXYZ23456789';
const KEY_GROUPS = 6;
const GROUP_LETTERS = 4;

export interface ArchiveHeader {
  readonly v: 1;
  /** ISO time. */
  readonly createdAt: string;
  readonly appVersion: string;
  /** "account": only whoever exported it can open it. */
  readonly binding: 'account' | 'none';
  readonly accountIdHash?: string;
  readonly kdf: KeyCost & { readonly saltRand: string };
  readonly iv: string;
  readonly categories: readonly string[];
}

export interface Archive {
  readonly header: ArchiveHeader;
  /** Where the sealed part begins and ends; the tag follows. */
  readonly dataStart: number;
  readonly dataEnd: number;
  readonly tag: Buffer;
}

/** What people write down: 120 random bits. */
export function newMigrationKey(): string {
  const group = () => Array.from({ length: GROUP_LETTERS }, () => KEY_LETTERS[randomInt(KEY_LETTERS.length)]).join('');
  return Array.from({ length: KEY_GROUPS }, group).join('-');
}

/** Capitals, blanks and dashes don't matter. */
const asMeant = (typed: string) =>
  typed
    .normalize('NFKC')
    .toUpperCase()
    .replace(/[^A-Z0-9]/g, '');

export const accountIdHash = (accountId: string): string => sha256Hex(accountId);

/** An empty account id for a file that anybody with its migration key may open. */
export function archiveKey({ binding, kdf }: ArchiveHeader, migrationKey: string, accountId: string): Promise<Buffer> {
  const bound = binding === 'account' ? accountId : '';
  const salt = Buffer.concat([Buffer.from(`${SALT_PREFIX}|${bound}|`), Buffer.from(kdf.saltRand, 'base64')]);
  return passwordKey(asMeant(migrationKey), salt, kdf);
}

export function newArchiveHeader(
  accountId: string,
  { appVersion, categories }: Pick<ArchiveHeader, 'appVersion' | 'categories'>,
): ArchiveHeader {
  return {
    v: 1,
    createdAt: new Date().toISOString(),
    appVersion,
    ...(accountId ? { binding: 'account', accountIdHash: accountIdHash(accountId) } : { binding: 'none' }),
    kdf: { saltRand: randomBytes(SALT_BYTES).toString('base64'), ...KEY_COST },
    iv: randomBytes(IV_BYTES).toString('base64'),
    categories,
  };
}

/** What the file begins with. */
export function headerBytes(header: ArchiveHeader): Buffer {
  const json = Buffer.from(JSON.stringify(header));
  const length = Buffer.alloc(4);
  length.writeUInt32BE(json.length);
  return Buffer.concat([Buffer.from(MAGIC), length, json]);
}

/** Its tag is the file's end. */
export const sealingStream = ({ iv }: ArchiveHeader, key: Buffer): CipherGCM =>
  createCipheriv(ALGORITHM, key, Buffer.from(iv, 'base64'));

/** Fails at its end when the key is wrong or a byte was changed. */
export const openingStream = ({ header: { iv }, tag }: Archive, key: Buffer): DecipherGCM =>
  createDecipheriv(ALGORITHM, key, Buffer.from(iv, 'base64'), { authTagLength: TAG_BYTES }).setAuthTag(tag);

/** Refuses what is no such file, before any key is made. */
export async function readArchive(path: string): Promise<Archive> {
  const file = await open(path);
  try {
    const start = await readAt(file, 0, START_BYTES);
    if (start.toString('latin1', 0, MAGIC.length) !== MAGIC) {
      throw new CodedError('NOT_QVDM', t('这不是 Quorvane 数据备份文件（.qvbk）'));
    }
    const headerLength = start.length === START_BYTES ? start.readUInt32BE(MAGIC.length) : 0;
    if (headerLength === 0 || headerLength > MAX_HEADER_BYTES) throw badHeader();
    const dataStart = START_BYTES + headerLength;
    const dataEnd = (await file.stat()).size - TAG_BYTES;
    if (dataEnd <= dataStart) throw badHeader();
    const header = parseHeader(await readAt(file, START_BYTES, headerLength));
    return { header, dataStart, dataEnd, tag: await readAt(file, dataEnd, TAG_BYTES) };
  } finally {
    await file.close();
  }
}

async function readAt(file: FileHandle, position: number, length: number): Promise<Buffer> {
  const { buffer, bytesRead } = await file.read(Buffer.alloc(length), 0, length, position);
  return buffer.subarray(0, bytesRead);
}

const badHeader = () => new CodedError('BAD_HEADER', t('备份文件损坏或格式不支持'));

function parseHeader(json: Buffer): ArchiveHeader {
  const stored = record(parsed(json));
  const kdf = record(stored.kdf);
  const [N, r, p] = [number(kdf.N), number(kdf.r), number(kdf.p)];
  // A higher cost would only keep the application from answering.
  const isCostSound = isWithin(Math.log2(N), 10, 17) && isWithin(r, 1, 16) && isWithin(p, 1, 4);
  const { iv, binding } = stored;
  const isIvSound = Buffer.from(text(iv), 'base64').length === IV_BYTES;
  if (stored.v !== 1 || !isIvSound || !text(kdf.saltRand) || !isCostSound) throw badHeader();
  return {
    v: 1,
    createdAt: text(stored.createdAt),
    appVersion: text(stored.appVersion),
    binding: binding === 'account' ? binding : 'none',
    accountIdHash: text(stored.accountIdHash),
    kdf: { saltRand: text(kdf.saltRand), N, r, p },
    iv: text(iv),
    categories: list(stored.categories).filter((category) => typeof category === 'string'),
  };
}

function parsed(json: Buffer): unknown {
  try {
    return JSON.parse(json.toString());
  } catch {
    throw badHeader();
  }
}

const isWithin = (value: number, least: number, most: number) =>
  Number.isInteger(value) && value >= least && value <= most;
