// Puts steps into rows: what can be done at the same time stands side by side, what needs results stands below.

interface Step {
  readonly id: string;
  readonly type: string;
  readonly next?: readonly string[];
}

/** Without the marks at both ends. Edges to steps that aren't there yet count as none. */
export function layersOf<Node extends Step>(nodes: readonly Node[]): readonly (readonly Node[])[] {
  const depths = new Map(nodes.map(({ id }) => [id, 0]));
  // Each round settles one more row at least. While a workflow is being written it may still go in circles.
  for (let round = 0, isSettled = false; round < nodes.length && !isSettled; round++) {
    isSettled = true;
    for (const { id, next = [] } of nodes) {
      const depth = (depths.get(id) ?? 0) + 1;
      for (const following of next) {
        if ((depths.get(following) ?? depth) >= depth) continue;
        depths.set(following, depth);
        isSettled = false;
      }
    }
  }
  const steps = nodes.filter(({ type }) => type !== 'start' && type !== 'end');
  const rows = Map.groupBy(steps, ({ id }) => depths.get(id) ?? 0);
  return [...rows].toSorted(([one], [other]) => one - other).map(([, row]) => row);
}
