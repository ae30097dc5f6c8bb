// Adapts a selection as a model proposes. The proposal comes from outside: what names nothing of the process, or fits no
// parameter, changes nothing.

import { isRecord, text } from '../../../base/loose.ts';
import type { ProcessDefinition, ProcessParam, ProcessSelection } from './definition.ts';
import { normalizeProcessParams } from './parameters.ts';

/** Later ones are left out. */
export const MAX_OPS = 30;

/** Operations: "toggle_optional" {stepId, on}, "add_from_catalog" {catalogStepId}, "set_param" {key, value}. */
export function adaptSelection(
  definition: ProcessDefinition,
  selection: ProcessSelection,
  ops: readonly unknown[],
): ProcessSelection {
  const { steps, catalog = [], params } = definition;
  // Works on a deep copy, so the selection of the caller stays as it was.
  const adapted = structuredClone(selection);
  // The limit applies before the filter: entries that are no records use up places too.
  for (const op of ops.slice(0, MAX_OPS).filter(isRecord)) {
    if (op.op === 'toggle_optional') {
      // Steps that aren't optional are never found, so a proposal can't switch off a required one.
      const step = steps.find(({ id, optional }) => optional && id === op.stepId);
      if (!step || typeof op.on !== 'boolean') continue;
      // Taking the id out first keeps it from standing there twice when it is switched on again.
      const others = adapted.enabledOptional.filter((id) => id !== step.id);
      adapted.enabledOptional = op.on ? [...others, step.id] : others;
    } else if (op.op === 'add_from_catalog') {
      const step = catalog.find(({ id }) => id === op.catalogStepId);
      const isThere = adapted.added.some(({ catalogStepId }) => catalogStepId === step?.id);
      if (step && !isThere) adapted.added.push({ catalogStepId: step.id, after: [] });
    } else if (op.op === 'set_param') {
      const param = params.find(({ key }) => key === op.key);
      // Writes under the key of the parameter found, so a name such as `__proto__` never gets this
      // far. The value is stored as proposed, not as normalized.
      if (param && acceptsValue(param, op.value)) adapted.params[param.key] = op.value;
    }
  }
  return adapted;
}

/**
 * Normalizes the value only to judge it. A date may be a whole month: "2026-02" passes because
 * "2026-02-01" is a day.
 */
function acceptsValue(param: ProcessParam, value: unknown): boolean {
  if (typeof value !== 'string' && typeof value !== 'number') return false;
  const entered = normalizeProcessParams({ params: [param] }, { [param.key]: value })[param.key];
  if (entered === undefined) return false;
  if (param.type === 'enum') return param.options?.includes(String(entered)) === true;
  return param.type !== 'date' || isDay(text(entered)) || isDay(`${entered}-01`);
}

/** "2026-02-30" is none. */
export function isDay(text: string): boolean {
  const day = /^\d{4}-\d{2}-\d{2}$/.test(text) ? new Date(`${text}T00:00:00Z`) : undefined;
  // Where parsing rolls February 30 over to March 2, the result no longer starts with the text
  // that was given.
  return day !== undefined && !Number.isNaN(day.getTime()) && day.toISOString().startsWith(text);
}
