// The accounts that this device knows, which of them the next start opens, and which superseded account keys lead to
// which account. A damaged file is set aside; one that can't be read now is never written over, so no account gets lost.

import { readdirSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { parseJsonFile } from '../../base/files/jsonFile.ts';
import { StateFile } from '../../base/files/stateFile.ts';
import { type Loose, record, text } from '../../base/loose.ts';
import {
  deriveAccountKey,
  fieldText,
  phoneOf,
  type RegistryEntry,
  registryEntryForUser,
  userIdOf,
} from './userRecord.ts';

export interface Registry {
  /** The account that the next start opens. */
  readonly activeKey: string | undefined;
  readonly accounts: Readonly<Record<string, RegistryEntry>>;
}

/** From a superseded account key to the one that took its place. */
export type AccountLinks = Readonly<Record<string, string>>;

const accountKey = /^[0-9a-f]{16}$/;
const MAX_HOPS = 8;
const SESSION_FILE = join('auth', 'service-auth-session.json');

export class AccountRegistry {
  readonly #accountsFolder: string;
  readonly #registry: StateFile<Registry>;
  readonly #links: StateFile<{ readonly links: AccountLinks }>;

  constructor(accountsFolder: string) {
    this.#accountsFolder = accountsFolder;
    this.#registry = new StateFile(join(accountsFolder, 'registry.json'), parseRegistry);
    this.#links = new StateFile(join(accountsFolder, 'account-links.json'), parseLinks);
  }

  readRegistry(): Registry {
    return this.#registry.read();
  }

  writeRegistry(registry: Registry): void {
    this.#registry.write(registry);
  }

  /** Without an entry only the active key changes. */
  setRegistryActive(key: string, entry: RegistryEntry = {}): void {
    const { accounts } = this.readRegistry();
    const known = accounts[key];
    const serverUserId = known?.serverUserId || entry.serverUserId;
    const merged = { ...known, ...entry, ...(serverUserId && { serverUserId }) };
    this.writeRegistry({ activeKey: key, accounts: { ...accounts, [key]: merged } });
  }

  /** The account in this home has a new id, which leads here from now on. */
  renewOwner(key: string, user: unknown): void {
    const { activeKey, accounts } = this.readRegistry();
    const entry = { ...accounts[key], ...registryEntryForUser(user, new Date().toISOString()) };
    const ownKey = deriveAccountKey(user);
    const { [key]: _, ...links } = this.listAccountLinks();
    if (ownKey && ownKey !== key) this.#links.write({ links: { ...links, [ownKey]: key } });
    this.writeRegistry({ activeKey, accounts: { ...accounts, [key]: entry } });
  }

  removeRegistryAccount(key: string): void {
    const { activeKey, accounts } = this.readRegistry();
    if (!(key in accounts)) return;
    const { [key]: _, ...others } = accounts;
    this.writeRegistry({ activeKey, accounts: others });
  }

  listAccountLinks(): AccountLinks {
    return this.#links.read().links;
  }

  removeAccountLink(alias: string): void {
    const { [alias]: _, ...others } = this.listAccountLinks();
    this.#links.write({ links: others });
  }

  /** Follows the links from a key to the account in use today. */
  resolveAccountKey(key: string): string;
  resolveAccountKey(key: string | undefined): string | undefined;
  resolveAccountKey(key: string | undefined): string | undefined {
    const links = this.listAccountLinks();
    const seen = new Set([key]);
    let current = key;
    for (let hop = 0; hop < MAX_HOPS; hop++) {
      const next = text(links[current ?? '']);
      if (!next || seen.has(next)) break;
      seen.add(next);
      current = next;
    }
    return current;
  }

  /** The keys of all homes on this device, in the order of the folder. */
  accountKeys(): string[] {
    try {
      return readdirSync(this.#accountsFolder).filter((name) => accountKey.test(name));
    } catch {
      return []; // nobody has signed in on this device yet
    }
  }

  sessionPath(key: string): string {
    return join(this.#accountsFolder, key, SESSION_FILE);
  }

  /** The saved session of a home; its secrets are sealed. Nothing when there is none or it can't be read. */
  readHomeSession(key: string): Loose | undefined {
    try {
      return record(parseJsonFile(readFileSync(this.sessionPath(key), 'utf8')));
    } catch {
      return undefined;
    }
  }

  readHomeUserId(key: string): string | undefined {
    const session = this.readHomeSession(key);
    return userIdOf(session?.user ?? session) || undefined;
  }

  /** The account whose saved session belongs to this phone. */
  findAccountKeyByPhone(phone: unknown): string | undefined {
    const wanted = fieldText(phone);
    const belongs = (key: string) => phoneOf(this.readHomeSession(key)?.user) === wanted;
    return wanted ? this.resolveAccountKey(this.accountKeys().find(belongs)) : undefined;
  }

  /** The home whose usable session was written last. */
  findActiveKeyFromAccountSessions(): string | undefined {
    let newest: { readonly key: string; readonly writtenAt: number } | undefined;
    for (const key of this.accountKeys()) {
      const token = this.readHomeSession(key)?.accessToken;
      // A sealed token is a record.
      if (!fieldText(token) && Object.keys(record(token)).length === 0) continue;
      const writtenAt = statSync(this.sessionPath(key), { throwIfNoEntry: false })?.mtimeMs ?? 0;
      if (!newest || writtenAt > newest.writtenAt) newest = { key, writtenAt };
    }
    return newest?.key;
  }
}

function parseRegistry(stored: unknown): Registry {
  const { activeKey, accounts } = record(stored);
  const entries = Object.entries(record(accounts)).map(([key, entry]) => [key, record(entry)]);
  return { activeKey: text(activeKey) || undefined, accounts: Object.fromEntries(entries) };
}

function parseLinks(stored: unknown): { links: AccountLinks } {
  const links = Object.entries(record(record(stored).links)).filter(([, canonical]) => text(canonical) !== '');
  return { links: Object.fromEntries(links) as AccountLinks };
}
