// Asks a PostgreSQL server, in a transaction that can't write.

import { untilAborted } from '../../src/base/untilAborted.ts';
import { columnNames, plainNumber, plainRow } from './cells.ts';
import type { OpenedDatabase } from './databases.ts';
import type { Answer, Bounds } from './query.ts';

/** Their numbers in the server's own table of types: whole numbers, fractions, decimals. */
const NUMBER_TYPES = new Set([20, 21, 23, 26, 700, 701, 1700]);
const BOOLEAN_TYPE = 16;
const BYTES_TYPE = 17;

/** Only such a query can be read piece by piece. */
const GIVES_ROWS = /^\s*(?:--[^\n]*\n\s*)*(?:select|with)\b/i;

export async function queryPostgresql(place: OpenedDatabase, sql: string, bounds: Bounds): Promise<Answer> {
  const { Client } = await import('pg');
  const client = new Client({
    host: place.host,
    port: place.port ?? 5432,
    database: place.database,
    user: place.user,
    password: place.password,
    ssl: place.tls === true,
    types: { getTypeParser: (type: number) => parserOf(type) },
  });
  // Whoever asks hears of a broken connection by the query that fails.
  client.on('error', () => {});
  try {
    return await untilAborted(read(), bounds.signal);
  } finally {
    void client.end().catch(() => {});
  }

  async function read(): Promise<Answer> {
    const { mostRows, longestMs } = bounds;
    // In this form the server itself takes no second statement.
    const ask = async (text: string) => {
      const query = { text, queryMode: 'extended', rowMode: 'array' } as const;
      const { fields, rows, rowCount } = await client.query<unknown[]>(query);
      const columns = columnNames(fields.map(({ name }) => name));
      return { rows: rows.map((cells) => plainRow(columns, cells)), count: rowCount ?? 0 };
    };
    await client.connect();
    await ask('START TRANSACTION READ ONLY');
    await ask(`SET LOCAL statement_timeout = ${longestMs}`);
    if (!GIVES_ROWS.test(sql)) {
      const { rows } = await ask(sql);
      return { rows: rows.slice(0, mostRows), total: rows.length };
    }
    await ask(`DECLARE answer NO SCROLL CURSOR FOR ${sql}`);
    const { rows } = await ask(`FETCH ${mostRows} FROM answer`);
    const rest = rows.length < mostRows ? 0 : (await ask('MOVE ALL FROM answer')).count;
    return { rows, total: rows.length + rest };
  }
}

/** Times stay as the server writes them: nobody knows the place that they are meant for. */
function parserOf(type: number): (value: string) => unknown {
  if (NUMBER_TYPES.has(type)) return plainNumber;
  if (type === BOOLEAN_TYPE) return (value) => value === 't';
  return type === BYTES_TYPE ? (value) => `[${(value.length - 2) / 2} bytes]` : (value) => value;
}
