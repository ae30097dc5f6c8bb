// Asks a MySQL or MariaDB server, in a transaction that can't write.

import type { Connection, TypeCastField } from 'mysql2';
import type { Loose } from '../../src/base/loose.ts';
import { untilAborted } from '../../src/base/untilAborted.ts';
import { plainNumber, plainRow } from './cells.ts';
import type { OpenedDatabase } from './databases.ts';
import type { Answer, QueryOptions } from './query.ts';

const EXACT_TYPES = new Set(['DECIMAL', 'NEWDECIMAL', 'LONGLONG']);

export async function queryMysql(place: OpenedDatabase, sql: string, options: QueryOptions): Promise<Answer> {
  const { createConnection } = await import('mysql2');
  const { host, port, database, user, password } = place;
  const connection = createConnection({
    ...{ host, port: port ?? 3306, database, user, password },
    ...(place.tls && { ssl: {} }),
    dateStrings: true,
    typeCast,
  });
  // Whoever asks hears of a broken connection by the query that fails.
  connection.on('error', () => {});
  try {
    return await untilAborted(read(connection, sql, options.mostRows), options.signal);
  } finally {
    connection.destroy();
  }
}

function typeCast(field: TypeCastField, next: () => unknown): unknown {
  if (field.type === 'JSON') return field.string('utf8');
  if (!EXACT_TYPES.has(field.type)) return next();
  const written = field.string();
  return written === null ? null : plainNumber(written);
}

async function read(connection: Connection, sql: string, mostRows: number): Promise<Answer> {
  await new Promise<void>((resolve, reject) => {
    connection.query('START TRANSACTION READ ONLY', (error) => (error ? reject(error) : resolve()));
  });
  const rows: Loose[] = [];
  let total = 0;
  for await (const row of connection.query(sql).stream()) {
    total += 1;
    if (rows.length < mostRows) rows.push(plainRow(row));
  }
  return { rows, total };
}
