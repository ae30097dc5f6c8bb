// Keeps this machine's place in its team's LAN cluster in line with the signed-in user: when the role or the team
// changes, the cluster starts anew with them.

import { messageOf } from '../base/errors/messageOf.ts';
import type { Log } from '../base/log/log.ts';
import type { AccountScope } from '../core/accounts/accountScope.ts';
import { ClusterRoles } from '../core/accounts/clusterRole.ts';
import { computeClusterAnchor, type DeploymentRole, resolveDeploymentRole } from '../features/cluster/identity.ts';

const SHOWN_ANCHOR_LENGTH = 6;

/** What is asked of the running cluster. */
export interface ClusterNode {
  readonly discovery: {
    hasDispatchHandler(): boolean;
    restartWithIdentity(role: DeploymentRole, anchor: string | undefined): Promise<void>;
  };
  /** Makes this machine able to run what others dispatch to it. */
  ensureDispatchRouter(): Promise<void>;
}

export interface ClusterIdentityNeeds {
  readonly scope: AccountScope;
  readonly log: Pick<Log, 'info' | 'warn'>;
  /** What the build is made for. */
  readonly preset: string | null;
  /** What the environment says about this machine. */
  readonly environmentRole: string | undefined;
  /** Absent in an application without a cluster. */
  readonly cluster?: () => ClusterNode | undefined;
}

export class ClusterIdentity {
  readonly #needs: ClusterIdentityNeeds;
  readonly #roles: ClusterRoles;
  #anchor: string | undefined;
  #role: DeploymentRole | undefined;

  constructor(needs: ClusterIdentityNeeds) {
    this.#needs = needs;
    this.#roles = new ClusterRoles(needs.scope);
  }

  /** Without a user, what the build is made for decides. */
  follow(user: unknown): void {
    const { preset, environmentRole } = this.#needs;
    const role = resolveDeploymentRole(preset, environmentRole, this.#roles.resolveEffectiveClusterRole(user));
    this.reconcileClusterIdentity(computeClusterAnchor(user), role);
  }

  reconcileClusterIdentity(anchor: string | undefined, role: DeploymentRole): void {
    if (anchor === this.#anchor && role === this.#role) return;
    const { log } = this.#needs;
    if (role !== this.#role) {
      log.info('cluster', 'deploymentRole 动态更新（/me 后重解析）', {
        role,
        anchor: anchor?.slice(0, SHOWN_ANCHOR_LENGTH),
      });
    }
    this.#anchor = anchor;
    this.#role = role;
    this.#restart(anchor, role).catch((error) =>
      log.warn('cluster', '按新集群身份重启 LAN 发现失败', { error: messageOf(error) }),
    );
  }

  async #restart(anchor: string | undefined, role: DeploymentRole): Promise<void> {
    const node = this.#needs.cluster?.();
    if (!node) return;
    if (role !== 'non_cluster' && !node.discovery.hasDispatchHandler()) await node.ensureDispatchRouter();
    await node.discovery.restartWithIdentity(role, anchor);
  }
}
