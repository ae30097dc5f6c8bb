// The AI employees: those that are shipped with the application and the account's own, whose files are followed.

import { join } from 'node:path';
import { codeVersion, shellResource } from '../../base/places/resources.ts';
import { onAppWillQuit } from '../../base/quitCleanups.ts';
import { bindRoleLoaderAccountReset } from '../../core/accounts/roleLoaderReset.ts';
import type { EngineRegistry } from '../../core/engines/registry.ts';
import { followRoles, rolePublisher } from '../../features/conversations/roles/reloadRoles.ts';
import { RoleLoader } from '../../features/conversations/roles/roleLoader.ts';
import type { RuntimeNeeds } from './runtimeNeeds.ts';

export interface RolesNeeds extends Pick<RuntimeNeeds, 'desktop' | 'scope' | 'settings'> {
  readonly engineRegistry: EngineRegistry;
}

/**
 * Gives back the loader after its files are followed and the change of accounts is bound, so
 * callers needn't set up either.
 */
export function openRoles({ desktop, scope, settings, engineRegistry }: RolesNeeds): RoleLoader {
  const { installation } = desktop;
  const rolesBaseDir = shellResource(installation, 'roles');
  // A plain string, worked out for the account in use now. It doesn't change by itself when the
  // account does; the cache path below is fixed in the same way.
  const custom = scope.accountPath('roles', 'custom');
  const roleLoader = new RoleLoader({
    directories: [
      { path: join(rolesBaseDir, 'bundled'), source: 'bundled' },
      { path: join(rolesBaseDir, 'community'), source: 'community' },
      { path: custom, source: 'custom' },
    ],
    cachePath: scope.accountPath('roles-index-v2.json'),
    watchCustom: true,
    version: codeVersion(installation),
  });
  // The same publisher serves changed files and changed accounts, so both reach the same engine
  // registry.
  const publish = rolePublisher(engineRegistry);
  // `followRoles` begins at once; its result is what runs at the end of the application.
  onAppWillQuit('roles', followRoles(roleLoader, publish));
  const { accountResets } = settings;
  // Gets `scope` itself rather than a path, so paths can be worked out again for the next account.
  bindRoleLoaderAccountReset({ accountResets, scope, roleLoader, rolesBaseDir, setBuiltinRoles: publish });
  return roleLoader;
}
