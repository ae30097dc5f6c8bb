// Where a long workflow could be cut into shorter ones: near equal parts, at the places that the fewest results cross.

import { nameOf, type WorkflowDefinition, type WorkflowNode } from '../../workflow/document/definition.ts';
import { graphOf } from '../../workflow/document/graph.ts';
import { isPmSummaryNode } from '../../workflow/document/roles.ts';

/** A workflow with more steps than this is hard to follow. */
const PLAN_SPLIT_HINT_STEPS = 20;
/** A cut may lie that many steps from the middle. */
const NEAR = 3;

export interface SplitSegment {
  /** The names of its first and last step. */
  readonly first: string;
  readonly last: string;
  readonly steps: number;
}

/** The steps in the order of work; among those that could come next, the first listed one does. Steps on a circle are missing. */
export function stepOrder(nodes: readonly WorkflowNode[]): readonly WorkflowNode[] {
  const graph = graphOf(nodes);
  const done = new Set<WorkflowNode>();
  const isNext = (node: WorkflowNode) =>
    !done.has(node) && graph.predecessorsOf(node.id).every((before) => done.has(before));
  for (let next = nodes.find(isNext); next; next = nodes.find(isNext)) done.add(next);
  return [...done].filter((node) => node.type !== 'start' && node.type !== 'end' && !isPmSummaryNode(node));
}

/** Nothing when it is short enough. */
export function planSplitSegments(
  { nodes }: Pick<WorkflowDefinition, 'nodes'>,
  limit = PLAN_SPLIT_HINT_STEPS,
): readonly SplitSegment[] | undefined {
  const steps = stepOrder(nodes);
  if (steps.length <= limit) return undefined;
  const cuts = [0, ...cutsOf(steps, limit), steps.length];
  return cuts.slice(1).map((end, at) => {
    const part = steps.slice(cuts[at], end);
    const [first, last] = [part[0], part.at(-1)].map((step) => (step ? nameOf(step) : ''));
    return { first: first ?? '', last: last ?? '', steps: part.length };
  });
}

function cutsOf(steps: readonly WorkflowNode[], limit: number): readonly number[] {
  const places = new Map(steps.map(({ id }, place) => [id, place]));
  const edges = steps.flatMap(({ next }, from) => next.map((id) => [from, places.get(id) ?? -1] as const));
  const crossing = (cut: number) => edges.filter(([from, to]) => from < cut && to >= cut).length;
  const parts = Math.ceil(steps.length / limit);
  const cuts: number[] = [];
  for (let part = 1; part < parts; part++) {
    const before = cuts.at(-1) ?? 0;
    const ideal = Math.round((part * steps.length) / parts);
    const distance = (cut: number) => Math.abs(cut - ideal);
    const feasible = steps.keys().filter((cut) => {
      const rest = steps.length - cut;
      return cut > before && cut - before <= limit && rest <= (parts - part) * limit && rest >= parts - part;
    });
    const all = [...feasible];
    const near = all.filter((cut) => distance(cut) <= NEAR);
    const [best] = (near.length > 0 ? near : all).toSorted(
      (one, other) => crossing(one) - crossing(other) || distance(one) - distance(other) || one - other,
    );
    if (best === undefined) break;
    cuts.push(best);
  }
  return cuts;
}
