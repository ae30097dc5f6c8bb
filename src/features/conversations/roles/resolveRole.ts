// Finds the employee behind a role id. It never fails: for one that isn't there, the general assistant answers.

import type { Log } from '../../../base/log/log.ts';
import { GENERAL_ASSISTANT } from '../conversation.ts';
import { BUILTIN_ROLES, inUiLanguage, type LoadedRole } from './catalogue.ts';
import { generalAssistant } from './generalAssistant.ts';

export interface RoleLookup {
  readonly roleLoader: { get(roleId: string): LoadedRole | undefined };
  readonly log: Log;
}

/** With its name in the current language. */
export function resolveRoleById({ roleLoader, log }: RoleLookup, roleId = ''): LoadedRole {
  const role = roleLoader.get(roleId) ?? BUILTIN_ROLES.find(({ id }) => id === roleId);
  if (!role && roleId !== '' && roleId !== GENERAL_ASSISTANT) {
    log.warn('role-resolve', `角色 ${roleId} 未找到，回落通用助手（市场角色未下载？）`);
  }
  return inUiLanguage(role ?? BUILTIN_ROLES[0] ?? generalAssistant);
}
