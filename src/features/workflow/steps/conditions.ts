// Whether a branch's or a loop's condition holds. What can't be read doesn't.

import { t } from '../../../base/texts/translate.ts';
import { evaluateTimed, isTimeout } from '../../../base/timedEvaluation.ts';
import { acceptsCondition, variablesIn } from '../document/condition.ts';
import type { RunVariables } from '../engine/run.ts';

export function evaluateCondition(condition: unknown, variables: RunVariables): boolean {
  if (typeof condition !== 'string') return false;
  if (!acceptsCondition(condition, (name) => Object.hasOwn(variables, name))) return false;
  try {
    const used = variablesIn(condition).map((name) => [name, variables[name]]);
    return evaluateTimed(`Boolean(${condition})`, Object.fromEntries(used)) === true;
  } catch (error) {
    // Nobody knows which way is right.
    if (isTimeout(error)) throw new Error(t('条件算得太久，已停下；请把它写得简单些：{p0}', { p0: condition }));
    // A comparison that its values don't allow is one that doesn't hold.
    return false;
  }
}
