// The account's own hooks, and what of them somebody has confirmed. A hook that isn't valid any more is left out.

import { messageOf } from '../../base/errors/messageOf.ts';
import type { Log } from '../../base/log/log.ts';
import { isRecord, list, record, text } from '../../base/loose.ts';
import type { HookDef } from '../../bridge/requests/hooks.ts';
import { AccountFile } from '../../core/accounts/accountFile.ts';
import type { AccountScope } from '../../core/accounts/accountScope.ts';
import { normalizeHookDef } from './hookDef.ts';

export interface StoredHooks {
  readonly version: 1;
  readonly hooks: readonly HookDef[];
  /** By the hook's id: `computeHookHash` of what was confirmed. */
  readonly trust: Readonly<Record<string, string>>;
}

const FILE = 'hooks/hooks.json';

export const openStoredHooks = (scope: Pick<AccountScope, 'accountPath'>, log: Log): AccountFile<StoredHooks> =>
  new AccountFile(scope, FILE, (stored) => {
    if (stored !== undefined && !isRecord(stored)) throw new Error('not a record');
    const { hooks, trust } = record(stored);
    const valid = list(hooks).flatMap((input) => {
      const { id, source } = record(input);
      try {
        return [normalizeHookDef(input, source === 'bundle' ? source : 'user')];
      } catch (error) {
        log.warn('hooks', 'hooks: skipped an invalid saved hook', { id: text(id), error: messageOf(error) });
        return [];
      }
    });
    const trusted = Object.entries(record(trust)).filter((entry): entry is [string, string] => text(entry[1]) !== '');
    return { version: 1, hooks: valid, trust: Object.fromEntries(trusted) };
  });
