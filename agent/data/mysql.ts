// Asks a MySQL or MariaDB server, in a transaction that can't write.

import type { Connection, FieldPacket, TypeCastField } from 'mysql2';
import type { Loose } from '../../src/base/loose.ts';
import { untilAborted } from '../../src/base/untilAborted.ts';
import { columnNames, plainNumber, plainRow } from './cells.ts';
import type { OpenedDatabase } from './databases.ts';
import type { Answer, Bounds } from './query.ts';

/**
 * As JavaScript numbers these could lose digits: a LONGLONG of 9007199254740993 would become
 * 9007199254740992.
 */
const EXACT_TYPES = new Set(['DECIMAL', 'NEWDECIMAL', 'LONGLONG']);

export async function queryMysql(place: OpenedDatabase, sql: string, bounds: Bounds): Promise<Answer> {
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
    return await untilAborted(read(connection, sql, bounds), bounds.signal);
  } finally {
    // This doesn't wait for a statement that is still running, as a polite end would. The
    // transaction is never committed, so nothing is lost with it.
    connection.destroy();
  }
}

/**
 * The driver calls this for the cells it decodes. JSON stays text instead of becoming an object,
 * exact types go to plainNumber as they were written, and next() leaves the rest to the driver.
 */
function typeCast(field: TypeCastField, next: () => unknown): unknown {
  if (field.type === 'JSON') return field.string('utf8');
  if (!EXACT_TYPES.has(field.type)) return next();
  const written = field.string();
  return written === null ? null : plainNumber(written);
}

/** Some servers read quotes in another way unless they are told. MariaDB and MySQL each have a limit of their own. */
const settingsFor = (longestMs: number) => `
  SET sql_mode = IF(FIND_IN_SET('ONLY_FULL_GROUP_BY', @@sql_mode), 'ONLY_FULL_GROUP_BY', '')
  /*M!100101 , max_statement_time = ${longestMs / 1000} */ /*!50708 , max_execution_time = ${longestMs} */`;

async function read(connection: Connection, sql: string, { mostRows, longestMs }: Bounds): Promise<Answer> {
  const tell = (statement: string) =>
    new Promise<void>((resolve, reject) => {
      connection.query(statement, (error) => (error ? reject(error) : resolve()));
    });
  // Comes before the query, because sql_mode and the time limit count only for statements that
  // follow.
  await tell(settingsFor(longestMs));
  await tell('START TRANSACTION READ ONLY');
  const rows: Loose[] = [];
  let total = 0;
  let columns: readonly string[] = [];
  // As objects, two columns of the same name, as a join can give, would overwrite each other.
  const query = connection.query({ sql, rowsAsArray: true });
  query.on('fields', (fields: readonly FieldPacket[]) => {
    columns = columnNames(fields.map(({ name }) => name));
  });
  // Rows beyond the limit are still read, but only counted: 250 found with mostRows 100 give 100
  // rows and a total of 250. A failing query throws here.
  for await (const row of query.stream()) {
    total += 1;
    if (rows.length < mostRows) rows.push(plainRow(columns, row));
  }
  return { rows, total };
}
