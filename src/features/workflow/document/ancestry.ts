// Which steps come before which, for many questions about one graph without cycles: a bit for each pair.

import { topologicalOrder, type WorkflowGraph } from './graph.ts';

export function ancestryOf(graph: WorkflowGraph): (ancestorId: string, nodeId: string) => boolean {
  const order = topologicalOrder(graph);
  const width = Math.ceil(order.size / 32);
  const before = new Uint32Array(order.size * width);
  const mark = (row: number, place: number) => {
    const at = row * width + (place >> 5);
    before[at] = (before[at] ?? 0) | (1 << (place & 31));
  };
  for (const [id, place] of order) {
    const own = place * width;
    for (const predecessor of graph.predecessorsOf(id)) {
      const from = order.get(predecessor.id) ?? 0;
      // Whatever comes before the predecessor has a lower place than it.
      for (let word = 0; word <= from >> 5; word++) {
        before[own + word] = (before[own + word] ?? 0) | (before[from * width + word] ?? 0);
      }
      mark(place, from);
    }
  }
  return (ancestorId, nodeId) => {
    const [from, place] = [order.get(ancestorId), order.get(nodeId)];
    if (from === undefined || place === undefined) return false;
    return ((before[place * width + (from >> 5)] ?? 0) & (1 << (from & 31))) !== 0;
  };
}
