// Databases that a main account shares with its sub-accounts on this computer. A share only points to the main account's
// own entry: a new password reaches everybody, and what is taken back is gone at once.

import { appendFileSync, mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { StateFile } from '../../src/base/files/stateFile.ts';
import { type Loose, list, record, text } from '../../src/base/loose.ts';
import { Refusal } from '../service/refusal.ts';
import { databasesOf } from './databases.ts';

/** Who the agent works for, as the desktop says in its variables. */
export interface Identity {
  /** Where the team's shares lie; empty while nobody is signed in. */
  readonly folder: string;
  readonly account: string;
  /** The main account; empty for a main account. */
  readonly master: string;
  readonly department: string;
}

interface Share {
  /** The main account. */
  readonly owner: string;
  /** The home of its agent. */
  readonly home: string;
  readonly name: string;
  readonly accounts: readonly string[];
  readonly departments: readonly string[];
  /** ISO time. */
  readonly updated_at: string;
}

export function identityIn(variables: Readonly<Record<string, string | undefined>>): Identity {
  return {
    folder: variables.QUORVANE_SHARED_CREDENTIALS_DIR ?? '',
    account: variables.QUORVANE_ACCOUNT_ID ?? '',
    master: variables.QUORVANE_ACCOUNT_MASTER_ID ?? '',
    department: variables.QUORVANE_ACCOUNT_DEPARTMENT ?? '',
  };
}

const texts = (value: unknown) => [...new Set(list(value).map((one) => text(one).trim()))].filter(Boolean);

const fileIn = (folder: string) =>
  new StateFile(join(folder, 'database-shares.json'), (stored): readonly Share[] =>
    list(stored)
      .map(record)
      .map(({ owner, home, name, accounts, departments, updated_at }) => ({
        owner: text(owner),
        home: text(home),
        name: text(name),
        accounts: texts(accounts),
        departments: texts(departments),
        updated_at: text(updated_at),
      })),
  );

const logIn = (folder: string) => join(folder, 'database-shares.jsonl');

const isFor = ({ account, master, department }: Identity, { owner, accounts, departments }: Share) =>
  master !== '' && owner === master && (accounts.includes(account) || departments.includes(department));

/** What others share with this account, with the home where each stands. */
export function sharedWith(identity: Identity): readonly Pick<Share, 'name' | 'home'>[] {
  if (!identity.folder || !identity.master) return [];
  const shares = fileIn(identity.folder)
    .read()
    .filter((share) => isFor(identity, share));
  return shares.filter(({ home, name }) => databasesOf(home).some((one) => one.name === name));
}

export function shareStatus(identity: Identity): Loose {
  const { folder, account, master } = identity;
  const own = folder && !master ? fileIn(folder).read() : [];
  return {
    shares: own
      .filter(({ owner }) => owner === account)
      .map(({ name, accounts, departments, updated_at }) => ({ name, accounts, departments, updated_at })),
    shared_sources: sharedWith(identity).map(({ name }) => name),
    shared_audit_log: folder ? logIn(folder) : null,
  };
}

/** "share" adds to whom it is for; "unshare" takes these away, or everybody when it names nobody. */
export function changeShare(home: string, identity: Identity, body: Loose): Loose {
  const { folder, account, master } = identity;
  const name = text(body.name).trim();
  const { action } = body;
  if (!folder || master) throw new Refusal(403, 'not_owner', 'Only a main account shares databases');
  if (action !== 'share' && action !== 'unshare') throw new Refusal(400, 'unknown_action', 'Share or unshare?');
  if (action === 'share' && !databasesOf(home).some((one) => one.name === name)) {
    throw new Refusal(404, 'db_not_found', `There is no database "${name}"`);
  }
  const accounts = texts(body.accounts);
  const departments = texts(body.departments);
  const file = fileIn(folder);
  const isThis = (share: Share) => share.owner === account && share.name === name;
  const before = file.read().find(isThis);
  const updated_at = new Date().toISOString();
  const change = (had: readonly string[] = [], named: readonly string[]) => {
    if (action === 'share') return [...new Set([...had, ...named])];
    return accounts.length + departments.length === 0 ? [] : had.filter((one) => !named.includes(one));
  };
  const share = {
    ...{ owner: account, home, name, updated_at },
    accounts: change(before?.accounts, accounts),
    departments: change(before?.departments, departments),
  };
  const isLeft = share.accounts.length + share.departments.length > 0;
  mkdirSync(folder, { recursive: true });
  file.write([...file.read().filter((other) => !isThis(other)), ...(isLeft ? [share] : [])]);
  const event = { event: action === 'share' ? 'grant' : 'revoke', owner: account, source: name, accounts, departments };
  appendFileSync(logIn(folder), `${JSON.stringify({ ...event, at: updated_at })}\n`, { mode: 0o600 });
  return { ok: true, ...shareStatus(identity) };
}
