// What a run was for: the last words of whoever worked on it last. The project manager's summary only tells of it.

import type { StepSummary } from '../../src/bridge/requests/tasks.ts';
import type { Utterance } from '../bridge.ts';

export interface LastWords {
  readonly step: StepSummary;
  readonly text: string;
}

/** Of each step that no other working step follows; several may end a run side by side. */
export function lastWords(steps: readonly StepSummary[], said: readonly Utterance[]): readonly LastWords[] {
  const byStep = new Map(
    said.flatMap(({ content, kind, nodeId }) =>
      kind === 'node' && nodeId && content.trim() ? [[nodeId, content]] : [],
    ),
  );
  const atWork = steps.flatMap((step) => {
    const text = byStep.get(step.id);
    return text && !step.config?.isSystemPmo ? [{ step, text }] : [];
  });
  const last = atWork.filter(({ step }) => {
    const later = stepsAfter(steps, step);
    return !atWork.some((other) => other.step !== step && later.has(other.step.id));
  });
  return last.length > 0 ? last : atWork.slice(-1);
}

function stepsAfter(steps: readonly StepSummary[], { next }: StepSummary): ReadonlySet<string> {
  const found = new Set(next);
  for (const id of found) for (const later of steps.find((step) => step.id === id)?.next ?? []) found.add(later);
  return found;
}
