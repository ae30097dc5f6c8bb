// Parses one spreadsheet file in a thread of its own: with millions of cells that takes many seconds. The sheets go over in
// pieces, each when it is asked for, so that whoever gets them is never busy for long.

import { readFileSync } from 'node:fs';
import { parentPort, workerData } from 'node:worker_threads';
import type { CellObject, WorkBook } from '@e965/xlsx';
import { parseWorkbook, type SpreadsheetJob } from './parseWorkbook.ts';

export type Row = readonly (CellObject | null | undefined)[];

export type SpreadsheetPiece =
  /** The workbook with empty sheets, first. */
  | { readonly book: WorkBook }
  | { readonly sheet: string; readonly firstRow: number; readonly rows: readonly Row[] }
  | { readonly isTooLarge: true }
  | { readonly isWhole: true };

const CELLS_IN_PIECE = 20_000;

function* pieces(parsed: WorkBook | undefined): Generator<SpreadsheetPiece> {
  if (!parsed) return yield { isTooLarge: true };
  const { Sheets: sheets, ...book } = parsed;
  const whole = Object.entries(sheets).map(([name, { '!data': rows = [], ...sheet }]) => ({ name, rows, sheet }));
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

async function work(job: SpreadsheetJob): Promise<void> {
  const waiting = pieces(await parseWorkbook(readFileSync(job.path), job));
  parentPort?.on('message', () => parentPort?.postMessage(waiting.next().value));
}

// What goes wrong reaches whoever started the thread.
void work(workerData);
