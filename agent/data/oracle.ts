// Asks an Oracle server, in a transaction that can't write. Its driver speaks Python: a short program there reads the
// question, with its password, from its input and writes a line for each row.

import { spawn } from 'node:child_process';
import { createInterface } from 'node:readline';
import { text as textOf } from 'node:stream/consumers';
import { jsonIn, type Loose, list, text } from '../../src/base/loose.ts';
import { columnNames, plainNumber, plainRow } from './cells.ts';
import type { OpenedDatabase } from './databases.ts';
import type { PythonDriver } from './drivers.ts';
import type { Answer, Bounds } from './query.ts';

/**
 * The first line printed is the array of column names, then comes one array per row. Decimals
 * travel as {"number": "12.50"}, so that cellOf can tell them from text; the "f" format avoids
 * exponents, so 1E+3 is written as 1000. The message of an exception goes to stderr, with exit
 * code 1.
 */
const PROGRAM = `
import decimal, json, sys
sys.path.insert(0, sys.argv[1])
import oracledb
question = json.load(sys.stdin)
oracledb.defaults.fetch_lobs = False
oracledb.defaults.fetch_decimals = True
def plain(value):
    if isinstance(value, decimal.Decimal): return {"number": format(value, "f")}
    if isinstance(value, (bytes, bytearray)): return "[%d bytes]" % len(value)
    return str(value)
def tell(values): print(json.dumps(values, default=plain), flush=False)
try:
    connection = oracledb.connect(**question["place"])
    connection.call_timeout = question["longestMs"]
    cursor = connection.cursor()
    cursor.execute("SET TRANSACTION READ ONLY")
    cursor.execute(question["sql"].rstrip("; \\n")) # Oracle takes none at the end
    tell([column[0] for column in cursor.description])
    for row in cursor: tell(list(row))
except Exception as error:
    sys.exit(str(error))
`;

export async function queryOracle(
  { python, folder, env }: PythonDriver,
  { host, port = 1521, database, user, password, tls }: OpenedDatabase,
  sql: string,
  { longestMs, mostRows, signal }: Bounds,
): Promise<Answer> {
  // The keys are passed on as keyword arguments of oracledb.connect, so they can't be renamed
  // freely.
  const place = { host, port, user, password, service_name: database, protocol: tls ? 'tcps' : 'tcp' };
  // It is alone: nothing from the folder in which the agent works reaches it.
  const program = spawn(python, ['-I', '-X', 'utf8', '-c', PROGRAM, folder], { env, signal });
  // "close" comes once the output streams have ended too. A failed start or an abort rejects
  // instead.
  const { promise: ended, resolve, reject } = Promise.withResolvers<number | null>();
  program.on('error', reject).on('close', resolve);
  program.stdin.on('error', () => {}); // it has ended, and says why
  // Ending the input matters: json.load reads up to its end before the program goes on.
  program.stdin.end(JSON.stringify({ place, sql, longestMs }));
  // Read from the start, since a full stderr pipe would block the program.
  const complaint = textOf(program.stderr);
  const rows: Loose[] = [];
  // Undefined means that the line with the names is still to come. A query that finds nothing
  // sends it too, and gives a total of 0.
  let columns: readonly string[] | undefined;
  let total = 0;
  const read = async () => {
    for await (const line of createInterface(program.stdout)) {
      const values = list(jsonIn(line));
      if (!columns) {
        columns = columnNames(values.map((name) => text(name)));
        continue;
      }
      total += 1;
      if (rows.length < mostRows) rows.push(plainRow(columns, values.map(cellOf)));
    }
  };
  const [code, said] = await Promise.all([ended, complaint, read()]);
  // The code is null when a signal ended the program, which counts as a failure too: rows read
  // until then are dropped.
  if (code !== 0) throw new Error(said.trim().split('\n').at(-1) || 'The driver ended without an answer');
  return { rows, total };
}

const cellOf = (value: unknown): unknown =>
  typeof value === 'object' && value !== null && 'number' in value ? plainNumber(text(value.number)) : value;
