// The company's databases that this account knows: those that were entered here, and those that its main account shares
// with it. Passwords are stored sealed.

import { join } from 'node:path';
import { StateFile } from '../../src/base/files/stateFile.ts';
import {
  decryptLocalConfigString,
  encryptLocalConfigString,
  isLocalConfigEncEnvelope,
} from '../../src/base/localSeal.ts';
import { type Loose, list, number, present, record, text } from '../../src/base/loose.ts';
import { SQL_DIALECTS, type SqlDialect } from '../../src/base/readOnlySql.ts';
import { COMPANY_DATA_FILES } from '../contract.ts';
import { Refusal } from '../service/refusal.ts';

export interface Database {
  readonly name: string;
  readonly type: SqlDialect;
  /** Of SQLite: its path. All else belongs to servers. */
  readonly file?: string;
  readonly host?: string;
  readonly port?: number;
  readonly database?: string;
  readonly user?: string;
  /** Only over an encrypted connection, to a server whose certificate holds. */
  readonly tls?: boolean;
}

export interface OpenedDatabase extends Database {
  readonly password: string;
}

const fileOf = (home: string) =>
  new StateFile(join(home, COMPANY_DATA_FILES.databases), (stored): readonly Loose[] =>
    list(stored)
      .map(record)
      .filter(({ name }) => text(name) !== ''),
  );

function parse({ name, type, file, host, port, database, user, tls }: Loose): Database {
  return present<Database>({
    name: text(name).trim(),
    type: SQL_DIALECTS.find((known) => known === type) ?? 'sqlite',
    file: text(file).trim() || undefined,
    host: text(host).trim() || undefined,
    port: number(port) || undefined,
    database: text(database).trim() || undefined,
    user: text(user).trim() || undefined,
    tls: tls === true || undefined,
  });
}

export const databasesOf = (home: string): readonly Database[] => fileOf(home).read().map(parse);

/** Nothing when there is none of this name. Fails when its password can't be opened. */
export function openDatabase(home: string, name: string): OpenedDatabase | undefined {
  const stored = fileOf(home)
    .read()
    .find((one) => text(one.name) === name);
  if (!stored) return undefined;
  const { password } = stored;
  return {
    ...parse(stored),
    password: isLocalConfigEncEnvelope(password) ? decryptLocalConfigString(password, home) : '',
  };
}

/** Takes the place of one with the same name. Without a password the one that is there stays, for the same server only. */
export function saveDatabase(home: string, name: string, wanted: Loose): Database {
  const database = parse({ ...wanted, name });
  const { type, file: path, host } = database;
  if (database.name === '') throw new Refusal(400, 'db_name_missing', 'The database needs a name');
  if (!(type === 'sqlite' ? path : host)) throw new Refusal(400, 'db_place_missing', 'It is not said where it is');
  const file = fileOf(home);
  const before = file.read().find((one) => text(one.name) === database.name);
  const others = file.read().filter((one) => one !== before);
  const given = text(wanted.password);
  const isSameLogin = before && loginOf(parse(before)) === loginOf(database);
  const password = given ? encryptLocalConfigString(given, home) : isSameLogin ? before.password : undefined;
  file.write([...others, { ...database, ...(password !== undefined && { password }) }]);
  return database;
}

const loginOf = ({ type, host, port, user }: Database) => JSON.stringify([type, host, port, user]);

export function removeDatabase(home: string, name: string): void {
  const file = fileOf(home);
  file.write(file.read().filter((one) => text(one.name) !== name));
}
