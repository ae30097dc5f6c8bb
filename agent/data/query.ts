// Asks one of the company's databases. Whatever the query says, the database itself refuses to change anything, and
// nobody waits for longer than a minute.

import { fork } from 'node:child_process';
import { lookup } from 'node:dns/promises';
import { fileURLToPath } from 'node:url';
import { messageOf } from '../../src/base/errors/messageOf.ts';
import type { Loose } from '../../src/base/loose.ts';
import { isLoopbackHost } from '../../src/base/onPremises.ts';
import { isReadOnlySql } from '../../src/base/readOnlySql.ts';
import { untilAborted } from '../../src/base/untilAborted.ts';
import { Refusal } from '../service/refusal.ts';
import type { OpenedDatabase } from './databases.ts';
import { driverOf } from './drivers.ts';
import { queryMysql } from './mysql.ts';
import { queryOracle } from './oracle.ts';
import { queryPostgresql } from './postgresql.ts';
import type { SqliteQuestion } from './sqliteReader.ts';

export const LONGEST_QUERY_MS = 60_000;

export interface Answer {
  /** The first of them. */
  readonly rows: readonly Loose[];
  /** How many there really are. */
  readonly total: number;
}

export interface QueryOptions {
  /** The agent's home, where the drivers lie that aren't built in. */
  readonly home: string;
  readonly mostRows: number;
  /** Whether servers on this computer may be asked. */
  readonly allowsLoopback: boolean;
  readonly signal: AbortSignal;
}

/** What a reader keeps to. The server must end the query by itself: it may not notice that nobody waits any more. */
export interface Bounds extends Pick<QueryOptions, 'mostRows' | 'signal'> {
  readonly longestMs: number;
}

export async function queryDatabase(database: OpenedDatabase, sql: string, options: QueryOptions): Promise<Answer> {
  if (!isReadOnlySql(sql, database.type)) {
    throw new Refusal(400, 'db_not_read_only', 'Only a single query that reads is allowed (SELECT or WITH)');
  }
  await refuseLoopback(database, options);
  const signal = AbortSignal.any([options.signal, AbortSignal.timeout(LONGEST_QUERY_MS)]);
  const ask = { sqlite: querySqlite, postgresql: queryPostgresql, mysql: queryMysql, oracle: oracleIn(options.home) }[
    database.type
  ];
  try {
    return await ask(database, sql, { ...options, signal, longestMs: LONGEST_QUERY_MS });
  } catch (error) {
    if (options.signal.aborted) throw error;
    const reason = signal.aborted ? `No answer within ${LONGEST_QUERY_MS / 1000} seconds` : messageOf(error);
    throw new Refusal(422, 'db_query_failed', reason);
  }
}

const oracleIn =
  (home: string): typeof queryMysql =>
  async (database, sql, bounds) => {
    const driver = driverOf(home, 'oracle');
    if (driver) return queryOracle(driver, database, sql, bounds);
    throw new Error('The driver for Oracle is not installed yet: 设置 → 本机资源 → Oracle');
  };

async function refuseLoopback({ host }: OpenedDatabase, { allowsLoopback }: QueryOptions): Promise<void> {
  if (host === undefined || allowsLoopback) return;
  // A name may lead to this computer. One that leads nowhere fails at the connection.
  const places = await lookup(host, { all: true }).catch(() => []);
  if (![host, ...places.map(({ address }) => address)].some(isThisComputer)) return;
  const reason = 'Databases on this computer may not be used: the main account has to allow it';
  throw new Refusal(403, 'db_loopback_forbidden', reason);
}

/** In IPv6 it has further addresses. */
const isThisComputer = (address: string) => address === '::' || isLoopbackHost(address.replace(/^::ffff:/i, ''));

async function querySqlite({ file = '' }: OpenedDatabase, sql: string, { signal, ...bounds }: Bounds): Promise<Answer> {
  const question: SqliteQuestion = { file, sql, mostRows: bounds.mostRows, longestMs: bounds.longestMs };
  const reader = fork(fileURLToPath(new URL('./sqliteReader.ts', import.meta.url)), { env: {}, execArgv: [] });
  const { promise, resolve, reject } = Promise.withResolvers<Answer>();
  reader.on('message', (answer: Answer | { readonly error: string }) =>
    'error' in answer ? reject(new Error(answer.error)) : resolve(answer),
  );
  reader.on('error', reject);
  reader.on('exit', () => reject(new Error('The query ended without an answer')));
  reader.send(question);
  try {
    return await untilAborted(promise, signal);
  } finally {
    reader.kill('SIGKILL');
  }
}
