// Whether a branch's or a loop's condition holds. What can't be read or takes too long doesn't.

import { evaluateTimed } from '../../../base/timedEvaluation.ts';
import { acceptsCondition, variablesIn } from '../document/condition.ts';
import type { RunVariables } from '../engine/run.ts';

export function evaluateCondition(condition: unknown, variables: RunVariables): boolean {
  if (typeof condition !== 'string') return false;
  if (!acceptsCondition(condition, (name) => Object.hasOwn(variables, name))) return false;
  try {
    const used = variablesIn(condition).map((name) => [name, variables[name]]);
    return evaluateTimed(`Boolean(${condition})`, Object.fromEntries(used)) === true;
  } catch {
    // A comparison that its values don't allow is one that doesn't hold.
    return false;
  }
}
