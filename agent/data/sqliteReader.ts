// Asks an SQLite file in a process of its own: nothing else can end a query that takes for ever.

import { DatabaseSync } from 'node:sqlite';
import { Worker } from 'node:worker_threads';
import { messageOf } from '../../src/base/errors/messageOf.ts';
import type { Loose } from '../../src/base/loose.ts';
import { columnNames, plainRow } from './cells.ts';

export interface SqliteQuestion {
  readonly file: string;
  readonly sql: string;
  readonly mostRows: number;
  readonly longestMs: number;
}

process.once('message', (question: SqliteQuestion) => {
  // Whoever asked may be gone, and this thread hears nothing while the query runs.
  const end = `setTimeout(() => process.kill(process.pid, 'SIGKILL'), ${question.longestMs})`;
  new Worker(end, { eval: true });
  process.send?.(answerOf(question), () => process.exit());
});

function answerOf({ file, sql, mostRows }: SqliteQuestion): object {
  try {
    const query = new DatabaseSync(file, { readOnly: true }).prepare(sql);
    query.setReadBigInts(true);
    query.setReturnArrays(true);
    const columns = columnNames(query.columns().map(({ name }) => name));
    const rows: Loose[] = [];
    let total = 0;
    for (const row of query.iterate()) {
      total += 1;
      if (rows.length < mostRows) rows.push(plainRow(columns, Object.values(row)));
    }
    return { rows, total };
  } catch (error) {
    return { error: messageOf(error) };
  }
}
