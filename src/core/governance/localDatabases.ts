// Whether AI employees may connect to databases on this computer. The main account decides it for the device.

import { ENVIRONMENT } from '../../../agent/contract.ts';
import { CodedError } from '../../base/codedError.ts';
import { StateFile } from '../../base/files/stateFile.ts';
import { number, record, text } from '../../base/loose.ts';
import { t } from '../../base/texts/translate.ts';
import type { AccountScope } from '../accounts/accountScope.ts';
import { isAccountOwner, phoneOf, userIdOf } from '../accounts/userRecord.ts';

/** Tells agents: "1" when they may, else absent. */
export const DB_ALLOW_LOOPBACK_ENV = ENVIRONMENT.allowsLocalDatabases;

export interface DbLoopbackPolicy {
  readonly allowLoopback: boolean;
  /** Milliseconds since 1970; 0 while nobody has decided. */
  readonly updatedAt: number;
  /** The phone number or id of whoever decided. */
  readonly updatedBy: string;
}

export interface LocalDatabasesNeeds {
  readonly scope: Pick<AccountScope, 'devicePath'>;
  /** Who is signed in. */
  readonly currentUser: () => unknown;
  readonly now?: () => number;
}

export class LocalDatabases {
  readonly #file: StateFile<DbLoopbackPolicy>;
  readonly #needs: LocalDatabasesNeeds;

  constructor(needs: LocalDatabasesNeeds) {
    this.#needs = needs;
    this.#file = new StateFile(needs.scope.devicePath('local-databases.json'), (stored) => {
      const { allowLoopback, updatedAt, updatedBy } = record(stored);
      return { allowLoopback: allowLoopback === true, updatedAt: number(updatedAt), updatedBy: text(updatedBy) };
    });
  }

  readDbLoopbackPolicy(): DbLoopbackPolicy {
    return this.#file.read();
  }

  /** Agents hear of it when they start anew. */
  setDbLoopbackAllowed(allow: unknown): { readonly allowLoopback: boolean; readonly changed: boolean } {
    const { currentUser, now = Date.now } = this.#needs;
    const user = currentUser();
    if (!isAccountOwner(user)) {
      throw new CodedError('OWNER_REQUIRED', t('只有主账号能修改「允许连接本机数据库」'));
    }
    const allowLoopback = allow === true;
    if (allowLoopback === this.#file.read().allowLoopback) return { allowLoopback, changed: false };
    this.#file.write({ allowLoopback, updatedAt: now(), updatedBy: phoneOf(user) || userIdOf(user) });
    return { allowLoopback, changed: true };
  }

  variables(): Record<string, string> {
    return this.#file.read().allowLoopback ? { [DB_ALLOW_LOOPBACK_ENV]: '1' } : {};
  }
}
