// Files that come with a message of the first chat panel: they are kept in the account's home, and the message says where.

import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { CodedError } from '../../../base/codedError.ts';
import { messageOf } from '../../../base/errors/messageOf.ts';
import { safeFileName } from '../../../base/files/fileName.ts';
import { resolveWithinRoot } from '../../../base/files/insideRoot.ts';
import type { Log } from '../../../base/log/log.ts';
import { list, record, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { AccountScope } from '../../accounts/accountScope.ts';

const ATTACHMENT_MAX_BYTES = 50 * 1024 * 1024;
const SOURCE = 'attachment';

export interface AttachmentNeeds {
  readonly scope: Pick<AccountScope, 'accountPath'>;
  readonly log: Log;
}

export interface KeptAttachment {
  readonly clientId: string;
  readonly kind: string;
  readonly name: string;
  readonly mimeType: string;
  readonly sizeBytes: number;
  readonly filePath: string;
}

/** What it holds, or how long it is when that is too much: nobody decodes that. */
export function decodeAttachment(dataBase64: string): Buffer | number {
  if (dataBase64.length > Math.ceil((ATTACHMENT_MAX_BYTES * 4) / 3) + 64) return dataBase64.length;
  const bytes = Buffer.from(dataBase64, 'base64');
  return bytes.length > ATTACHMENT_MAX_BYTES ? bytes.length : bytes;
}

/** One that can't be kept is left out and logged: the message goes all the same. */
export function saveAttachments(
  { scope, log }: AttachmentNeeds,
  sessionId: string,
  attachments: unknown,
): readonly KeptAttachment[] {
  const folder = scope.accountPath('attachments', plainName(safeFileName(sessionId, 'session', 64, 128), 'session'));
  return list(attachments).flatMap((entry) => {
    const { clientId, kind, name, mimeType, dataBase64 } = record(entry);
    const facts = { sessionId, name: text(name) };
    const bytes = decodeAttachment(text(dataBase64));
    if (typeof bytes === 'number') {
      log.warn(SOURCE, '附件超过上限被跳过', { ...facts, size: bytes, limit: ATTACHMENT_MAX_BYTES });
      return [];
    }
    const id = plainName(safeFileName(text(clientId), 'att', 48, 96), 'att');
    const filePath = join(folder, `${id}_${safeFileName(text(name), 'attachment')}`);
    try {
      mkdirSync(folder, { recursive: true });
      writeFileSync(filePath, bytes, { mode: 0o600 });
    } catch (error) {
      log.warn(SOURCE, '附件落盘失败', { ...facts, message: messageOf(error) });
      return [];
    }
    const kept = { clientId: text(clientId), kind: text(kind), name: text(name), mimeType: text(mimeType) };
    return [{ ...kept, sizeBytes: bytes.length, filePath }];
  });
}

const plainName = (name: string, otherwise: string) => name.replace(/[^\w-]/g, '_') || otherwise;

export function appendAttachmentsToContent(content: string, saved: readonly KeptAttachment[]): string {
  if (saved.length === 0) return content;
  const lines = saved.map(({ filePath, kind, mimeType, name, sizeBytes }, index) => {
    const isImage = kind === 'image';
    const line = t('  [附件 {p0}] {kindLabel} · {p1} ({p2}, {sizeKb} KB)\n    本地路径：{promptPath}', {
      p0: index + 1,
      kindLabel: isImage ? t('图片') : t('文件'),
      p1: name,
      p2: mimeType,
      sizeKb: (sizeBytes / 1024).toFixed(1),
      promptPath: filePath.replaceAll('\\', '/'),
    });
    return isImage ? line + t('\n    请用 vision_analyze 工具（image_url=本地路径）查看此图片') : line;
  });
  return t('{content}\n\n[用户随消息附带了 {p0} 个附件，图片用 vision_analyze 查看、文件用 read_file 读取]\n{lines}', {
    content,
    p0: saved.length,
    lines: lines.join('\n'),
  });
}

/** As a data address. Only what was kept here is read. */
export function readAttachment({ scope }: Pick<AttachmentNeeds, 'scope'>, filePath: string): string {
  const place = resolveWithinRoot(scope.accountPath('attachments'), filePath);
  if (!place.ok || !place.exists) throw new CodedError('FILE_NOT_FOUND', t('找不到这个文件，它可能已被移动或删除'));
  const bytes = readFileSync(place.realPath);
  return `data:${sniffImageMime(bytes) || 'application/octet-stream'};base64,${bytes.toString('base64')}`;
}

/** The type of a picture by its first bytes; empty for all else. */
export function sniffImageMime(head: Uint8Array): string {
  const begins = (at: number, ...bytes: readonly number[]) => bytes.every((byte, index) => head[at + index] === byte);
  if (begins(0, 137, 80, 78, 71, 13, 10, 26, 10)) return 'image/png';
  if (begins(0, 255, 216, 255)) return 'image/jpeg';
  if (begins(0, 71, 73, 70, 56, 55, 97) || begins(0, 71, 73, 70, 56, 57, 97)) return 'image/gif';
  if (begins(0, 82, 73, 70, 70) && begins(8, 87, 69, 66, 80)) return 'image/webp';
  return begins(0, 66, 77) ? 'image/bmp' : '';
}
