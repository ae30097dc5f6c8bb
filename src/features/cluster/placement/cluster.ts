// What of the team's machines is used to place work on them. Whoever finds the machines hands it in; without it all work stays
// here.

import type { NodeConfig } from '../../workflow/document/definition.ts';

export interface ClusterNode {
  readonly nodeId: string;
  readonly host: string;
  readonly status: 'online' | 'offline';
  readonly roles: readonly string[];
  readonly capabilities?: readonly string[];
}

export interface Dispatch {
  readonly taskId: string;
  /** The same for every attempt at the same work: the machine does it once. */
  readonly idempotencyKey: string;
  readonly targetNodeId: string;
  readonly roleId: 'cluster.cancel' | 'delegate.run' | 'dynamic.run' | 'worker.run';
  readonly priority: 'high' | 'normal';
  readonly payload: Readonly<Record<string, unknown>>;
}

export interface DispatchResult {
  readonly status: string;
  readonly output?: unknown;
  readonly error?: string;
}

/** What machines said of themselves a moment ago. */
export interface MachineStates {
  refresh(nodeIds: readonly string[]): Promise<void>;
  /** `busy`: how much they are doing; infinite when they don't answer. */
  get(nodeId: string): { readonly legions: readonly string[]; readonly busy: number } | undefined;
  noteAssigned(nodeId: string): void;
}

export interface Cluster {
  readonly machines: MachineStates;
  getOnlineNodes(): readonly ClusterNode[];
  getSelf(): { readonly nodeId: string };
  dispatchTask(dispatch: Dispatch): Promise<DispatchResult>;
  /** Whether nobody between us can read what we send to it. */
  isEncrypted(nodeId: string): boolean;
  /** Whether the work can't have reached the machine. */
  isPreDispatchFailure(error: unknown): boolean;
  /** By the chosen strategy; nothing when there is no machine. */
  pickWorkerNode(strategy: string, nodes: readonly ClusterNode[], context: PickContext): ClusterNode | undefined | null;
}

export interface PickContext {
  readonly roleId?: string | undefined;
  readonly roleName?: string | undefined;
  /** The machine that is remembered under it goes first. */
  readonly stickyKey: string;
  readonly sticky: Map<string, string>;
  /** Goes on with each choice, so that not always the same machine wins. */
  readonly rr: { n: number };
  readonly hostOf: MachineStates['get'];
}

export type PlacedNode = Pick<NodeConfig, 'legionId' | 'picked' | 'roleId' | 'targetMachine'>;

const STRATEGIES = ['session_sticky', 'role_affinity', 'load_balance'];

/** Whatever else was chosen means the machine that has least to do. */
export const normalizeStrategy = (value: unknown): string =>
  STRATEGIES.find((strategy) => strategy === String(value).trim().toLowerCase()) ?? 'load_balance';

export const isDispatchableEmployee = ({ nodeId, roles, status }: ClusterNode, ownId: string | undefined): boolean =>
  status === 'online' && nodeId !== ownId && roles.includes('employee');

export function dispatchableEmployees(cluster: Cluster): readonly ClusterNode[] {
  const ownId = ownNodeId(cluster);
  return cluster.getOnlineNodes().filter((node) => isDispatchableEmployee(node, ownId));
}

/** Nothing while this machine has no name yet. */
export function ownNodeId(cluster: Pick<Cluster, 'getSelf'>): string | undefined {
  try {
    return cluster.getSelf().nodeId;
  } catch {
    return undefined;
  }
}
