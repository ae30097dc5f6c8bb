// Turns a local file into its text, and says where in the file each piece of it stands. It never fails and never holds up the
// application: a file that can't be read gives a sentence for people, and so does every cut.

import { stat } from 'node:fs/promises';
import { messageOf } from '../../errors/messageOf.ts';
import { t } from '../../texts/translate.ts';
import { docKindOf, type ExtractedDocument, endingOf, type Reading } from './document.ts';
import { readInThread } from './documentThread.ts';

/**
 * Holds for PDF, Office files and .msg. Other kinds are passed on whatever their size.
 */
export const MAX_EXTRACT_BINARY_BYTES = 50 * 1024 * 1024;
const MAX_PDF_PAGES = 80;
const MAX_SHEET_ROWS = 2000;

export interface ExtractOptions {
  readonly maxPdfPages?: number;
  readonly maxSheetRows?: number;
}

export async function extractDocument(
  path: string,
  fileName = path.split(/[/\\]/).at(-1) || path,
  { maxPdfPages, maxSheetRows }: ExtractOptions = {},
): Promise<ExtractedDocument> {
  const kind = docKindOf(fileName);
  // What was read comes last, so its pages and sheets replace the empty lists; a reading without
  // them still gives lists.
  const document = (reading: Reading): ExtractedDocument => ({ fileName, kind, pages: [], sheets: [], ...reading });
  const without = (warning: string, truncated?: true) =>
    document({ text: '', ...(truncated && { truncated }), warning });

  // A missing file and a folder end in the same sentence: a failing `stat` counts as no file.
  const file = await stat(path).catch(() => undefined);
  if (!file?.isFile()) return without(t('附件文件已不在本机'));
  const isOldSlides = endingOf(fileName) === 'ppt';
  // Runs before the question of the kind, yet lets empty files of unknown kinds through to the
  // sentence about their type. Slides in .ppt are the exception.
  if (file.size === 0 && (kind !== 'unsupported' || isOldSlides)) {
    return without(t('「{name}」是空文件（0 字节），没有可读取的内容', { name: fileName }));
  }
  if (isOldSlides) {
    return without(t('这是旧版 .ppt 格式（不是 .pptx）。请用 PowerPoint 另存为「.pptx」后重新上传。'));
  }
  if (kind === 'unsupported') return without(t('这个文件类型暂不支持解析。{p0}', { p0: supportedTypes() }));
  const isBinary = ['pdf', 'xlsx', 'docx', 'pptx'].includes(kind) || endingOf(fileName) === 'msg';
  if (isBinary && file.size > MAX_EXTRACT_BINARY_BYTES) {
    return without(t('文档体积超过 50MB 自动解析上限，请拆分文件后再上传'), true);
  }
  try {
    const limits = {
      maxPdfPages: limitOf(maxPdfPages, MAX_PDF_PAGES),
      maxSheetRows: limitOf(maxSheetRows, MAX_SHEET_ROWS),
    };
    // The `await` matters: without it a failure in the thread would pass by the `catch` and reach
    // the caller as an error.
    return document(await readInThread({ path, kind, ...limits }));
  } catch (error) {
    console.warn('[documentExtractor] 解析异常', fileName, messageOf(error));
    return without(t('这个文件没能解析（可能损坏、加密或格式特殊）。{p0}', { p0: supportedTypes() }));
  }
}

/**
 * Nothing, 0 and NaN mean the usual limit. 2.7 becomes 2, and 0.5 or -5 become 1, so at least one
 * page or row is read.
 */
const limitOf = (wished: number | undefined, usual: number) => Math.max(1, Math.floor(wished || usual));

const supportedTypes = () => t('可以读取：PDF、Word、Excel、PowerPoint、CSV、邮件、JSON、文本和网页文件。');
