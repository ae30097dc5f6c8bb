// The file in which tasks travel: a first line that says what it is, a line that says how it is sealed, then the package,
// compressed and encrypted. A changed byte is always noticed, and no file makes us hold more than the limits in memory.

import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import { readFile, stat } from 'node:fs/promises';
import { extname, isAbsolute } from 'node:path';
import { promisify } from 'node:util';
import { gunzip, gzip } from 'node:zlib';
import { isRecord, record, text } from '../../../base/loose.ts';
import { type KeyCost, passwordKey } from '../../../base/passwordKey.ts';
import { t } from '../../../base/texts/translate.ts';
import type { SuperTaskPackage } from './package.ts';
import { SuperTaskTransferError } from './transferError.ts';
import { validateSuperTaskPackage } from './validate.ts';

export const QVTASK_EXTENSION = 'qvtask';
/**
 * The line feed belongs to the magic, which makes it 8 bytes long. The digit counts versions of
 * the form: a file that starts with "QVTASK2" and a line feed is reported by parseFile as too new,
 * not as a foreign file.
 */
export const QVTASK_MAGIC = 'QVTASK1\n';
export const QVTASK_MAX_FILE_BYTES = 20 * 1024 * 1024;
/**
 * Bounds the JSON, not the file, because a small gzip body can unpack to something far larger.
 * Export keeps the same bound, so it writes nothing that import would refuse for this reason.
 */
export const QVTASK_MAX_PAYLOAD_BYTES = 64 * 1024 * 1024;
/**
 * Counts the second line without its line feed. The line written with a password is 133 bytes
 * long, and without one 130.
 */
const HEADER_MAX_BYTES = 1024;
/** In characters, as people count them. */
const EXPORT_PASSWORD_MIN = 6;
const EXPORT_PASSWORD_MAX = 128;

const ALG = 'aes-256-gcm';
/**
 * These three lengths count raw bytes, before Base64. parseFile refuses a header whose values
 * decode to any other length.
 */
const SALT_BYTES = 16;
const IV_BYTES = 12;
const TAG_BYTES = 16;
const LINE_FEED = 0x0a;

/** By what a file is sealed with: the application's own key text, or a password. */
const KEY_COSTS = {
  app: { N: 2 ** 14, r: 8, p: 1 },
  scrypt: { N: 2 ** 15, r: 8, p: 1 },
} as const satisfies Readonly<Record<string, KeyCost>>;

/**
 * The name is written into each file but its cost is not, so changing a cost or renaming a key
 * here makes existing files unreadable.
 */
type Kdf = keyof typeof KEY_COSTS;

export interface SealKeys {
  readonly password?: string | undefined;
  /** Seals files without a password: only installations with the same text can read them. */
  readonly appKey: string;
}

interface Header {
  readonly v: 1;
  readonly alg: typeof ALG;
  readonly kdf: Kdf;
  /** In Base64, as the next two. */
  readonly salt: string;
  readonly iv: string;
  readonly tag: string;
}

interface ParsedFile {
  readonly header: Header;
  readonly salt: Buffer;
  readonly iv: Buffer;
  readonly tag: Buffer;
  readonly body: Buffer;
}

const [pack, unpack] = [promisify(gzip), promisify(gunzip)];

/** Nothing for no password. */
export function normalizeExportPassword(password: unknown): string | undefined {
  if (password === undefined || password === null || password === '') return undefined;
  if (typeof password !== 'string') throw new SuperTaskTransferError('bad_export_password', t('密码格式不对'));
  // Spreading counts code points, not UTF-16 units: six emoji of two units each count as 6 and
  // pass, though the string's own length is 12.
  const { length } = [...password];
  if (length >= EXPORT_PASSWORD_MIN && length <= EXPORT_PASSWORD_MAX) return password;
  const limits = { min: EXPORT_PASSWORD_MIN, max: EXPORT_PASSWORD_MAX };
  throw new SuperTaskTransferError('bad_export_password', t('密码要 {min}~{max} 个字符', limits));
}

/**
 * The kdf picks both the secret and its cost. Callers make sure that a password is there before
 * they come with 'scrypt'. NFC has to be applied when sealing and when opening, or an "ä" typed as
 * one code point and as two would give different keys.
 */
function deriveKey(kdf: Kdf, salt: Buffer, { appKey, password = '' }: SealKeys): Promise<Buffer> {
  // The same letters can be typed in two ways.
  return passwordKey(kdf === 'app' ? appKey : password.normalize('NFC'), salt, KEY_COSTS[kdf]);
}

/** Exactly these fields in this order: whatever else stands in a file was put there afterwards. */
const headerLine = ({ v, alg, kdf, salt, iv, tag }: Header) => JSON.stringify({ v, alg, kdf, salt, iv, tag });
/**
 * Leaves out the tag, which exists only once encryption is finished. Sealing and opening must
 * build identical bytes here, so a changed version, kdf, salt or IV makes decryption fail.
 */
const authenticated = ({ v, alg, kdf, salt, iv }: Omit<Header, 'tag'>) =>
  Buffer.from(JSON.stringify({ v, alg, kdf, salt, iv }));

export async function encodeSuperTaskFile(
  superTasks: SuperTaskPackage,
  { appKey, password: given }: { readonly password?: unknown; readonly appKey: string },
): Promise<Buffer> {
  const password = normalizeExportPassword(given);
  // A file sealed with the application's key opens in each installation that has the same text,
  // which is too wide a circle for connector secrets. decodeSuperTaskFile refuses such a file too.
  if (superTasks.connectors?.length && !password) {
    throw new SuperTaskTransferError('bad_export_password', t('同时导出连接器配置（含密钥）时必须设置密码'));
  }
  const json = Buffer.from(JSON.stringify(superTasks));
  if (json.length > QVTASK_MAX_PAYLOAD_BYTES) throw tooLargeToExport();
  const plain = await pack(json);
  // Checked before the key is derived, to spare that work. The check after sealing is still
  // needed: GCM keeps the length, but magic, header and line feed add up to 142 bytes, so a body
  // just under the limit can end above it.
  if (plain.length > QVTASK_MAX_FILE_BYTES) throw tooLargeToExport();
  const file = await sealQvtaskPayload(plain, { appKey, password });
  if (file.length > QVTASK_MAX_FILE_BYTES) throw tooLargeToExport();
  return file;
}

const tooLargeToExport = () => new SuperTaskTransferError('too_large', t('要导出的内容太大（超过 20MB），请分开导出'));

export async function sealQvtaskPayload(plain: Buffer, keys: SealKeys): Promise<Buffer> {
  // Both must be fresh for each file: GCM loses its protection when one key meets the same IV
  // twice. So the same package never gives the same bytes again in practice.
  const [salt, iv] = [randomBytes(SALT_BYTES), randomBytes(IV_BYTES)];
  const kdf = keys.password ? 'scrypt' : 'app';
  const header = { v: 1, alg: ALG, kdf, salt: salt.toString('base64'), iv: iv.toString('base64') } as const;
  const cipher = createCipheriv(ALG, await deriveKey(kdf, salt, keys), iv);
  // The order is fixed by the cipher: the header goes in before the first update, and the tag can
  // be fetched only after final.
  cipher.setAAD(authenticated(header));
  const body = Buffer.concat([cipher.update(plain), cipher.final()]);
  const line = headerLine({ ...header, tag: cipher.getAuthTag().toString('base64') });
  return Buffer.concat([Buffer.from(`${QVTASK_MAGIC}${line}\n`), body]);
}

/**
 * Takes the file apart without any key, so a file can be asked whether it needs a password.
 * Everything returned has the right form, but only decryption shows whether it is unchanged.
 */
export function parseFile(bytes: unknown): ParsedFile {
  if (!(bytes instanceof Uint8Array)) throw notQvtask();
  // A view on the same memory, not a copy. Offset and length matter because the given array may be
  // a window into a larger buffer.
  const file = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  if (file.length > QVTASK_MAX_FILE_BYTES) throw tooLargeToImport();
  // Latin-1 turns each byte into one character, so arbitrary bytes can be compared. Sixteen leave
  // room for version numbers of up to nine digits.
  const start = file.toString('latin1', 0, 16);
  if (!start.startsWith(QVTASK_MAGIC)) throw /^QVTASK\d+\n/.test(start) ? newerVersion() : notQvtask();
  // The search starts behind the magic, which itself ends with a line feed.
  const lineEnd = file.indexOf(LINE_FEED, QVTASK_MAGIC.length);
  if (lineEnd < 0 || lineEnd - QVTASK_MAGIC.length > HEADER_MAX_BYTES) throw incomplete();
  const line = file.subarray(QVTASK_MAGIC.length, lineEnd);
  const given = parsedHeader(line);
  const { v, alg, kdf } = given;
  // Comes before the other fields are judged, since a later version may well use an algorithm or
  // kdf unknown here.
  if (typeof v === 'number' && v > 1) throw newerVersion();
  if (v !== 1 || alg !== ALG || (kdf !== 'app' && kdf !== 'scrypt')) throw incomplete();
  const header: Header = { v, alg, kdf, salt: text(given.salt), iv: text(given.iv), tag: text(given.tag) };
  const [salt, iv, tag] = [header.salt, header.iv, header.tag].map((value) => Buffer.from(value, 'base64'));
  if (salt?.length !== SALT_BYTES || iv?.length !== IV_BYTES || tag?.length !== TAG_BYTES) throw incomplete();
  // Base64 decoding skips characters it doesn't know, and JSON allows spaces, extra fields and
  // repeated names. None of that would reach the authenticated bytes, so the line must equal the
  // one we would write ourselves.
  if (!line.equals(Buffer.from(headerLine(header)))) throw tampered();
  const body = file.subarray(lineEnd + 1);
  if (body.length === 0) throw incomplete();
  return { header, salt, iv, tag, body };
}

function parsedHeader(line: Buffer) {
  try {
    const header: unknown = JSON.parse(line.toString());
    if (isRecord(header)) return record(header);
  } catch {
    // As damaged as one that is no header.
  }
  throw incomplete();
}

export const inspectSuperTaskFile = (bytes: unknown): { readonly needsPassword: boolean } => ({
  needsPassword: parseFile(bytes).header.kdf === 'scrypt',
});

export async function decodeSuperTaskFile(bytes: unknown, keys: SealKeys): Promise<SuperTaskPackage> {
  const file = parseFile(bytes);
  const hasPassword = file.header.kdf === 'scrypt';
  // Asked before any key is derived, so that a password not yet given is told apart from a wrong
  // one.
  if (hasPassword && !keys.password) {
    throw new SuperTaskTransferError('password_required', t('这个文件设了密码，请输入导出时设置的密码'));
  }
  const superTasks = validateSuperTaskPackage(await contentOf(await decrypted(file, keys)));
  // Can be judged only after decryption, as the connectors are inside the sealed body.
  if (!hasPassword && superTasks.connectors) {
    throw new SuperTaskTransferError('invalid', t('没设密码的文件不能附带连接器配置'));
  }
  return superTasks;
}

async function decrypted({ header, salt, iv, tag, body }: ParsedFile, keys: SealKeys): Promise<Buffer> {
  const decipher = createDecipheriv(ALG, await deriveKey(header.kdf, salt, keys), iv, { authTagLength: TAG_BYTES });
  decipher.setAAD(authenticated(header));
  decipher.setAuthTag(tag);
  try {
    // final throws when the tag doesn't fit, and until then nothing decrypted leaves this method.
    return Buffer.concat([decipher.update(body), decipher.final()]);
  } catch {
    // With the application's key there is no password to mistype. With a password, a wrong one and
    // a changed byte look alike, so the message names both.
    if (header.kdf === 'app') throw tampered();
    throw new SuperTaskTransferError('bad_password', t('密码不对，或文件在导出后被改动过'));
  }
}

async function contentOf(packed: Buffer): Promise<unknown> {
  try {
    const json = await unpack(packed, { maxOutputLength: QVTASK_MAX_PAYLOAD_BYTES });
    // Without fatal, broken UTF-8 would silently turn into replacement characters instead of being
    // reported as corrupt.
    return JSON.parse(new TextDecoder('utf-8', { fatal: true }).decode(json));
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ERR_BUFFER_TOO_LARGE') {
      throw new SuperTaskTransferError('too_large', t('文件解开后内容太大，不能导入'));
    }
    throw new SuperTaskTransferError('corrupt', t('文件内容已损坏，没法解开'));
  }
}

/** Nothing but a whole `.qvtask` file is ever read. */
export async function readQvtaskFile(path: string): Promise<Buffer> {
  if (!isAbsolute(path) || extname(path).toLowerCase() !== `.${QVTASK_EXTENSION}`) throw notQvtask();
  const found = await stat(path).catch(() => undefined);
  if (!found?.isFile()) throw new SuperTaskTransferError('corrupt', t('找不到这个文件，或没有权限读取'));
  // Judged by size before reading, so a huge file is never loaded. parseFile measures again, as
  // the file may have grown in between.
  if (found.size > QVTASK_MAX_FILE_BYTES) throw tooLargeToImport();
  return readFile(path);
}

const notQvtask = () => new SuperTaskTransferError('not_qvtask', t('这不是 Quorvane 超级任务文件（.qvtask）'));
const newerVersion = () =>
  new SuperTaskTransferError('unsupported_version', t('这个文件来自更新版本的 Quorvane，请升级后再导入'));
const incomplete = () => new SuperTaskTransferError('corrupt', t('文件不完整或已损坏，没法读取'));
const tampered = () => new SuperTaskTransferError('tampered', t('文件已损坏或在导出后被改动过，不能导入'));
const tooLargeToImport = () => new SuperTaskTransferError('too_large', t('文件太大（超过 20MB），不能导入'));
