// Where everything lives: the device's own files in the device root, an account's in its home. Stores ask for their
// folder whenever they read or write and listen for account switches to drop what they hold of the previous account.

import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { flushCoalescedWritesSync } from '../../base/files/coalescedWrite.ts';
import { parseJsonFile } from '../../base/files/jsonFile.ts';
import { record, text } from '../../base/loose.ts';
import { AccountRegistry } from './accountRegistry.ts';

export class AccountScope {
  readonly registry: AccountRegistry;
  readonly #deviceRoot: string;
  readonly #leaving = new Set<() => void>();
  readonly #saving = new Set<() => void>();
  readonly #listeners = new Set<() => void>();
  #activeKey: string | undefined;

  constructor(deviceRoot: string) {
    this.#deviceRoot = deviceRoot;
    this.registry = new AccountRegistry(this.devicePath('accounts'));
  }

  // These name places; whoever writes there creates the folders.

  deviceRoot(): string {
    return this.#deviceRoot;
  }

  devicePath(...segments: string[]): string {
    return join(this.#deviceRoot, ...segments);
  }

  accountHomeRoot(key: string): string {
    return this.devicePath('accounts', key);
  }

  registryPath(): string {
    return this.devicePath('accounts', 'registry.json');
  }

  /** The active account's home; the device root until somebody signs in for the first time. */
  privateRoot(): string {
    return this.#activeKey ? this.accountHomeRoot(this.#activeKey) : this.#deviceRoot;
  }

  accountPath(...segments: string[]): string {
    return join(this.privateRoot(), ...segments);
  }

  /** Stays after a sign-out, until somebody else signs in. */
  getActiveAccountKey(): string | undefined {
    return this.#activeKey;
  }

  /** What still waits to be written reaches the previous home first. The registry is the caller's to write. */
  setActiveAccountKey(key: string | undefined): void {
    if (key === this.#activeKey) return;
    tell(this.#leaving);
    flushCoalescedWritesSync();
    this.#activeKey = key;
    tell(this.#listeners);
  }

  /** The listener runs before each switch, for what has to be kept in the home that is left. */
  beforeAccountKeyChange(listener: () => void): () => void {
    return subscribe(this.#leaving, listener);
  }

  /** The listener runs after each switch, in the order of registration. Gives the function that ends it. */
  onAccountKeyChange(listener: () => void): () => void {
    return subscribe(this.#listeners, listener);
  }

  /** The listener runs before the home is copied, for what is written only now and then. */
  beforeCopy(listener: () => void): () => void {
    return subscribe(this.#saving, listener);
  }

  /** Whoever copies the home calls it first: what is known by then is in the files. */
  saveForCopy(): void {
    tell(this.#saving);
    flushCoalescedWritesSync();
  }

  /** Where the user put the shared memory database, for example on a network share. */
  readClusterMemPath(): string | undefined {
    return this.#readConfiguredPath('cluster-memory-path.json');
  }

  /** Where the user wants the results of cluster dispatches. */
  readClusterResultsPath(): string | undefined {
    return this.#readConfiguredPath('cluster-results-path.json');
  }

  #readConfiguredPath(name: string): string | undefined {
    try {
      return text(record(parseJsonFile(readFileSync(this.accountPath(name), 'utf8'))).path).trim() || undefined;
    } catch {
      return undefined; // nothing configured
    }
  }
}

function subscribe(listeners: Set<() => void>, listener: () => void): () => void {
  const registered = () => listener();
  listeners.add(registered);
  return () => void listeners.delete(registered);
}

function tell(listeners: ReadonlySet<() => void>): void {
  for (const listener of [...listeners]) {
    try {
      listener();
    } catch (error) {
      process.emitWarning(`A listener of the account's home failed: ${error}`, 'AccountHomeWarning');
    }
  }
}
