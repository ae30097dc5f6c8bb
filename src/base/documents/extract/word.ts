// The text of Word documents: paragraphs as lines, with the marks of Markdown before headings and points of lists, without what
// was deleted, field codes and the copies of text boxes that are kept for old programs.

import { messageOf } from '../../errors/messageOf.ts';
import { t } from '../../texts/translate.ts';
import { MAX_EXTRACTED_TEXT_CHARS, type Reading } from './document.ts';
import { isEncryptedOffice, isOldOffice } from './officeContainer.ts';
import { headingStyles, valueIn } from './wordStyles.ts';
import { xmlPieces } from './xml.ts';
import { ZipParts } from './zipParts.ts';

const MAX_ZIP_ENTRY_BYTES = 32 * 1024 * 1024;
/** Word on the web gives it a number. */
const BODY = /^word\/document\d*\.xml$/;

const STYLES = 'word/styles.xml';

export function extractDocx(bytes: Buffer): Reading {
  try {
    const parts = new ZipParts(bytes);
    const body = parts.names.find((name) => BODY.test(name)) ?? '';
    if ((parts.sizeOf(body) ?? 0) > MAX_ZIP_ENTRY_BYTES) {
      return {
        text: '',
        truncated: true,
        warning: t('这份 Word 文档解压后的正文过大（超过 32MB），为防止内存溢出未自动展开，请拆分后再上传'),
      };
    }
    const styles = (parts.sizeOf(STYLES) ?? 0) <= MAX_ZIP_ENTRY_BYTES ? parts.text(STYLES) : '';
    const text = bodyText(parts.text(body), headingStyles(styles));
    if (!text) {
      return {
        text,
        warning: t('这个 .docx 里没有正文（word/document.xml）；若原文件是旧版 .doc，请用 Word 另存为 .docx 后重试'),
      };
    }
    if (text.length <= MAX_EXTRACTED_TEXT_CHARS) {
      return { text, warning: t('Word 文档没有稳定页码，抽取结果只能锚到文件级，不能定位到页') };
    }
    return {
      text: text.slice(0, MAX_EXTRACTED_TEXT_CHARS),
      truncated: true,
      warning: t('Word 文档正文超过单次抽取上限，已截取前部分内容，建议拆分后分批处理'),
    };
  } catch (error) {
    return { text: '', warning: whyNotRead(bytes, error) };
  }
}

function whyNotRead(bytes: Buffer, error: unknown): string {
  if (isEncryptedOffice(bytes)) return t('这份 Word 文档设了打开密码，需先去掉密码保护再上传。');
  if (isOldOffice(bytes)) return t('这是旧版 .doc 格式（不是 .docx）。请用 Word 另存为「.docx」后重新上传。');
  if (bytes.toString('latin1', 0, 2) !== 'PK') return t('这个文件不是有效的 Word 文档（扩展名可能被改过）。');
  console.warn('[documentExtractor] docx 解析异常', messageOf(error));
  return t('这份 Word 文档解析失败（可能损坏或格式特殊），请另存为标准 .docx 后重试。');
}

/** For old programs, and where a text was moved away. */
const COPIES = new Set(['Fallback', 'moveFrom']);
const BREAKS: Readonly<Record<string, string>> = { br: '\n', cr: '\n', tab: '\t', noBreakHyphen: '-' };

/** A row of a table is a line, with a tab between its cells: empty ones would be missed otherwise. */
function bodyText(xml: string, headings: ReadonlyMap<string, number>): string {
  const kept: string[] = [];
  let rowBegins = false;
  let cellBegins = false;
  let isText = false;
  let copies = 0;
  let cells = 0;
  let isMarked = false;
  /** Properties from before a tracked change. */
  let isFormer = false;
  for (const piece of xmlPieces(xml)) {
    if ('text' in piece) {
      if (isText && copies === 0) kept.push(piece.text);
    } else if ('end' in piece) {
      if (piece.end === 't') isText = false;
      if (COPIES.has(piece.end)) copies -= 1;
      if (piece.end === 'tc') cells -= 1;
      if (piece.end === 'pPrChange') isFormer = false;
    } else {
      const { start, attributes } = piece;
      if (start === 't') isText = true;
      if (COPIES.has(start)) copies += 1;
      if (start === 'pPrChange') isFormer = true;
      if (start === 'p') isMarked = false;
      const mark: string = isMarked || isFormer || copies + cells > 0 ? '' : markOf(start, attributes, headings);
      if (mark) kept.push(mark);
      isMarked ||= mark !== '';
      if (start === 'tr') {
        kept.push('\n');
        rowBegins = true;
      } else if (start === 'tc') {
        if (!rowBegins) kept.push('\t');
        rowBegins = false;
        cellBegins = true;
        cells += 1;
      } else if (start === 'p' && copies === 0) {
        if (!cellBegins) kept.push(cells > 0 ? ' ' : '\n');
        cellBegins = false;
      }
      // A tab with attributes is a tab stop.
      const isBreak = copies === 0 && Object.hasOwn(BREAKS, start) && !(start === 'tab' && attributes.trim());
      if (isBreak) kept.push(BREAKS[start] ?? '');
    }
  }
  return kept
    .join('')
    .replace(/^(?:#+|-) $/gm, '')
    .replace(/\n{3,}/g, '\n\n')
    .trim();
}

/** What a property of a paragraph makes of it: a heading, or a point of a list. A heading may have a number too. */
function markOf(property: string, attributes: string, headings: ReadonlyMap<string, number>): string {
  const value = property === 'pStyle' || property === 'numId' ? valueIn(attributes) : '';
  if (property === 'numId') return value === '0' ? '' : '- ';
  const level = headings.get(value);
  return level === undefined ? '' : `${'#'.repeat(level)} `;
}
