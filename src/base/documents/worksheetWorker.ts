// Parses one spreadsheet file in a thread of its own: with millions of cells that takes many seconds. The sheets go over in
// pieces, each when it is asked for, so that whoever gets them is never busy for long.

import { readFileSync } from 'node:fs';
import { extname } from 'node:path';
import { parentPort, workerData } from 'node:worker_threads';
import { type CellObject, type ParsingOptions, read, set_cptable, type WorkBook, type WorkSheet } from '@e965/xlsx';
import { decodeTextBytes } from './textDecoding.ts';

export interface SpreadsheetJob {
  readonly path: string;
  readonly options: ParsingOptions;
  /** In one sheet. */
  readonly maxCells: number;
}

export type Row = readonly (CellObject | null | undefined)[];

export type SpreadsheetPiece =
  /** The workbook with empty sheets, first. */
  | { readonly book: WorkBook }
  | { readonly sheet: string; readonly firstRow: number; readonly rows: readonly Row[] }
  | { readonly isTooLarge: true }
  | { readonly isWhole: true };

const CELLS_IN_PIECE = 20_000;
const DELIMITED = new Set(['.csv', '.tsv', '.tab', '.txt']);

function* pieces({ Sheets: sheets, ...book }: WorkBook, job: SpreadsheetJob): Generator<SpreadsheetPiece> {
  const whole = Object.entries(sheets).map(([name, { '!data': rows = [], ...sheet }]) => ({ name, rows, sheet }));
  for (const { rows } of whole) {
    if (settleCells(rows, job.options.sheetStubs === true) > job.maxCells) return yield { isTooLarge: true };
  }
  yield { book: { ...book, Sheets: Object.fromEntries(whole.map(({ name, sheet }) => [name, sheet])) } as WorkBook };
  for (const { name: sheet, rows } of whole) {
    for (let firstRow = 0; firstRow < rows.length; ) {
      let end = firstRow;
      for (let cells = 0; end < rows.length && cells < CELLS_IN_PIECE; end++) cells += (rows[end]?.length ?? 0) + 1;
      yield { sheet, firstRow, rows: rows.slice(firstRow, end) };
      firstRow = end;
    }
  }
  yield { isWhole: true };
}

async function parsed({ path, options }: SpreadsheetJob): Promise<WorkBook> {
  const bytes = readFileSync(path);
  // Without stubs, formulas whose values were never stored would be missing.
  const usual = { ...options, dense: true, sheetStubs: true };
  if (isText(bytes)) {
    const { text } = decodeTextBytes(bytes);
    // The reader takes a table that begins with "TABLE" or "<" for something else, unless the separator is named.
    const isDelimited = DELIMITED.has(extname(path).toLowerCase()) && !text.startsWith('sep=');
    return read(isDelimited ? `sep=${separatorOf(text)}\n${text}` : text, { raw: true, ...usual, type: 'string' });
  }
  if (isOldWorkbook(bytes)) set_cptable(await import('@e965/xlsx/dist/cpexcel.full.mjs'));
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
      }
      values += 1;
    }
  }
  return values;
}

/** Every binary workbook has zero bytes near its beginning; text has them only as UTF-16, which begins with a mark. */
function isText(bytes: Buffer): boolean {
  const marked = (bytes[0] === 0xff && bytes[1] === 0xfe) || (bytes[0] === 0xfe && bytes[1] === 0xff);
  return marked || !bytes.subarray(0, 4096).includes(0);
}

/** Only these keep text in the code page of the computer that wrote them. */
const isOldWorkbook = (bytes: Buffer) => bytes.length >= 4 && bytes.readUInt32BE(0) === 0xd0cf11e0;

async function work(job: SpreadsheetJob): Promise<void> {
  const waiting = pieces(await parsed(job), job);
  parentPort?.on('message', () => parentPort?.postMessage(waiting.next().value));
}

// What goes wrong reaches whoever started the thread.
void work(workerData);
