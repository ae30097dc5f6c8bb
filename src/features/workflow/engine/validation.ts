// Refuses a workflow that can't start, can't end or names what doesn't exist, before it costs anything.

import { t } from '../../../base/texts/translate.ts';
import { nameOf, type WorkflowDefinition, type WorkflowNode } from '../document/definition.ts';
import { descendantsOf, graphOf, stepOnCycle } from '../document/graph.ts';

/** Gives the ids of steps that no run would come to: they do no harm. */
export function validateDAG({ nodes }: Pick<WorkflowDefinition, 'nodes'>): string[] {
  const [start, ...more] = nodes.filter(({ type }) => type === 'start');
  if (!start) throw new Error(t('工作流缺少 start 节点'));
  if (more.length > 0) throw new Error(t('工作流有多个 start 节点'));
  if (!nodes.some(({ type }) => type === 'end')) throw new Error(t('工作流缺少 end 节点'));
  const graph = graphOf(nodes);
  for (const node of nodes) {
    if (graph.byId.get(node.id) !== node) throw new Error(t('工作流里有两个节点的 id 都是 {p0}', { p0: node.id }));
    const nextId = node.next.find((id) => !graph.byId.has(id) && !isEmptySlot(node, id));
    if (nextId !== undefined) throw new Error(t('节点 {p0} 引用了不存在的节点 {nextId}', { p0: nameOf(node), nextId }));
  }
  const looping = stepOnCycle(graph);
  if (looping) throw new Error(t('工作流存在环引用，涉及节点 {p0}', { p0: nameOf(looping) }));
  const reached = new Set([start, ...descendantsOf(graph, start.id)]);
  return nodes.filter((node) => !reached.has(node)).map(({ id }) => id);
}

const isEmptySlot = ({ type }: WorkflowNode, id: string) => type === 'branch' && id === '';
