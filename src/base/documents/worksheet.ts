// Reads one sheet of a workbook, or fails with a clear sentence: never a table with something silently missing. Loading
// this module takes a moment, so import it when a table is to be read, not at start-up.

import { stat } from 'node:fs/promises';
import { Worker } from 'node:worker_threads';
import { type CellObject, type ParsingOptions, utils, type WorkBook, type WorkSheet } from '@e965/xlsx';
import { t } from '../texts/translate.ts';
import type { SpreadsheetJob } from './parseWorkbook.ts';
import type { Row, SpreadsheetPiece } from './worksheetWorker.ts';

export const MAX_FILE_BYTES = 128 * 1024 * 1024;
export const MAX_OUTPUT_CELLS = 2_000_000;
const MAX_SHEET_NAME_LENGTH = 31;
/** Enough for as many cells as may be read. */
const MAX_PARSER_MEGABYTES = 2048;

export interface WorksheetInspection {
  /** The sheet's own range text. */
  readonly declaredRange?: string;
  /** Indexes from 0 of the rows that hold a value, ascending. */
  readonly dataRows: readonly number[];
  readonly firstColumn: number;
  /** -1 without data. */
  readonly lastColumn: number;
  readonly populatedCells: number;
}

export interface WorksheetData {
  readonly rows: readonly (readonly unknown[])[];
  /** As the sheet shows them, from 1. */
  readonly rowNumbers: readonly number[];
  /** Whether every row with data was read. */
  readonly complete: boolean;
  readonly inspection: WorksheetInspection;
}

export interface WorksheetReadOptions {
  /** False gives values as the sheet shows them. */
  readonly raw?: boolean;
  /** The value of an empty cell. */
  readonly defval?: unknown;
}

export interface WorksheetLimits {
  readonly maxRows?: number;
  /** Gives every row from the sheet's first on, and every column from A on; rows without data are empty lists. */
  readonly preserveRowNumbers?: boolean;
}

/** Its message is for people. */
export class WorksheetLimitError extends Error {
  override readonly name = 'WorksheetLimitError';
}

export async function preflightSpreadsheetFile(path: string): Promise<void> {
  const file = await stat(path);
  if (!file.isFile()) throw new Error(t('表格读取失败：路径不是普通文件'));
  if (file.size > MAX_FILE_BYTES) throw new Error(t('表格超过 128 MB，请拆分后读取；未截断数据'));
}

/**
 * Workbooks of every kind, and tables kept as text in any encoding. Errors such as #REF! are texts, and a formula whose
 * value was never stored stands there itself, with its "=".
 */
export async function openSpreadsheetFile(path: string, options: ParsingOptions = {}): Promise<WorkBook> {
  await preflightSpreadsheetFile(path);
  const workerData: SpreadsheetJob = { path, options, maxCells: MAX_OUTPUT_CELLS };
  const resourceLimits = { maxOldGenerationSizeMb: MAX_PARSER_MEGABYTES };
  const worker = new Worker(new URL('./worksheetWorker.ts', import.meta.url), { workerData, resourceLimits });
  const { promise, resolve, reject } = Promise.withResolvers<WorkBook>();
  let book: WorkBook | undefined;
  worker.on('message', (piece: SpreadsheetPiece) => {
    if ('isTooLarge' in piece) return reject(tooManyCells());
    if ('isWhole' in piece) return book && resolve(book);
    if ('book' in piece) book = piece.book;
    else addRows(book?.Sheets[piece.sheet] ?? {}, piece.firstRow, piece.rows, options.dense === true);
    worker.postMessage('next');
  });
  worker.on('error', (error: NodeJS.ErrnoException) =>
    reject(error.code === 'ERR_WORKER_OUT_OF_MEMORY' ? tooManyCells() : error),
  );
  worker.postMessage('first');
  try {
    return await promise;
  } finally {
    await worker.terminate();
  }
}

function addRows(sheet: WorkSheet, firstRow: number, rows: readonly Row[], isDense: boolean): void {
  if (isDense) {
    sheet['!data'] ??= [];
    for (const [index, row] of rows.entries()) sheet['!data'][firstRow + index] = row as CellObject[];
    return;
  }
  for (const [index, row] of rows.entries()) {
    row?.forEach((cell, c) => {
      if (cell) sheet[utils.encode_cell({ r: firstRow + index, c })] = cell;
    });
  }
}

export const tooManyCells = () => new WorksheetLimitError(t('表格有效单元格超过单次读取上限，请分块读取；未截断数据'));

export function inspectWorksheet(sheet: WorkSheet): WorksheetInspection {
  const dataRows = new Set<number>();
  let firstColumn = Number.POSITIVE_INFINITY;
  let lastColumn = -1;
  let populatedCells = 0;
  for (const [row, column] of positionsOfValues(sheet)) {
    populatedCells += 1;
    if (populatedCells > MAX_OUTPUT_CELLS) throw tooManyCells();
    dataRows.add(row);
    firstColumn = Math.min(firstColumn, column);
    lastColumn = Math.max(lastColumn, column);
  }
  return {
    declaredRange: sheet['!ref'],
    dataRows: [...dataRows].toSorted((a, b) => a - b),
    firstColumn: lastColumn < 0 ? 0 : firstColumn,
    lastColumn,
    populatedCells,
  };
}

export function readWorksheetData(
  sheet: WorkSheet,
  { raw = true, defval = null }: WorksheetReadOptions = {},
  { maxRows = Number.POSITIVE_INFINITY, preserveRowNumbers = false }: WorksheetLimits = {},
): WorksheetData {
  const inspection = inspectWorksheet(sheet);
  const { dataRows, lastColumn } = inspection;
  if (dataRows.length === 0) return { rows: [], rowNumbers: [], complete: true, inspection };
  if (!(maxRows > 0)) throw new Error(t('表格读取行数上限必须大于零'));

  const firstColumn = preserveRowNumbers ? 0 : firstColumnOf(inspection);
  const selected = preserveRowNumbers ? dataRows.filter((row) => row < maxRows) : dataRows.slice(0, maxRows);
  const rowCount = preserveRowNumbers ? Math.min((dataRows.at(-1) ?? 0) + 1, Math.ceil(maxRows)) : selected.length;
  if (rowCount * (lastColumn - firstColumn + 1) > MAX_OUTPUT_CELLS) {
    throw new WorksheetLimitError(t('表格读取范围过大，请分块读取；未截断数据'));
  }

  const readRow = (row: number): unknown[] => {
    const range = { s: { r: row, c: firstColumn }, e: { r: row, c: lastColumn } };
    return utils.sheet_to_json<unknown[]>(sheet, { header: 1, raw, defval, blankrows: true, range })[0] ?? [];
  };
  const complete = selected.length === dataRows.length;
  if (!preserveRowNumbers) {
    return { rows: selected.map(readRow), rowNumbers: selected.map((row) => row + 1), complete, inspection };
  }
  const rows: unknown[][] = Array.from({ length: rowCount }, () => []);
  for (const row of selected) rows[row] = readRow(row);
  return { rows, rowNumbers: rows.map((_, row) => row + 1), complete, inspection };
}

/** A name that workbooks accept for a sheet. */
export function safeSheetName(wished: string, fallback: string): string {
  const name = wished.replace(/[\\/?*[\]:\u0000-\u001f]/g, ' ').replace(/\s+/g, ' ');
  // Neither end may be an apostrophe.
  return (
    name
      .trim()
      .slice(0, MAX_SHEET_NAME_LENGTH)
      .replace(/^[\s']+|[\s']+$/g, '') || fallback
  );
}

function firstColumnOf({ declaredRange, firstColumn }: WorksheetInspection): number {
  return declaredRange ? Math.min(utils.decode_range(declaredRange).s.c, firstColumn) : firstColumn;
}

/** Row and column, from 0, of each cell that holds a value. */
function* positionsOfValues(sheet: WorkSheet): Generator<readonly [number, number]> {
  const holdsValue = (cell: { v?: unknown } | null | undefined) => cell?.v !== undefined && cell.v !== null;
  const dense = sheet['!data'];
  if (dense) {
    for (const row of dense.keys()) {
      for (const column of dense[row]?.keys() ?? []) if (holdsValue(dense[row]?.[column])) yield [row, column];
    }
    return;
  }
  for (const address of Object.keys(sheet)) {
    if (!/^[A-Z]+[1-9]\d*$/.test(address) || !holdsValue(sheet[address])) continue;
    const { r, c } = utils.decode_cell(address);
    yield [r, c];
  }
}
