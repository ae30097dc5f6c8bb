// Expert roles of the account in use: after an account reset the role loader reads that account's own roles, besides
// those that everybody has.

import { join } from 'node:path';
import type { AccountResets } from './accountReset.ts';
import type { AccountScope } from './accountScope.ts';

export interface ResettableRoleLoader<Role> {
  readonly config?: {
    directories: readonly { readonly path: string; readonly source: 'bundled' | 'community' | 'custom' }[];
    cachePath?: string;
  };
  readonly cache: { clear(): void };
  loadAll(): readonly Role[];
  startWatching(): void;
  stopWatching(): void;
}

export interface RoleReset<Role> {
  readonly accountResets: Pick<AccountResets, 'onAccountReset'>;
  readonly scope: Pick<AccountScope, 'accountPath'>;
  readonly roleLoader: ResettableRoleLoader<Role>;
  /** Where the roles that everybody has lie. */
  readonly rolesBaseDir: string;
  readonly setBuiltinRoles: (roles: readonly Role[]) => void;
}

/** Gives the function that ends it. */
export function bindRoleLoaderAccountReset<Role>(reset: RoleReset<Role>): () => void {
  const { accountResets, scope, roleLoader, rolesBaseDir, setBuiltinRoles } = reset;
  return accountResets.onAccountReset(() => {
    roleLoader.stopWatching();
    const custom = scope.accountPath('roles', 'custom');
    if (roleLoader.config) {
      roleLoader.config.directories = [
        { path: join(rolesBaseDir, 'bundled'), source: 'bundled' },
        { path: join(rolesBaseDir, 'community'), source: 'community' },
        { path: custom, source: 'custom' },
      ];
      roleLoader.config.cachePath = scope.accountPath('roles-index-v2.json');
    }
    roleLoader.cache.clear();
    setBuiltinRoles(roleLoader.loadAll());
    roleLoader.startWatching();
  });
}
