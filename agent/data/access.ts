// Which of the company's data may be read, and by which models. The desktop keeps what the company says in the agent's home.

import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { isRecord, jsonIn, type Loose, list, text } from '../../src/base/loose.ts';
import { endpointIsOnPrem, type ModelPlace } from '../../src/base/onPremises.ts';
import { POLICY_FOLDER } from '../contract.ts';
import { Refusal } from '../service/refusal.ts';
import { databasesOf, type OpenedDatabase, openDatabase } from './databases.ts';
import { identityIn, sharedWith } from './shares.ts';

const EVERYTHING = '*';

interface DataPolicy {
  /** Nothing means everything. */
  readonly allowed?: readonly unknown[];
  readonly noEgress: readonly unknown[];
  readonly privateHosts: readonly string[];
}

/** What can't be read allows nothing, and lets nothing out. */
const NOTHING_ALLOWED: DataPolicy = { allowed: [], noEgress: [EVERYTHING], privateHosts: [] };

function policyIn(home: string): DataPolicy {
  let stored: string;
  try {
    stored = readFileSync(join(home, POLICY_FOLDER, 'data-source-grants.json'), 'utf8');
  } catch (error) {
    const isAbsent = (error as NodeJS.ErrnoException).code === 'ENOENT';
    return isAbsent ? { noEgress: [], privateHosts: [] } : NOTHING_ALLOWED;
  }
  const policy = jsonIn(stored);
  if (!isRecord(policy)) return NOTHING_ALLOWED;
  const { allowed, no_egress, private_hosts } = policy;
  return {
    ...(allowed !== undefined && { allowed: list(allowed) }),
    noEgress: list(no_egress),
    privateHosts: list(private_hosts).map((host) => text(host)),
  };
}

export interface DataReader {
  /** The agent's home. */
  readonly home: string;
  readonly variables: Readonly<Record<string, string | undefined>>;
}

/** Every database that this account knows, by name, with the home where it stands. Nothing takes a shared one's place. */
export function knownDatabases({ home, variables }: DataReader): ReadonlyMap<string, string> {
  const shared = sharedWith(identityIn(variables)).map((one) => [one.name, one.home] as const);
  return new Map([...databasesOf(home).map(({ name }) => [name, home] as const), ...shared]);
}

/** The name that a call asks for; empty when it asks which there are. */
export const databaseIn = ({ source }: Loose): string => text(source).trim().replace(/^db:/, '');

/** Fails with the rule that forbids it. */
export function openGranted(reader: DataReader, name: string): OpenedDatabase {
  const { allowed } = policyIn(reader.home);
  const key = `db:${name}`;
  const isShared = () => sharedWith(identityIn(reader.variables)).some((one) => one.name === name);
  if (allowed && !allowed.includes(EVERYTHING) && !allowed.includes(key) && !isShared()) {
    const rule = `The company's data-source grants don't allow this account to read "${key}".`;
    throw new Refusal(403, 'db_not_granted', `${rule} The main account can allow it: 企业数据 → 数据源权限`);
  }
  const known = knownDatabases(reader);
  const found = openDatabase(known.get(name) ?? reader.home, name);
  if (found) return found;
  throw new Refusal(
    404,
    'db_not_found',
    `There is no database "${name}". Known: ${[...known.keys()].join(', ') || 'none'}`,
  );
}

/** Whether the model may only see masked data. Fails when it may not see this source's data at all. */
export function isOutsideModel(reader: DataReader, name: string, model: ModelPlace | undefined): boolean {
  if (!mustStayFrom(reader, name, model)) return !isOwnModel(reader, name, model);
  const rule = `"db:${name}" is marked 「不出网」: its data must not leave the company, and this model is not the company's own.`;
  throw new Refusal(403, 'data_residency_blocked', `${rule} See 企业数据 → 私有化 / 脱敏`);
}

/** Whether this source's data must not reach the model, in whichever way. */
export function mustStayFrom(reader: DataReader, name: string, model: ModelPlace | undefined): boolean {
  const marked = [...ownerPolicy(reader, name).noEgress, ...policyIn(reader.home).noEgress];
  return marked.some((mark) => mark === `db:${name}` || mark === EVERYTHING) && !isOwnModel(reader, name, model);
}

const isOwnModel = (reader: DataReader, name: string, model: ModelPlace | undefined): boolean =>
  endpointIsOnPrem(model, ownerPolicy(reader, name).privateHosts);

/** Whoever shares a database says where its data may go. */
const ownerPolicy = (reader: DataReader, name: string): DataPolicy =>
  policyIn(knownDatabases(reader).get(name) ?? reader.home);
