// Which steps one workflow gets of a process: without those that were switched off, with those that were added. Whoever
// waited for a step that is gone waits for what that step waited for.

import type { WorkflowNode } from '../../workflow/document/definition.ts';
import { descendantsOf, graphOf, stepOnCycle } from '../../workflow/document/graph.ts';
import type { ProcessDefinition, ProcessSelection, ProcessStep } from './definition.ts';

type Ordered = Pick<ProcessStep, 'id' | 'after'>;

/** Each step leads to those that it waits for. */
const backwards = (steps: readonly Ordered[]) =>
  graphOf(steps.map(({ id, after }): WorkflowNode => ({ id, type: 'llm_call', next: [...after] })));

export const hasCycle = (steps: readonly Ordered[]): boolean => stepOnCycle(backwards(steps)) !== undefined;

/** A new one each time: callers change it. */
export const defaultSelection = ({ params, steps }: ProcessDefinition): ProcessSelection => ({
  params: Object.fromEntries(
    params.flatMap(({ key, defaultValue }) => (defaultValue === undefined ? [] : [[key, defaultValue]])),
  ),
  enabledOptional: steps.filter(({ optional, enabledByDefault }) => optional && enabledByDefault).map(({ id }) => id),
  added: [],
});

export function effectiveSteps(definition: ProcessDefinition, selection: ProcessSelection): ProcessStep[] {
  const { steps, catalog = [] } = definition;
  const liveAfter = bridgeOf(definition, selection);
  // Whoever is added twice comes once.
  const added = selection.added.filter(
    ({ catalogStepId }, at, all) => all.findIndex((one) => one.catalogStepId === catalogStepId) === at,
  );
  const chosen = added.flatMap(({ catalogStepId, after }) => {
    const step = catalog.find(({ id }) => id === catalogStepId);
    return step ? { ...step, after: after.length > 0 ? after : step.after } : [];
  });
  const present = [...steps.filter((step) => !isOff(step, selection)), ...chosen];
  return withoutDetours(present.map((step) => ({ ...step, after: liveAfter(step.after) })));
}

const isOff = ({ id, optional }: ProcessStep, { enabledOptional }: ProcessSelection): boolean =>
  optional === true && !enabledOptional.includes(id);

/** Gives for a list of steps those that are there: for one that was switched off, what it waited for. */
export function bridgeOf(
  { steps }: Pick<ProcessDefinition, 'steps'>,
  selection: ProcessSelection,
): (after: readonly string[]) => string[] {
  const off = new Map(steps.filter((step) => isOff(step, selection)).map(({ id, after }) => [id, after]));
  return (after) => {
    const seen = new Set<string>();
    const open = [...after].reverse();
    const live: string[] = [];
    for (let id = open.pop(); id !== undefined; id = open.pop()) {
      if (seen.has(id)) continue;
      seen.add(id);
      const behind = off.get(id);
      if (behind) open.push(...behind.toReversed());
      else live.push(id);
    }
    return live;
  };
}

/** Who waits for a step needn't also wait for what comes before that one. */
function withoutDetours(steps: readonly ProcessStep[]): ProcessStep[] {
  const graph = backwards(steps);
  return steps.map((step) => {
    if (step.after.length < 2) return step;
    const earlier = new Set(step.after.flatMap((id) => (graph.byId.has(id) ? descendantsOf(graph, id) : [])));
    const ids = new Set([...earlier].map(({ id }) => id));
    return { ...step, after: step.after.filter((id) => !ids.has(id)) };
  });
}

/** Ids of the posts that somebody must take. */
export const usedSlots = (definition: ProcessDefinition, selection: ProcessSelection): string[] => [
  ...new Set(
    effectiveSteps(definition, selection).flatMap(({ kind, slot }) => (kind === 'llm_call' && slot ? [slot] : [])),
  ),
];
