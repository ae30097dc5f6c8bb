// How many steps of a workflow run side by side, and on which machines of a team.

import type { WorkflowDefinition } from '../document/definition.ts';

export interface ParallelStats {
  /** Steps that several others follow. */
  readonly fanoutPoints: number;
  readonly maxWidth: number;
  /** Steps that were given a machine. */
  readonly distributedNodes: number;
  /** More steps start at once than may work at the same time: some wait. */
  readonly overWidth: boolean;
}

export interface LaneOptions {
  readonly maxParallelWidth: number;
  /** The workflow is for a team of machines. */
  readonly cluster?: boolean;
  readonly onlineMachineIds?: readonly string[];
}

const THIS_MACHINE = 'local';

/** Machines take turns. The workflow's edges stay as they are. */
export function optimizeWorkflowParallelism(
  { nodes }: Pick<WorkflowDefinition, 'nodes'>,
  { maxParallelWidth, cluster = false, onlineMachineIds = [] }: LaneOptions,
): ParallelStats {
  const widths = nodes.flatMap(({ type, next }) => (type !== 'branch' && next.length > 1 ? [next.length] : []));
  const maxWidth = Math.max(0, ...widths);
  const lanes = [...onlineMachineIds, THIS_MACHINE];
  const isSpread = cluster && onlineMachineIds.length > 0;
  const spread = isSpread ? nodes.filter(({ type }) => type === 'llm_call' || type === 'delegate') : [];
  for (const [at, node] of spread.entries()) node.config = { ...node.config, targetMachine: lanes[at % lanes.length] };
  return {
    fanoutPoints: widths.length,
    maxWidth,
    distributedNodes: spread.length,
    overWidth: maxWidth > maxParallelWidth,
  };
}
