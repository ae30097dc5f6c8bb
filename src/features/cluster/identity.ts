// Which part this machine plays in its team's LAN cluster, and the text by which the machines of one team know each
// other. Both follow from the signed-in user.

import type { ClusterRole } from '../../core/accounts/clusterRole.ts';
import { masterRefOf, phoneOf, userIdOf } from '../../core/accounts/userRecord.ts';

export type DeploymentRole = ClusterRole | 'non_cluster';

interface PresetRule {
  /** What the environment may choose. */
  readonly choices: readonly DeploymentRole[];
  readonly otherwise: DeploymentRole;
}

const memberOfCluster: PresetRule = { choices: ['orchestrator', 'employee'], otherwise: 'employee' };
/** Builds made for anything else take no part in a cluster by themselves. */
const rules: ReadonlyMap<string | null, PresetRule> = new Map([
  ['unified', { choices: ['orchestrator', 'employee', 'non_cluster'], otherwise: 'non_cluster' }],
  ['cluster-single', memberOfCluster],
  ['cluster', memberOfCluster],
]);

/** `preset` is what the build is made for; the user's own role wins over it and over the environment. */
export function resolveDeploymentRole(
  preset: string | null,
  environmentRole: string | undefined,
  userRole: ClusterRole | undefined,
): DeploymentRole {
  if (userRole) return userRole;
  const rule = rules.get(preset);
  return rule?.choices.find((role) => role === environmentRole) ?? rule?.otherwise ?? 'non_cluster';
}

/** The team's main account, by phone or id. */
export const computeClusterAnchor = (user: unknown): string | undefined =>
  masterRefOf(user) || phoneOf(user) || userIdOf(user) || undefined;
