// Finds the employee behind a role id. It never fails: for one that isn't there, the general assistant answers.

import { messageOf } from '../../../base/errors/messageOf.ts';
import type { Log } from '../../../base/log/log.ts';
import { GENERAL_ASSISTANT } from '../conversation.ts';
import { BUILTIN_ROLES, inUiLanguage, type LoadedRole } from './catalogue.ts';
import { generalAssistant } from './generalAssistant.ts';

export interface RoleLookup {
  readonly roleLoader: { get(roleId: string): LoadedRole | undefined };
  readonly log: Log;
}

/** Nothing for one that isn't on this device. */
export const knownRole = ({ roleLoader }: Pick<RoleLookup, 'roleLoader'>, roleId: string): LoadedRole | undefined =>
  roleLoader.get(roleId) ?? BUILTIN_ROLES.find(({ id }) => id === roleId);

/** With its name in the current language. */
export function resolveRoleById(lookup: RoleLookup, roleId = ''): LoadedRole {
  const role = knownRole(lookup, roleId);
  if (!role && roleId !== '' && roleId !== GENERAL_ASSISTANT) {
    lookup.log.warn('role-resolve', `角色 ${roleId} 未找到，回落通用助手（市场角色未下载？）`);
  }
  return inUiLanguage(role ?? BUILTIN_ROLES[0] ?? generalAssistant);
}

export interface RoleInstallNeeds extends RoleLookup {
  /** Where employees can be had that aren't on this device. */
  readonly packageHub?: { ensureInstalled(kind: 'role', roleIds: readonly string[]): Promise<unknown> };
}

/** Fetches those that aren't here. Never fails: afterwards `resolveRoleById` tells who came. */
export async function ensureRolesInstalled(needs: RoleInstallNeeds, roleIds: readonly string[]): Promise<void> {
  const { packageHub, log } = needs;
  const missing = roleIds.filter((id) => id !== '' && !id.startsWith('__') && !knownRole(needs, id));
  if (!packageHub || missing.length === 0) return;
  try {
    await packageHub.ensureInstalled('role', [...new Set(missing)]);
  } catch (error) {
    log.warn('role-ensure', `角色现场下载失败: ${messageOf(error)}`);
  }
}
