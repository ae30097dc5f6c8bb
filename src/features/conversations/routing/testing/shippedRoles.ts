// The employees and translations that are shipped with the application, as a router meets them.

import { join } from 'node:path';
import { openDictionaries } from '../../../../base/texts/dictionaries.ts';
import { generalAssistant } from '../../roles/generalAssistant.ts';
import { buildPmRoleBody } from '../../roles/projectManager.ts';
import { RoleLoader } from '../../roles/roleLoader.ts';

const root = join(import.meta.dirname, '..', '..', '..', '..', '..');

export function shippedRoles() {
  openDictionaries([join(root, 'src')]);
  const directories = [{ path: join(root, 'resources', 'roles', 'bundled'), source: 'bundled' }] as const;
  const loader = new RoleLoader({ directories, watchCustom: false, version: '1' });
  return [generalAssistant, buildPmRoleBody(), ...loader.loadAll()];
}
