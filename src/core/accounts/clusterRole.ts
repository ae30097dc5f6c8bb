// Which part this machine plays in the LAN cluster of the user's company, and who decided it: the account service, the
// user on this machine, or the kind of account.

import { record } from '../../base/loose.ts';
import { AccountFile } from './accountFile.ts';
import type { AccountScope } from './accountScope.ts';
import { isSubAccount } from './userRecord.ts';

export type ClusterRole = 'orchestrator' | 'employee';

export interface ClusterRoleDecision {
  /** Absent: no part in a cluster. */
  readonly role?: ClusterRole;
  readonly source: 'server' | 'override' | 'derived' | 'none';
}

const isClusterRole = (role: unknown): role is ClusterRole => role === 'orchestrator' || role === 'employee';

export function applyClusterRoleOverride(
  serverRole: unknown,
  derived: ClusterRole | undefined,
  override: ClusterRoleOverride,
  allowed: boolean,
): ClusterRoleDecision {
  if (isClusterRole(serverRole)) return { role: serverRole, source: 'server' };
  if (allowed && override !== 'auto') return { role: override, source: 'override' };
  return derived ? { role: derived, source: 'derived' } : { source: 'none' };
}

/** What the user chose on this machine; "auto" leaves it to the account. */
export type ClusterRoleOverride = ClusterRole | 'auto';

export const clusterRoleOverrideFile = (scope: AccountScope) =>
  new AccountFile(scope, 'cluster-role.json', (stored): { readonly role: ClusterRoleOverride } => {
    const { role } = record(stored);
    return { role: isClusterRole(role) ? role : 'auto' };
  });

export interface DecidedClusterRole {
  readonly decision: ClusterRoleDecision;
  /** Whether the user may choose another one on this machine. */
  readonly mayOverride: boolean;
}

export class ClusterRoles {
  readonly #override: ReturnType<typeof clusterRoleOverrideFile>;
  #decided: DecidedClusterRole = { decision: { source: 'none' }, mayOverride: false };

  constructor(scope: AccountScope) {
    this.#override = clusterRoleOverrideFile(scope);
  }

  /** As it was decided last. */
  get decided(): DecidedClusterRole {
    return this.#decided;
  }

  /** Members of somebody else's team work for it; only a main account may decide otherwise. */
  resolveEffectiveClusterRole(user: unknown): ClusterRole | undefined {
    const isMember = isSubAccount(user);
    const derived = isMember ? 'employee' : 'orchestrator';
    const decision = user
      ? applyClusterRoleOverride(record(user).clusterRole, derived, this.#override.read().role, !isMember)
      : { source: 'none' as const };
    this.#decided = { decision, mayOverride: Boolean(user) && !isMember };
    return decision.role;
  }
}
