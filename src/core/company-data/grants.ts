// Which of the company's data each sub-account may use. Its main account decides that, on this computer or through the
// vendor's service, whose word wins.

import { CodedError } from '../../base/codedError.ts';
import { StateFile } from '../../base/files/stateFile.ts';
import { list, record, text } from '../../base/loose.ts';
import { t } from '../../base/texts/translate.ts';
import type { AccountScope } from '../accounts/accountScope.ts';
import { fieldText, phoneOf, userIdOf } from '../accounts/userRecord.ts';

/** "db:", "erp:" or "intranet_api:" and a name. Lists also know "*" for everything and "erp:*" for every kind of document. */
export type DataSourceRef = string;
export type GrantList = readonly DataSourceRef[];
/** By the sub-account's phone number. */
export type Grants = Readonly<Record<string, GrantList>>;
/** By each name of a main account. */
type GrantsTable = Readonly<Record<string, Grants>>;

export interface GrantNeeds {
  readonly scope: Pick<AccountScope, 'devicePath' | 'onAccountKeyChange'>;
  /** Who is signed in. */
  readonly currentUser: () => unknown;
}

/** What the vendor's service adds. */
export interface TeamGrants {
  /** What it grants to whoever is signed in: null is no restriction, nothing means that it has no word on them. */
  readonly teamSources?: () => GrantList | null | undefined;
  /** Called after each change that was made here. */
  readonly onWrite?: () => void;
}

/** Texts without blanks around them, each once. */
export const strList = (value: unknown): readonly string[] => [
  ...new Set(
    list(value)
      .map((one) => text(one).trim())
      .filter(Boolean),
  ),
];
export const normalizeGrantList = strList;

/** A main account's names: its sub-accounts carry the same as `masterPhone` and `masterId`. */
export const ownerGrantKeys = (user: unknown): readonly string[] => [phoneOf(user), userIdOf(user)].filter(Boolean);

export const notGrantedMessage = (key: DataSourceRef): string =>
  t('这个账号没有「{p0}」的数据源权限，请主账号在「企业数据 → 数据源权限」里开通', { p0: key });

export const notGranted = (key: DataSourceRef): CodedError =>
  new CodedError('DATA_SOURCE_NOT_GRANTED', notGrantedMessage(key));

const NOTHING_STORED: GrantsTable = {};

function parseTable(stored: unknown): GrantsTable {
  if (stored === undefined) return NOTHING_STORED;
  const grantsIn = (grants: unknown): Grants =>
    Object.fromEntries(Object.entries(record(grants)).map(([phone, sources]) => [phone, strList(sources)]));
  return Object.fromEntries(Object.entries(record(stored)).map(([master, grants]) => [master, grantsIn(grants)]));
}

export class DataSourceGrants {
  readonly #file: StateFile<GrantsTable>;
  readonly #currentUser: () => unknown;
  readonly #listeners = new Set<() => void>();
  #team: TeamGrants = {};
  /** Databases that the main account shares with this one. */
  #sharedToMe: ReadonlySet<string> = new Set();

  constructor({ scope, currentUser }: GrantNeeds) {
    this.#file = new StateFile(scope.devicePath('data-source-grants.json'), parseTable);
    this.#currentUser = currentUser;
    scope.onAccountKeyChange(() => this.noteSharedSources([]));
  }

  configureDataSourceGrants(team: TeamGrants): void {
    this.#team = { ...this.#team, ...team };
  }

  grantsOfMaster(keys: readonly string[]): Grants {
    const table = this.#file.read();
    return Object.assign({}, ...keys.toReversed().map((key) => table[key]));
  }

  /** False while nothing was ever decided on this computer, also when its table was lost. */
  hasDecisionsOf(keys: readonly string[]): boolean {
    const table = this.#file.read();
    return keys.some((key) => table[key] !== undefined);
  }

  /** Null lifts every restriction. Gives what is stored then. */
  setGrant(master: readonly string[], subPhone: string, sources: unknown): GrantList | null {
    const { [subPhone]: _, ...others } = this.grantsOfMaster(master);
    const stored = sources === null ? null : normalizeGrantList(sources);
    this.#write(master, stored ? { ...others, [subPhone]: stored } : others);
    this.#team.onWrite?.();
    return stored;
  }

  /** Takes over what only the service holds. `skipPhones` were decided here before. True when that changed anything. */
  hydrateMasterGrants(master: readonly string[], serverGrants: unknown, skipPhones: ReadonlySet<string>): boolean {
    if (master.length === 0) return false;
    const known = this.grantsOfMaster(master);
    const added = Object.entries(record(serverGrants)).filter(
      ([phone, sources]) => phone !== '' && Array.isArray(sources) && !known[phone] && !skipPhones.has(phone),
    );
    if (added.length === 0) return false;
    const cleaned = added.map(([phone, sources]) => [phone, normalizeGrantList(sources)]);
    this.#write(master, { ...known, ...Object.fromEntries(cleaned) });
    return true;
  }

  /** Sub-accounts without a list may use everything as it is. */
  syncShareIntoGrants(
    master: readonly string[],
    sourceName: string,
    subPhones: readonly string[],
    mode: 'share' | 'unshare',
  ): void {
    const key = `db:${sourceName}`;
    const grants = this.grantsOfMaster(master);
    const changed = subPhones.flatMap((phone) => {
      const had = grants[phone];
      if (!had || had.includes(key) === (mode === 'share')) return [];
      return [[phone, mode === 'share' ? [...had, key] : had.filter((one) => one !== key)]];
    });
    if (changed.length === 0) return;
    this.#write(master, { ...grants, ...Object.fromEntries(changed) });
    this.#team.onWrite?.();
  }

  /** Of whoever is signed in; null is no restriction. */
  allowedSourcesForCurrentUser(): GrantList | null {
    const fromTeam = attempt(() => this.#team.teamSources?.());
    if (fromTeam !== undefined) return fromTeam;
    const user = record(attempt(this.#currentUser));
    const master = [fieldText(user.masterPhone), fieldText(user.masterId)].filter(Boolean);
    const own = phoneOf(user) || userIdOf(user);
    if (own === '' || master.length === 0) return null;
    // While nobody can read what was decided, nothing is allowed.
    const isLost = this.#file.read() === NOTHING_STORED && this.#file.wasDamaged();
    if (isLost || !this.#file.isReadable()) return [];
    return this.grantsOfMaster(master)[own] ?? null;
  }

  isSourceAllowed(key: DataSourceRef, allowed = this.allowedSourcesForCurrentUser()): boolean {
    if (allowed === null || allowed.includes('*') || allowed.includes(key)) return true;
    if (key.startsWith('db:')) return this.#sharedToMe.has(key.slice('db:'.length));
    return key.startsWith('erp:') && allowed.includes('erp:*');
  }

  /** All that are shared now: what isn't named any more was taken back. */
  noteSharedSources(names: readonly string[]): void {
    this.#sharedToMe = new Set(names);
  }

  /** Gives the function that ends it. */
  onDataSourceGrantsChanged(listener: () => void): () => void {
    const registered = () => listener();
    this.#listeners.add(registered);
    return () => void this.#listeners.delete(registered);
  }

  notifyDataSourceGrantsChanged(): void {
    for (const listener of [...this.#listeners]) listener();
  }

  /** Under each of the main account's names: sub-accounts may know only one of them. */
  #write(master: readonly string[], grants: Grants): void {
    this.#file.write({ ...this.#file.read(), ...Object.fromEntries(master.map((key) => [key, grants])) });
    this.notifyDataSourceGrantsChanged();
  }
}

/** Nothing when it fails. */
function attempt<Value>(read: () => Value): Value | undefined {
  try {
    return read();
  } catch {
    return undefined;
  }
}
