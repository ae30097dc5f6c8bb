// The AI employees that the application knows. The general assistant always comes first; it and the project manager are
// always there, the others come from role files.

import { t } from '../../../base/texts/translate.ts';
import { generalAssistant } from './generalAssistant.ts';
import { buildPmRoleBody } from './projectManager.ts';

/** Shipped with the application, the first two; made or installed by the account's user, the last. */
export type RoleSource = 'bundled' | 'community' | 'custom';

/** One AI employee. */
export interface LoadedRole {
  readonly id: string;
  readonly name: string;
  readonly description: string;
  readonly systemPrompt: string;
  readonly defaultBrainId: string;
  /** "*" means all skills. */
  readonly skillWhitelist: readonly string[];
  readonly clusterTags: readonly string[];
  readonly icon?: string;
  readonly builtin: boolean;
  /** Milliseconds since 1970. */
  readonly createdAt: number;
  readonly updatedAt: number;
  readonly source: RoleSource;
  /** Empty for a role that comes from no file. */
  readonly filePath: string;
  /** The agent engine that runs the role, if it isn't the usual one. */
  readonly engine?: string;
  readonly tier: string;
  /** The business direction. */
  readonly department: string;
  readonly tags: readonly string[];
}

const roles: LoadedRole[] = [generalAssistant, buildPmRoleBody()];

/** All of them, the account's own too. The same list for as long as the application runs. */
export const BUILTIN_ROLES: readonly LoadedRole[] = roles;

/** Takes over what the role loader loaded. Roles keep their places; those that the user made and that are gone now go. */
export function setBuiltinRoles(loaded: readonly LoadedRole[]): void {
  const loadedIds = new Set(loaded.map(({ id }) => id));
  const kept = roles.filter(({ id, source }) => source !== 'custom' || loadedIds.has(id));
  const byId = new Map([generalAssistant, ...kept, ...loaded].map((role) => [role.id, role]));
  roles.splice(0, roles.length, ...byId.values());
}

/** Shipped roles as the current language calls them. What users wrote stays as it is. */
export function inUiLanguage(role: LoadedRole): LoadedRole {
  const { source, name, description, department } = role;
  if (source === 'custom') return role;
  return { ...role, name: t(name), description: t(description), department: t(department) };
}
