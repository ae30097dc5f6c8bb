// Everyone who ever signed in here, in one file of the cloud's folder. An account is found by its phone number, its
// e-mail address or, when it was opened with neither, the name that was typed.

import { randomBytes, randomUUID } from 'node:crypto';
import { join } from 'node:path';
import { sha256Hex } from '../src/base/digest.ts';
import { StateFile } from '../src/base/files/stateFile.ts';
import { list, number, record, text } from '../src/base/loose.ts';

export interface Account {
  readonly id: string;
  /** Never empty: much of the application knows people by it. */
  readonly phone: string;
  readonly email: string;
  readonly username: string;
  readonly displayName: string;
  readonly nickname: string;
  readonly avatar: string;
  /** The phone number of the main account that it belongs to; empty for a main account. */
  readonly masterPhone: string;
  /** Empty while the account is entered by codes only. */
  readonly passwordHash: string;
  /** How often the password was changed; sessions of an earlier one are over. */
  readonly generation: number;
  readonly createdAt: string;
}

export type Identity = Partial<Pick<Account, 'phone' | 'email' | 'username'>>;

interface Stored {
  /** Signs sessions and keys. */
  readonly secret: string;
  readonly accounts: readonly Account[];
}

export function identityOf(typed: string): Identity {
  const identifier = typed.trim().toLowerCase();
  if (identifier.includes('@')) return { email: identifier };
  const phone = /^(?:\+?86)?(1\d{10})$/.exec(identifier)?.[1];
  return phone ? { phone } : { username: identifier };
}

export class Accounts {
  readonly #path: string;
  /** Signs sessions and keys. */
  readonly secret: string;

  constructor(folder: string) {
    this.#path = join(folder, 'accounts.json');
    const file = this.#file();
    const stored = file.read();
    file.write(stored);
    this.secret = stored.secret;
  }

  /** Read anew each time: another cloud may use the same folder. */
  #file(): StateFile<Stored> {
    return new StateFile(this.#path, parseStored);
  }

  #all(): readonly Account[] {
    return this.#file().read().accounts;
  }

  #write(accounts: readonly Account[]): void {
    this.#file().write({ secret: this.secret, accounts });
  }

  byId(id: string): Account | undefined {
    return this.#all().find((account) => account.id === id);
  }

  find(identity: Identity): Account | undefined {
    const wanted = Object.entries(identity).filter(([, value]) => value !== '');
    return this.#all().find((account) => wanted.some(([name, value]) => account[name as keyof Identity] === value));
  }

  /** The sub-accounts of the main account with this phone number. */
  membersOf(phone: string): readonly Account[] {
    return this.#all().filter(({ masterPhone }) => phone !== '' && masterPhone === phone);
  }

  add(identity: Identity, fields: Partial<Account> = {}): Account {
    const accounts = this.#all();
    const name = identity.email || identity.phone || identity.username || '';
    // The same person gets the same id, and so finds their work again, even after the cloud's folder was deleted.
    const usualId = `u${sha256Hex(name).slice(0, 16)}`;
    const account: Account = {
      id: this.byId(usualId) ? `u${randomUUID().replaceAll('-', '')}` : usualId,
      phone: phoneFor(name),
      email: '',
      username: '',
      displayName: name.replace(/@.*/, ''),
      nickname: '',
      avatar: '',
      masterPhone: '',
      passwordHash: '',
      generation: 0,
      createdAt: new Date().toISOString(),
      ...identity,
      ...fields,
    };
    this.#write([...accounts, account]);
    return account;
  }

  /** A new password ends all earlier sessions. */
  change({ id }: Account, fields: Partial<Omit<Account, 'id' | 'generation'>>): Account {
    const accounts = this.#all();
    const before = accounts.find((account) => account.id === id);
    if (!before) throw new Error(`no account ${id}`);
    const changed = { ...before, ...fields, generation: before.generation + (fields.passwordHash ? 1 : 0) };
    this.#write(accounts.map((account) => (account === before ? changed : account)));
    return changed;
  }
}

/** Always the same for the same person, and hardly ever the number of somebody else. */
const phoneFor = (name: string) =>
  `138${String(Number.parseInt(sha256Hex(name).slice(-8), 16) % 1e8).padStart(8, '0')}`;

function parseStored(stored: unknown): Stored {
  const { secret, accounts } = record(stored);
  return {
    secret: text(secret) || randomBytes(32).toString('hex'),
    accounts: list(accounts)
      .map(record)
      .filter(({ id }) => text(id) !== '')
      .map((account) => ({
        id: text(account.id),
        phone: text(account.phone),
        email: text(account.email),
        username: text(account.username),
        displayName: text(account.displayName),
        nickname: text(account.nickname),
        avatar: text(account.avatar),
        masterPhone: text(account.masterPhone),
        passwordHash: text(account.passwordHash),
        generation: number(account.generation),
        createdAt: text(account.createdAt),
      })),
  };
}
