// Asks an SQLite file in a thread of its own, so that a query that takes for ever can be left alone.

import { DatabaseSync } from 'node:sqlite';
import { parentPort, workerData } from 'node:worker_threads';
import type { Loose } from '../../src/base/loose.ts';
import { plainRow } from './cells.ts';

export interface SqliteQuestion {
  readonly file: string;
  readonly sql: string;
  readonly mostRows: number;
}

const { file, sql, mostRows }: SqliteQuestion = workerData;
const database = new DatabaseSync(file, { readOnly: true });
const query = database.prepare(sql);
query.setReadBigInts(true);
const rows: Loose[] = [];
let total = 0;
for (const row of query.iterate()) {
  total += 1;
  if (rows.length < mostRows) rows.push(plainRow(row));
}
database.close();
parentPort?.postMessage({ rows, total });
