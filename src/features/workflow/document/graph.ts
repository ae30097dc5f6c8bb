// Every walk over a workflow's edges. A graph shows the steps as they were when it was made: make a new one after edits.

import type { WorkflowNode } from './definition.ts';

export interface WorkflowGraph {
  readonly nodes: readonly WorkflowNode[];
  readonly byId: ReadonlyMap<string, WorkflowNode>;
  /** Each step once, in the order of `next`; empty slots and unknown ids are left out. */
  successorsOf(nodeId: string): readonly WorkflowNode[];
  /** Each step once, in document order. */
  predecessorsOf(nodeId: string): readonly WorkflowNode[];
}

export function graphOf(nodes: readonly WorkflowNode[]): WorkflowGraph {
  const byId = new Map(nodes.map((node) => [node.id, node]));
  const successors = new Map<string, WorkflowNode[]>(nodes.map(({ id }) => [id, []]));
  const predecessors = new Map<string, WorkflowNode[]>(nodes.map(({ id }) => [id, []]));
  for (const node of nodes) {
    for (const id of new Set(node.next)) {
      const following = byId.get(id);
      if (!following) continue;
      successors.get(node.id)?.push(following);
      predecessors.get(id)?.push(node);
    }
  }
  return {
    nodes,
    byId,
    successorsOf: (nodeId) => successors.get(nodeId) ?? [],
    predecessorsOf: (nodeId) => predecessors.get(nodeId) ?? [],
  };
}

/** All steps behind this one, the nearest first, without itself. */
export const descendantsOf = (graph: WorkflowGraph, nodeId: string) => walk(nodeId, graph.successorsOf);
/** All steps that lead to this one, the nearest first, without itself. */
export const ancestorsOf = (graph: WorkflowGraph, nodeId: string) => walk(nodeId, graph.predecessorsOf);

function walk(from: string, neighboursOf: (nodeId: string) => readonly WorkflowNode[]): WorkflowNode[] {
  const seen = new Set([from]);
  const found: WorkflowNode[] = [];
  for (let at = -1, id = from; ; id = found[at]?.id ?? '') {
    for (const neighbour of neighboursOf(id)) {
      if (seen.has(neighbour.id)) continue;
      seen.add(neighbour.id);
      found.push(neighbour);
    }
    at += 1;
    if (at >= found.length) return found;
  }
}

/**
 * Each step's place in the order of work, from 0: layer by layer, by id within a layer. The same graph always gives the
 * same order; steps on a cycle come last.
 */
export function topologicalOrder(graph: WorkflowGraph): Map<string, number> {
  const order = orderWithoutCycles(graph);
  for (const { id } of graph.nodes) if (!order.has(id)) order.set(id, order.size);
  return order;
}

/** Steps on a cycle, and those behind one, are missing. */
function orderWithoutCycles(graph: WorkflowGraph): Map<string, number> {
  const open = new Map(graph.nodes.map(({ id }) => [id, graph.predecessorsOf(id).length]));
  const order = new Map<string, number>();
  let layer = graph.nodes.filter(({ id }) => open.get(id) === 0);
  while (layer.length > 0) {
    const freed: WorkflowNode[] = [];
    for (const { id } of layer.toSorted((a, b) => (a.id < b.id ? -1 : 1))) {
      order.set(id, order.size);
      for (const successor of graph.successorsOf(id)) {
        const left = (open.get(successor.id) ?? 0) - 1;
        open.set(successor.id, left);
        if (left === 0) freed.push(successor);
      }
    }
    layer = freed;
  }
  return order;
}

/** A step that leads back to itself. */
export function stepOnCycle(graph: WorkflowGraph): WorkflowNode | undefined {
  const order = orderWithoutCycles(graph);
  const isLeft = ({ id }: WorkflowNode) => !order.has(id);
  // Each step that is left has another one before it: going back ends on the cycle.
  const seen = new Set<WorkflowNode>();
  let node = graph.nodes.find(isLeft);
  while (node && !seen.has(node)) {
    seen.add(node);
    node = graph.predecessorsOf(node.id).find(isLeft);
  }
  return node;
}
