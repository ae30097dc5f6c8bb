// Parses spreadsheet files of every kind into workbooks whose rows are lists. With millions of cells that takes many seconds:
// only a thread of its own may do it.

import { extname } from 'node:path';
import { type CellObject, type ParsingOptions, read, set_cptable, type WorkBook, type WorkSheet } from '@e965/xlsx';
import { isOldOffice } from './extract/officeContainer.ts';
import { fileText } from './fileText.ts';

export interface SpreadsheetJob {
  readonly path: string;
  readonly options: ParsingOptions;
  /** In one sheet. */
  readonly maxCells: number;
}

/** The usual one depends on the computer: "1/5/26" would be another day for most people. */
const DATE = 'yyyy-mm-dd';
const DELIMITED = new Set(['.csv', '.tsv', '.tab', '.txt']);

/** Nothing when one of its sheets has more cells than that. */
export async function parseWorkbook(
  bytes: Buffer,
  { path, options, maxCells }: SpreadsheetJob,
): Promise<WorkBook | undefined> {
  const book = await parsed(bytes, path, options);
  const isTooLarge = Object.values(book.Sheets).some(
    ({ '!data': rows = [] }) => settleCells(rows, options.sheetStubs === true) > maxCells,
  );
  return isTooLarge ? undefined : book;
}

async function parsed(bytes: Buffer, path: string, options: ParsingOptions): Promise<WorkBook> {
  // Without stubs, formulas whose values were never stored would be missing.
  const usual = { dateNF: DATE, ...options, dense: true, sheetStubs: true };
  if (isText(bytes)) {
    const text = fileText(bytes);
    // The reader takes a table that begins with "TABLE" or "<" for something else, unless the separator is named.
    const isDelimited = DELIMITED.has(extname(path).toLowerCase()) && !text.startsWith('sep=');
    return read(isDelimited ? `sep=${separatorOf(text)}\n${text}` : text, { raw: true, ...usual, type: 'string' });
  }
  // Only these keep text in the code page of the computer that wrote them.
  if (isOldOffice(bytes)) set_cptable(await import('@e965/xlsx/dist/cpexcel.full.mjs'));
  return read(bytes, { ...usual, type: 'buffer' });
}

/** The one that the beginning has most of, outside of quotes. */
function separatorOf(text: string): string {
  const beginning = text.slice(0, 1024).replace(/"[^"]*(?:"|$)/g, '');
  const count = (separator: string) => beginning.split(separator).length;
  return [',', '\t', ';', '|'].reduce((best, other) => (count(other) > count(best) ? other : best));
}

/** Gives the number of cells with a value. Errors and formulas without a value are shown as what they are. */
function settleCells(rows: WorkSheet['!data'] & object, keepsStubs: boolean): number {
  let values = 0;
  for (const row of rows) {
    for (const column of row?.keys() ?? []) {
      const cell = row[column];
      if (!cell) continue;
      if (cell.t === 'e') row[column] = { ...cell, t: 's', v: cell.w ?? '#N/A' };
      else if (cell.t === 'z' && cell.f) row[column] = { t: 's', f: cell.f, v: `=${cell.f}`, w: `=${cell.f}` };
      else if (cell.t === 'z') {
        if (!keepsStubs) delete row[column];
        continue;
      } else if (cell.t !== 's') cell.w = unmistakable(cell);
      values += 1;
    }
  }
  return values;
}

/** Numbers of orders and accounts are shown with all their digits, dates with the year first. */
function unmistakable({ w, v }: CellObject): string | undefined {
  if (w?.includes('E+') && Number.isSafeInteger(v)) return String(v);
  if (!(v instanceof Date)) return w;
  const century = String(v.getFullYear()).slice(0, 2);
  return w?.replace(
    /^(\d\d?)\/(\d\d?)\/(\d\d)(?= )/,
    (_, month, day, year) => `${century}${year}-${month.padStart(2, '0')}-${day.padStart(2, '0')}`,
  );
}

/** Every binary workbook has zero bytes near its beginning; text has them only as UTF-16, which begins with a mark. */
function isText(bytes: Buffer): boolean {
  const marked = (bytes[0] === 0xff && bytes[1] === 0xfe) || (bytes[0] === 0xfe && bytes[1] === 0xff);
  return marked || !bytes.subarray(0, 4096).includes(0);
}

/** The reader takes everything else for a table, too. The oldest workbooks begin with a 9. */
export const isWorkbook = (bytes: Buffer): boolean =>
  isText(bytes) || isOldOffice(bytes) || bytes[0] === 9 || bytes.toString('latin1', 0, 2) === 'PK';
