// Reads the files that a message names, and puts their texts behind it, within what a model can be given. What can't be read
// stays named by its path, so that employees can read it in parts; people are told why.

import { existsSync } from 'node:fs';
import { readFile, stat } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { BoundedMap } from '../../../base/boundedMap.ts';
import { sha256Hex } from '../../../base/digest.ts';
import { attachmentHeading } from '../../../base/documents/attachedText.ts';
import { endingOf } from '../../../base/documents/extract/document.ts';
import { extractDocument } from '../../../base/documents/extract/extract.ts';
import { fileText } from '../../../base/documents/fileText.ts';
import { writeFileAtomicSync } from '../../../base/files/atomicWrite.ts';
import { safeFileName } from '../../../base/files/fileName.ts';
import { t } from '../../../base/texts/translate.ts';
import { withoutAttachments } from '../../../bridge/vocabulary/attachments.ts';
import { inputSpillDir } from './inputFiles.ts';

/**
 * The ending alone decides how a file is read. One that is in neither set gets no text, no warning
 * and no reason.
 */
const TEXT_EXTS = new Set([
  ...['md', 'markdown', 'txt', 'text', 'csv', 'tsv', 'json', 'log', 'xml', 'yaml', 'yml', 'html', 'htm'],
]);
const DOC_EXTS = new Set(['pdf', 'docx', 'doc', 'xlsx', 'xls', 'pptx', 'ppt']);
const MEBIBYTE = 1024 * 1024;
/**
 * Both limits count in MiB and include the limit itself. They are compared with the size on disk,
 * before anything is loaded.
 */
const MAX_TEXT_ATTACHMENT_MB = 10;
const MAX_DOC_ATTACHMENT_MB = 50;
/** Of all files of a message together. */
const MAX_TOTAL_ATTACHMENT_CHARS = 12_000_000;
const LIMITS = { maxPdfPages: 500, maxSheetRows: 10_000 };
/**
 * Counted without whitespace. Below this a document is treated as having no text.
 */
const MIN_READABLE_CHARS = 20;

/**
 * The members are independent. A missing file has only a `reason`, an unsupported ending has
 * nothing at all, and a document that was cut can have a text and a warning together.
 */
export interface AttachmentOutcome {
  /** Absent when there is nothing to read. */
  readonly text?: string;
  /** For people. */
  readonly warning?: string;
  /** Why there is no text, in a few words. */
  readonly reason?: string;
  /**
   * Set by the extractor's limits. The cut for the total of a message is made later, in
   * `readFiles`.
   */
  readonly truncated?: boolean;
  /** Of a PDF. */
  readonly totalPages?: number;
}

export interface AttachmentTexts {
  /** The message, with the texts behind it. */
  readonly text: string;
  /** Names of the files without a text. */
  readonly unread: readonly string[];
  readonly warnings?: readonly string[];
}

interface ReadFiles extends Omit<AttachmentTexts, 'text'> {
  readonly documents: readonly { readonly name: string; readonly text: string; readonly isCut: boolean }[];
}

/**
 * The message stays unchanged in front, and each text follows as a fenced block after a blank
 * line. `rest` brings `unread`, and `warnings` only if there are some.
 */
export async function readAttachmentTexts(message: string): Promise<AttachmentTexts> {
  const { documents, ...rest } = await readFiles(message);
  const blocks = documents.map(({ name, text, isCut }) => {
    const heading = attachmentHeading(name, isCut ? t('（已按上限截断）') : '');
    return `${heading}\n\`\`\`\n${text}\n\`\`\``;
  });
  return { text: [message, ...blocks].join('\n\n'), ...rest };
}

/** The texts of the files that a message names, each by itself. */
export const attachedDocuments = async (message: string) => (await readFiles(message)).documents;

/**
 * Reads one file after the other, in the order of the message, because what a file may take
 * depends on what those before it have used.
 */
async function readFiles(message: string): Promise<ReadFiles> {
  const documents: { name: string; text: string; isCut: boolean }[] = [];
  const unread: string[] = [];
  const warnings = new Set<string>();
  const tooMuch = t('多份附件总文本量超过单次自动载入上限，其余文件保留本地路径交给 AI 按需分段读取。');
  let left = MAX_TOTAL_ATTACHMENT_CHARS;
  for (const { name, path } of withoutAttachments(message).attachments) {
    // Once the total is used up, later files aren't even opened. They are named as unread, and the
    // set keeps the sentence once however many there are.
    if (left <= 0) {
      warnings.add(tooMuch);
      unread.push(name);
      continue;
    }
    // A read that throws counts as a file without text, so one broken file can't cost the message
    // its others.
    const { text = '', warning, truncated = false } = await readOne(path, name).catch((): AttachmentOutcome => ({}));
    if (warning) warnings.add(warning);
    // Text of nothing but whitespace counts as unread and uses up nothing.
    if (text.trim() === '') {
      unread.push(name);
      continue;
    }
    // The file that crosses the limit is kept in part. One that fits exactly isn't cut, and the
    // warning then comes only if another file follows.
    if (text.length > left) warnings.add(tooMuch);
    documents.push({ name, text: text.slice(0, left), isCut: truncated || text.length > left });
    // Takes off the full length, not the part that was kept, so `left` can go below zero: two
    // texts of 8,000,000 leave 4,000,000 and then -4,000,000, which ends the loading.
    left -= text.length;
  }
  return { documents, unread, ...(warnings.size > 0 && { warnings: [...warnings] }) };
}

/**
 * Outcomes of documents only, since extraction is the costly step. Text files are read anew each
 * time.
 */
const known = new BoundedMap<string, AttachmentOutcome>(24);

/**
 * Goes from cheap checks to costly ones: existence, kind, size and ending come before any content
 * is read. Expected obstacles are returned as outcomes, while a failing read or extraction rejects
 * and is left to the caller.
 */
export async function readOne(path: string, name = basename(path)): Promise<AttachmentOutcome> {
  const file = await stat(path).catch(() => undefined);
  if (!file) return { reason: t('文件不存在或无权限读取') };
  if (!file.isFile()) return { reason: t('不是有效文件') };
  if (file.size === 0) {
    return { warning: t('附件「{name}」是空文件（0 字节），没有可读取的内容。', { name }), reason: t('空文件') };
  }
  const size = `${(file.size / MEBIBYTE).toFixed(1)} MB`;
  const ending = endingOf(path);
  if (TEXT_EXTS.has(ending)) {
    if (file.size <= MAX_TEXT_ATTACHMENT_MB * MEBIBYTE) {
      return { text: fileText(await readFile(path)) };
    }
    const warning = t(
      '文本附件「{name}」体积较大（{size}，超过 {limit}MB 自动内联上限），已保留本地路径交给 AI 按行分段读取。',
      { name, size, limit: MAX_TEXT_ATTACHMENT_MB },
    );
    return { warning, reason: t('超过自动解析体积上限') };
  }
  if (!DOC_EXTS.has(ending)) return {};
  if (file.size > MAX_DOC_ATTACHMENT_MB * MEBIBYTE) {
    const warning = t(
      '文档附件「{name}」体积过大（{size}，超过 {limit}MB 自动解析上限），已超出自动提取能力；建议拆分文件后再发送。',
      { name, size, limit: MAX_DOC_ATTACHMENT_MB },
    );
    return { warning, reason: t('超过自动解析体积上限') };
  }
  // Size and modification time are part of the key, so a file that was edited is extracted again.
  const key = [path, file.size, file.mtimeMs].join('|');
  const outcome = known.get(key) ?? (await readDocument(path, name));
  // Reached only when the extraction didn't throw, so a failure isn't remembered and the next call
  // tries again. An outcome without text is remembered.
  if (!known.has(key)) known.set(key, outcome);
  return outcome;
}

async function readDocument(path: string, name: string): Promise<AttachmentOutcome> {
  const { kind, pages, text, truncated, warning: detail, totalPages } = await extractDocument(path, undefined, LIMITS);
  // The `text` of a PDF carries a mark such as "[第 1 页]" for its pages. Five blank pages would
  // have 25 characters of marks alone and pass for readable, so the bare page texts are counted.
  const body = kind === 'pdf' ? pages.map((page) => page.text).join('') : text;
  if (body.replace(/\s+/g, '').length < MIN_READABLE_CHARS) {
    const reason = detail ?? t('未提取到可读文字（可能是扫描件、加密文件或格式不受支持）');
    return { warning: t('附件「{name}」无法自动提取文字：{detail}', { name, detail: reason }), reason };
  }
  // People are warned of a cut only if the extractor says what was cut. Without that, `truncated`
  // is still passed on.
  const isIncomplete = truncated && detail;
  const warning =
    isIncomplete &&
    t(
      '附件「{name}」超出单次自动解析上限（{detail}），已提取可解析部分，超出部分未包含；如需处理完整文档请拆分后分批发送。',
      { name, detail },
    );
  // The marked text is returned, not `body`, so that pages can be told apart. Members without a
  // value are left out.
  return { text, ...(warning && { warning }), ...(truncated && { truncated }), ...(totalPages && { totalPages }) };
}

/** Keeps a long text for a later step. The same text has the same file. Nothing when that fails. */
export function spillExtractedText(workFolder: string, name: string, text: string, scope?: string): string | undefined {
  try {
    const stem = safeFileName(name).replace(/\.[^.]*$/, '');
    // The hash of the text tells apart different texts under one name. "report: 1.pdf" gives
    // "att-report_ 1-", twelve hex digits and ".txt".
    const path = join(inputSpillDir(workFolder, scope), `att-${stem}-${sha256Hex(text).slice(0, 12)}.txt`);
    // A file that exists is taken as complete without looking into it. That holds because it is
    // written atomically: a half-written one would be handed out from then on.
    if (!existsSync(path)) writeFileAtomicSync(path, text, { fsync: false });
    return path;
  } catch {
    return undefined;
  }
}
