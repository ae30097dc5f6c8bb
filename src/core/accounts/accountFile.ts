// A small JSON file in the active account's home: read once, read anew after an account switch. A damaged file is set
// aside, and a file that can't be read now is never written over.

import { StateFile, type StateFileOptions } from '../../base/files/stateFile.ts';
import type { AccountScope } from './accountScope.ts';

export class AccountFile<T> {
  readonly #scope: Pick<AccountScope, 'accountPath'>;
  readonly #name: string;
  readonly #parse: (stored: unknown) => T;
  readonly #options: StateFileOptions | undefined;
  #open: { readonly path: string; readonly file: StateFile<T> } | undefined;

  /** The name may lead into a folder. `parse` gets undefined when nothing is stored; when it throws, the file is damaged. */
  constructor(
    scope: Pick<AccountScope, 'accountPath'>,
    name: string,
    parse: (stored: unknown) => T,
    options?: StateFileOptions,
  ) {
    this.#scope = scope;
    this.#name = name;
    this.#parse = parse;
    this.#options = options;
  }

  read(): T {
    return this.#current().read();
  }

  /** For files that people edit by hand: what they changed counts. */
  readAgain(): T {
    return this.#current().readAgain();
  }

  /** False while the file is there but can't be read: `read` then gives the state of an empty one. */
  isReadable(): boolean {
    return this.#current().isReadable();
  }

  /** True when the file's content was set aside, and this is the state of an empty one since then. */
  wasDamaged(): boolean {
    return this.#current().wasDamaged();
  }

  /** On disk before it returns; fails when it can't be saved. */
  write(value: T): void {
    this.#current().write(value);
  }

  #current(): StateFile<T> {
    const path = this.#scope.accountPath(this.#name);
    if (this.#open?.path !== path) this.#open = { path, file: new StateFile(path, this.#parse, this.#options) };
    return this.#open.file;
  }
}
