// Where a step is done: on this machine, or on the one that its settings, its department or the chosen strategy name.

import type { Log } from '../../../base/log/log.ts';
import { t } from '../../../base/texts/translate.ts';
import { nodeConnectorIds } from '../../workflow/document/picked.ts';
import {
  type Cluster,
  type ClusterNode,
  dispatchableEmployees,
  normalizeStrategy,
  type PickContext,
  type PlacedNode,
} from './cluster.ts';

/**
 * `fallback` is kept apart from `local`, so that the caller can tell a choice from a lack of
 * machines and knows the reason.
 */
export type Target =
  | { readonly kind: 'local' }
  | { readonly kind: 'remote'; readonly node: ClusterNode }
  /** It should be done elsewhere, and can't. */
  | { readonly kind: 'fallback'; readonly reason: 'assigned-offline' | 'no-online' | 'no-legion-host' };

export interface TargetNeeds {
  readonly schedulingStrategy: () => unknown;
  readonly resolveRoleName: (roleId: string) => string;
  /** Connectors that are set up on this machine. */
  readonly isConnectorHere: (connectorId: string) => boolean;
  readonly log: Pick<Log, 'warn'>;
}

/** Of one run: its steps spread over the machines, or stay together, as the strategy says. */
export class Targets {
  readonly #needs: TargetNeeds;
  readonly #cluster: Cluster;
  readonly #runId: () => string;
  readonly #strategy: string;
  /**
   * The same two objects go into each pick of the run, so what one pick leaves in them is there
   * for the next.
   */
  readonly #memory: Pick<PickContext, 'rr' | 'sticky'> = { rr: { n: 0 }, sticky: new Map() };

  constructor(needs: TargetNeeds, cluster: Cluster, runId: () => string) {
    this.#needs = needs;
    this.#cluster = cluster;
    this.#runId = runId;
    // Read once, so a strategy changed in the settings doesn't touch a run that already has its
    // `Targets`.
    this.#strategy = normalizeStrategy(needs.schedulingStrategy());
  }

  /**
   * The first rule that fits decides: connectors of this machine, then a machine named in the
   * step, then the department, then the strategy.
   */
  async of(node: PlacedNode, roleId: string | undefined): Promise<Target> {
    const { machines } = this.#cluster;
    // Other machines don't have them.
    if (nodeConnectorIds(node).some(this.#needs.isConnectorHere)) return { kind: 'local' };
    const { legionId, targetMachine = 'auto' } = node;
    if (targetMachine !== 'auto') return this.#named(targetMachine);
    const employees = dispatchableEmployees(this.#cluster);
    if (employees.length === 0) return { kind: 'fallback', reason: 'no-online' };
    // `#hostOf` reads departments and load from `machines`, so they are refreshed first. A sticky
    // pick without a department goes without this wait.
    if (legionId || this.#strategy !== 'session_sticky') await machines.refresh(employees.map(({ nodeId }) => nodeId));
    // A department outranks the strategy. If none of its hosts is there, no other machine is
    // picked in their place.
    const chosen = legionId ? this.#hostOf(legionId, employees) : this.#pick(employees, roleId);
    if (!chosen) return { kind: 'fallback', reason: legionId ? 'no-legion-host' : 'no-online' };
    machines.noteAssigned(chosen.nodeId);
    return { kind: 'remote', node: chosen };
  }

  #named(nodeId: string): Target {
    if (nodeId === 'local') return { kind: 'local' };
    // A machine that is named but not online gives a fallback, never a different machine.
    const node = this.#cluster.getOnlineNodes().find((one) => one.nodeId === nodeId && one.status === 'online');
    if (!node) return { kind: 'fallback', reason: 'assigned-offline' };
    this.#cluster.machines.noteAssigned(nodeId);
    return { kind: 'remote', node };
  }

  #hostOf(legionId: string, employees: readonly ClusterNode[]): ClusterNode | undefined {
    // A machine whose load isn't known counts as the busiest: loads of 2, unknown and 0 are tried
    // as 0, 2, unknown.
    const busy = ({ nodeId }: ClusterNode) => this.#cluster.machines.get(nodeId)?.busy ?? Number.POSITIVE_INFINITY;
    const [host] = employees
      .filter(({ nodeId }) => this.#cluster.machines.get(nodeId)?.legions.includes(legionId))
      .toSorted((one, other) => (busy(one) < busy(other) ? -1 : 1));
    // Only the log is written here; the caller makes the fallback `no-legion-host` from the
    // missing host.
    if (!host) {
      this.#needs.log.warn('cluster', t('没有在线员工机承载部门 {p0}，本节点在主控本机执行', { p0: legionId }));
    }
    return host;
  }

  #pick(employees: readonly ClusterNode[], roleId: string | undefined): ClusterNode | undefined {
    const { machines } = this.#cluster;
    // The run's id is the sticky key, so all steps of a run share one key. It is asked for at each
    // pick, not kept from the start.
    const context: PickContext = {
      ...this.#memory,
      ...{ roleId, roleName: roleId && this.#needs.resolveRoleName(roleId) },
      ...{ stickyKey: this.#runId(), hostOf: (nodeId) => machines.get(nodeId) },
    };
    return this.#cluster.pickWorkerNode(this.#strategy, employees, context) ?? undefined;
  }
}
