// Drawing a workflow: edges come and go, and a removed step leaves its neighbours joined. These functions change the given
// steps. Before a step is removed, `retargetRemovedNodeRefs` moves what others read of it.

import type { WorkflowNode } from './definition.ts';
import { descendantsOf, graphOf } from './graph.ts';

export interface WorkflowEdge {
  readonly source: string;
  readonly target: string;
  /** Which way out of a branch. */
  readonly branch?: 'true' | 'false' | undefined;
}

const slotOf = ({ branch }: WorkflowEdge): number | undefined => branch && (branch === 'true' ? 0 : 1);

/** False when there can be no such edge. */
export function connectWorkflowNodes(nodes: readonly WorkflowNode[], edge: WorkflowEdge): boolean {
  const source = nodes.find(({ id }) => id === edge.source);
  const target = nodes.find(({ id }) => id === edge.target);
  if (!source || !target || source === target || source.type === 'end' || target.type === 'start') return false;
  const labelled = source.type === 'branch' ? slotOf(edge) : undefined;
  if (labelled === undefined && source.next.includes(target.id)) return false;
  if (source.type !== 'branch') {
    source.next = [...source.next, target.id];
    return true;
  }
  const slots = [source.next[0] ?? '', source.next[1] ?? ''];
  const slot = labelled ?? slots.indexOf('');
  if (slots[slot] !== '') return false;
  source.next = slots.with(slot, target.id);
  return true;
}

/** False when there is no such edge. */
export function removeWorkflowEdge(nodes: readonly WorkflowNode[], edge: WorkflowEdge): boolean {
  const source = nodes.find(({ id }) => id === edge.source);
  if (!source?.next.includes(edge.target)) return false;
  const slot = slotOf(edge);
  source.next =
    source.type === 'branch'
      ? source.next.map((id, at) => (id === edge.target && (slot === undefined || slot === at) ? '' : id))
      : source.next.filter((id) => id !== edge.target);
  return true;
}

/** Gives the steps without this one; those before it now lead to those behind it. */
export function removeWorkflowNode(nodes: WorkflowNode[], nodeId: string): WorkflowNode[] {
  const removed = nodes.find(({ id }) => id === nodeId);
  if (!removed) return nodes;
  const all = [...new Set(removed.next)].filter((id) => id !== '' && id !== nodeId);
  const heirs = removed.type === 'branch' ? all.slice(0, 1) : all;
  const rest = nodes.filter((node) => node !== removed);
  for (const node of rest.filter(({ next }) => next.includes(nodeId))) {
    const candidates = heirs.filter((id) => id !== node.id);
    if (node.type === 'branch') {
      node.next = node.next.map((id) => (id === nodeId ? (candidates[0] ?? '') : id));
      continue;
    }
    const others = new Set(node.next.filter((id) => id !== nodeId));
    const reached = new Set([...others, ...descendantsOf(graphOf(rest), node.id).map(({ id }) => id)]);
    const added = candidates.filter((id) => !reached.has(id));
    node.next = [...new Set(node.next.flatMap((id) => (id === nodeId ? added : id)))].filter((id) => id !== '');
  }
  return rest;
}
