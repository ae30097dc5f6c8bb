// The files that come with a question: first whether they can be used, then what stands in them. Every problem is told, not
// only the first one.

import { statSync } from 'node:fs';
import { basename, isAbsolute } from 'node:path';
import { CodedError } from '../../base/codedError.ts';
import { attachmentKindOf } from '../../base/documents/attachmentKinds.ts';
import { userFacingError } from '../../base/errors/userFacing.ts';
import { record, text } from '../../base/loose.ts';
import { t } from '../../base/texts/translate.ts';
import type { ZedevedAttachment } from './prompts.ts';

/**
 * A file that passed the checks: its path is absolute, it was a regular file within its size
 * limit, and its kind is known.
 */
export interface ValidatedAttachment {
  readonly path: string;
  readonly name: string;
  readonly kind: ZedevedAttachment['kind'];
}

/**
 * How the contents are read is left to the caller. Either function may reject: that becomes a
 * failure of the one file and doesn't keep the others from being read.
 */
export interface AttachmentRuntime {
  readonly describeImage: (path: string, prompt: string) => Promise<string>;
  /** `warning`: why there is no text, or not all of it. */
  readonly extractText: (path: string, name: string) => Promise<{ readonly text: string; readonly warning?: string }>;
}

const MAX_ATTACHMENTS = 6;
const MAX_NAME = 200;
const MIB = 1024 * 1024;
const MAX_BYTES = { image: 5 * MIB, document: 30 * MIB };
const DOC_TEXT_LIMIT = 30_000;
/**
 * Shared by all documents of a question, so two that use their full 30,000 characters leave
 * nothing for a third.
 */
const DOC_TEXT_TOTAL = 60_000;
/**
 * Descriptions of images are cut to this without a note, and they take nothing from the documents'
 * total.
 */
const MAX_DESCRIPTION = 4000;
const MAX_REASON = 160;
const IMAGE_PROMPT =
  'Describe this image for somebody who cannot see it and has to answer questions about it: what it shows, every readable text word for word, numbers and tables in full, and how the parts relate. No opinions.';

/**
 * Takes whatever the caller sent. Nothing at all is an empty list. A wrong type or too many files
 * is refused before any file is looked at, while problems of single files are gathered and thrown
 * together.
 */
export function validateZedevedAttachments(raw: unknown): readonly ValidatedAttachment[] {
  if (raw === undefined || raw === null) return [];
  if (!Array.isArray(raw)) {
    const values = { channel: 'ZEDEVED_RUN', key: 'attachments', expectedType: 'array', p0: typeof raw };
    throw new CodedError('INVALID_PAYLOAD', t('{channel}: 字段 "{key}" 应为 {expectedType}，实际为 {p0}', values));
  }
  if (raw.length > MAX_ATTACHMENTS) {
    const values = { p0: MAX_ATTACHMENTS, p1: raw.length };
    throw new CodedError('TOO_MANY_FILES', t('议会附件最多 {p0} 个（当前 {p1} 个），请删减后再开议', values));
  }
  const files = raw.map((item) => {
    const path = text(record(item).path);
    // A name that is missing or blank falls back to the file's own: ' Notes ' becomes "Notes", ''
    // with /x/a.txt becomes "a.txt".
    const name = (text(record(item).name).trim() || basename(path)).slice(0, MAX_NAME);
    const kind = attachmentKindOf(path);
    return { path, name, kind, problem: problemOf(path, kind) };
  });
  const problems = files.flatMap(({ name, problem }) => (problem ? [`${name}: ${problem}`] : []));
  if (problems.length > 0) {
    throw new CodedError('UNUSABLE_FILES', `${t('议会附件不能使用：')}\n${problems.join('\n')}`);
  }
  // A file without a kind has been refused above. The check is there to narrow the type.
  return files.flatMap(({ path, name, kind }) => (kind ? [{ path, name, kind }] : []));
}

/**
 * Tells the first problem of one file. A relative path is refused before the disk is asked, since
 * it would be looked up in the process's working directory, and the kind has to be known before a
 * size limit can be chosen.
 */
function problemOf(path: string, kind: ZedevedAttachment['kind'] | undefined): string | undefined {
  if (!isAbsolute(path)) return t('文件不存在');
  if (!kind) return t('不支持这种文件，可以上传图片或 PDF / Word / Excel / PPT / 文本文档');
  const found = statSync(path, { throwIfNoEntry: false });
  // A folder called "folder.pdf" has a supported kind and exists, but ends here.
  if (!found?.isFile()) return t('文件不存在');
  const limit = MAX_BYTES[kind];
  return found.size > limit ? t('文件过大（上限 {p0} MB）', { p0: limit / MIB }) : undefined;
}

/** `notes` tell people what was left out. */
export async function prepareZedevedAttachments(
  files: readonly ValidatedAttachment[],
  { describeImage, extractText }: AttachmentRuntime,
): Promise<{ readonly attachments: readonly ZedevedAttachment[]; readonly notes: readonly string[] }> {
  const attachments: ZedevedAttachment[] = [];
  const notes: string[] = [];
  const failures: string[] = [];
  let left = DOC_TEXT_TOTAL;
  // One after the other and not in parallel: how much room a document gets depends on what those
  // before it have used, so the order of the files decides who is cut or refused.
  for (const { path, name, kind } of files) {
    if (kind === 'image') {
      const { found, reason } = await read(() => describeImage(path, IMAGE_PROMPT));
      if (found) attachments.push({ name, kind, text: found.slice(0, MAX_DESCRIPTION) });
      else {
        const values = { p0: name, p1: reason || t('没有识别结果') };
        failures.push(
          t('图片 {p0} 没能识别内容（{p1}），议员看不到这张图。请配置支持图片的模型，或去掉这张图', values),
        );
      }
      continue;
    }
    // Kept outside the callback because `read` hands back only the text. It is needed when that
    // text is empty, to say why.
    let warning: string | undefined;
    const { found, reason } = await read(async () => {
      const extracted = await extractText(path, name);
      warning = extracted.warning;
      return extracted.text;
    });
    // With three documents of 40,000 characters the first two get 30,000 each, and the third finds
    // 0 left and fails.
    const room = Math.min(DOC_TEXT_LIMIT, left);
    if (!found) {
      failures.push(t('文档 {p0} 读不出正文：{p1}', { p0: name, p1: warning || reason || t('没有可读文字') }));
    } else if (room <= 0) {
      const values = { p0: name, p1: DOC_TEXT_TOTAL };
      failures.push(t('文档 {p0} 放不下：附件正文合计已到上限 {p1} 字，请减少附件', values));
    } else {
      const isCut = found.length > room;
      left -= Math.min(found.length, room);
      attachments.push({ name, kind, text: found.slice(0, room), ...(isCut && { truncated: true }) });
      if (isCut) {
        const values = { p0: name, p1: found.length, p2: room };
        notes.push(t('文档 {p0} 正文 {p1} 字，超过议会附件上限，只把前 {p2} 字交给议员', values));
      }
    }
  }
  // Thrown only after every file was read, so that the message names them all. One failure refuses
  // the whole set, including files that were read well.
  if (failures.length > 0) throw new CodedError('UNREADABLE_FILES', failures.join('\n'));
  return { attachments, notes };
}

/**
 * Turns a failure into an empty text with a reason, so callers have a single case to test: `found`
 * is empty both when reading failed and when there was nothing to read.
 */
async function read(what: () => Promise<string>): Promise<{ readonly found: string; readonly reason?: string }> {
  try {
    return { found: (await what()).trim() };
  } catch (error) {
    return { found: '', reason: userFacingError(error, '').slice(0, MAX_REASON) };
  }
}
