// Makes loaded employees known: to everybody who looks one up, to the engines that some of them run on, and to windows. This
// is the only way in, whatever changed the files.

import { broadcast } from '../../../bridge/pushes.ts';
import type { EngineRegistry } from '../../../core/engines/registry.ts';
import { BUILTIN_ROLES, type LoadedRole, setBuiltinRoles } from './catalogue.ts';
import type { RoleLoader } from './roleLoader.ts';

export type PublishRoles = (loaded: readonly LoadedRole[]) => void;

export const rolePublisher =
  (engineRegistry: Pick<EngineRegistry, 'setRoleEngineMapping'>): PublishRoles =>
  (loaded) => {
    setBuiltinRoles(loaded);
    engineRegistry.setRoleEngineMapping(BUILTIN_ROLES.map(({ id, engine }) => [id, engine]));
    broadcast('EXPERTS_CHANGED', undefined);
  };

/** Loads the roles and follows their files. Gives the function that ends it. */
export function followRoles(roleLoader: RoleLoader, publish: PublishRoles): () => void {
  const publishAgain = () => publish(roleLoader.getAll());
  roleLoader.on('role:updated', publishAgain);
  roleLoader.on('role:removed', publishAgain);
  publish(roleLoader.loadAll());
  roleLoader.startWatching();
  return () => {
    roleLoader.stopWatching();
    roleLoader.off('role:updated', publishAgain);
    roleLoader.off('role:removed', publishAgain);
  };
}
