// An account's secrets by name, such as tokens and the keys of connectors: one file in the account's home that holds
// nothing but sealed values. A secret is on disk before the call returns.

import { type Loose, record } from '../../base/loose.ts';
import { AccountFile } from './accountFile.ts';
import type { AccountScope } from './accountScope.ts';
import type { SealedFields } from './sealedFields.ts';

export class ConnectorSecretStore {
  readonly #file: AccountFile<Loose>;
  readonly #sealedFields: Pick<SealedFields, 'seal' | 'open'>;

  /** The file's name may lead into a folder. */
  constructor(
    scope: Pick<AccountScope, 'accountPath'>,
    fileName: string,
    sealedFields: Pick<SealedFields, 'seal' | 'open'>,
  ) {
    this.#file = new AccountFile(scope, fileName, record);
    this.#sealedFields = sealedFields;
  }

  /** The names of all stored secrets. */
  refs(): readonly string[] {
    return Object.keys(this.#file.read());
  }

  /** Nothing when there is none, or when it can't be opened. */
  get(ref: string): string | undefined {
    const stored = this.#file.read();
    return Object.hasOwn(stored, ref) ? this.#sealedFields.open(stored[ref]) : undefined;
  }

  /** Fails when it can't be sealed or saved; what was stored then stays. */
  set(ref: string, value: string): void {
    this.#file.write({ ...this.#file.read(), [ref]: this.#sealedFields.seal(value) });
  }

  delete(...refs: readonly string[]): void {
    const stored = Object.entries(this.#file.read());
    const kept = stored.filter(([ref]) => !refs.includes(ref));
    if (kept.length < stored.length) this.#file.write(Object.fromEntries(kept));
  }
}
