// The cells of workbooks and tables kept as text, each with its place. Whether rows are missing is always told: half a table
// gives wrong sums.

import type { WorkBook } from '@e965/xlsx';
import { utils } from '@e965/xlsx';
import { messageOf } from '../../errors/messageOf.ts';
import { t } from '../../texts/translate.ts';
import { isWorkbook, parseWorkbook } from '../parseWorkbook.ts';
import { MAX_OUTPUT_CELLS, readWorksheetData, tooManyCells, WorksheetLimitError } from '../worksheet.ts';
import { cellRef, endingOf, type Reading, type SheetGrid } from './document.ts';
import { isEncryptedOffice, lockedOffice } from './officeContainer.ts';
import { ZipParts } from './zipParts.ts';

/** A short text can stand in millions of cells. */
const MAX_SHEET_CHARS = 20_000_000;
const MAX_UNPACKED_BYTES = 400 * 1024 * 1024;
const WORKSHEET = /^\/?xl\/worksheets\/[^/]+\.xml$/i;

export async function extractSpreadsheet(bytes: Buffer, path: string, maxRows: number): Promise<Reading> {
  if (isEncryptedOffice(bytes)) return lockedOffice();
  if (!isWorkbook(bytes)) throw new Error('No workbook');
  const parts = isZip(bytes) ? new ZipParts(bytes) : undefined;
  if (parts && parts.size > MAX_UNPACKED_BYTES) {
    const values = { p0: MAX_UNPACKED_BYTES / 1024 / 1024 };
    const warning = t('这份表格解压后过大（超过 {p0}MB），为防止内存溢出未自动展开，请拆分后再上传', values);
    return { text: '', truncated: true, warning };
  }
  const behind = parts ? hasDataBehind(parts, maxRows) : undefined;

  const read = async (sheetRows?: number) => {
    const options = { cellDates: true, ...(sheetRows && { sheetRows }) };
    const book = await parseWorkbook(bytes, { path, options, maxCells: MAX_OUTPUT_CELLS });
    if (!book) throw tooManyCells();
    return { book, ...gridsOf(book, maxRows) };
  };
  try {
    let { book, sheets, isWhole, isCut } = await read(maxRows + 1);
    if (behind === true) isWhole = false;
    const mayBeWrong = isWhole && behind === undefined && mayGoOn(book, bytes, path, maxRows);
    if (mayBeWrong) ({ book, sheets, isWhole, isCut } = await read());
    const values = { MAX_SHEET_ROWS: maxRows };
    const warning = isCut
      ? t('表格内容过多，只抽取了前一部分，不能用于全量计算')
      : !isWhole && t('表格预览最多读取前 {MAX_SHEET_ROWS} 行，内容不完整，不能用于全量计算', values);
    const text = sheets.map(sheetText).join('\n\n');
    return warning ? { text, sheets, truncated: true, warning } : { text, sheets };
  } catch (error) {
    if (/password/i.test(messageOf(error))) return lockedOffice();
    if (error instanceof WorksheetLimitError) return { text: '', truncated: true, warning: error.message };
    throw error;
  }
}

const isZip = (bytes: Buffer) => bytes.toString('latin1', 0, 4) === 'PK\x03\x04';

function gridsOf(book: WorkBook, maxRows: number) {
  let chars = 0;
  let isWhole = true;
  const sheets = book.SheetNames.map((name): SheetGrid => {
    const sheet = book.Sheets[name] ?? {};
    const { rows, complete } = readWorksheetData(
      sheet,
      { raw: false, defval: '' },
      { maxRows, preserveRowNumbers: true },
    );
    if (!complete) isWhole = false;
    const kept: string[][] = [];
    for (const row of rows.slice(0, maxRows)) {
      const cells = row.map((cell) => String(cell ?? '').trim());
      chars += cells.reduce((sum, cell) => sum + cell.length, 0);
      if (chars > MAX_SHEET_CHARS) break;
      kept.push(cells);
    }
    return { name, rows: kept };
  });
  return { sheets, isWhole, isCut: chars > MAX_SHEET_CHARS };
}

function sheetText({ name, rows }: SheetGrid): string {
  const lines = rows.flatMap((cells, row) => {
    const filled = cells.flatMap((cell, column) => (cell ? [`${cellRef(name, row, column)}=${cell}`] : []));
    return filled.length > 0 ? [filled.join('\t')] : [];
  });
  return [`## ${name}`, ...lines].join('\n');
}

/** Whether a row below the last one that is read holds something; nothing when that can't be told. */
function hasDataBehind(parts: ZipParts, maxRows: number): boolean | undefined {
  // Every part is unpacked once, so that none can be larger than it says.
  const answers = parts.names.map((name) => {
    const content = parts.bytes(name);
    return WORKSHEET.test(name) ? rowsBehind(content.toString('latin1'), maxRows) : false;
  });
  const first = answers.findIndex((answer) => answer !== false);
  return first < 0 ? (parts.names.some((name) => WORKSHEET.test(name)) ? false : undefined) : answers[first];
}

function rowsBehind(xml: string, maxRows: number): boolean | undefined {
  const start = /<(?:\w{1,30}:)?row(?=[\s>/])/g;
  const end = /<\/(?:\w{1,30}:)?row\s{0,9}>/g;
  while (start.test(xml)) {
    const tagEnd = xml.indexOf('>', start.lastIndex);
    const number = /\sr\s{0,9}=\s{0,9}["'](\d+)/.exec(
      xml.slice(start.lastIndex, Math.min(tagEnd, start.lastIndex + 2000)),
    )?.[1];
    if (tagEnd < 0 || !number) return undefined;
    start.lastIndex = tagEnd;
    if (Number(number) <= maxRows || xml[tagEnd - 1] === '/') continue;
    end.lastIndex = tagEnd;
    const rowEnd = end.test(xml) ? end.lastIndex : xml.length;
    if (/<(?:\w{1,30}:)?(?:[vt](?:\s[^<>]{0,200})?>[^<]|f[\s>/])/.test(xml.slice(tagEnd, rowEnd))) return true;
    start.lastIndex = rowEnd;
  }
  return false;
}

function mayGoOn(book: WorkBook, bytes: Buffer, path: string, maxRows: number): boolean {
  const isLonger = Object.values(book.Sheets).some((sheet) => {
    const range: unknown = sheet['!fullref'] ?? sheet['!ref'];
    return typeof range === 'string' && utils.decode_range(range).e.r > maxRows;
  });
  return isLonger || (['csv', 'tsv', 'txt'].includes(endingOf(path)) && linesAtMost(bytes) > maxRows + 1);
}

function linesAtMost(bytes: Buffer): number {
  let lines = bytes.length > 0 && bytes.at(-1) !== 0x0a && bytes.at(-1) !== 0x0d ? 1 : 0;
  for (const [index, byte] of bytes.entries()) {
    if (byte === 0x0a || (byte === 0x0d && bytes[index + 1] !== 0x0a)) lines += 1;
  }
  return lines;
}
