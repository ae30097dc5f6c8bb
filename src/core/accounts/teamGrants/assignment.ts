// Which models serve a tier, as computers and the service compare and send it.

import { canonicalJson } from '../../../base/canonicalJson.ts';
import { isRecord, type Loose } from '../../../base/loose.ts';

/**
 * Empty models and unknown fields are dropped: `{ primary: 'big', fallback: '', other: 1 }`
 * becomes `{ primary: 'big' }`. What isn't a record gives null, which means no assignment.
 */
export function pickAssignment(value: unknown): Loose | null {
  if (!isRecord(value)) return null;
  const { primary, fallback, lastGood, pinned, changedAt } = value;
  const models = Object.entries({ primary, fallback, lastGood }).filter(([, model]) => model);
  return {
    ...Object.fromEntries(models),
    ...(typeof pinned === 'boolean' && { pinned }),
    ...(typeof changedAt === 'number' && { changedAt }),
  };
}

/**
 * Fields that `pickAssignment` drops make no difference, and two missing assignments are the same.
 */
export const sameAssignment = (one: unknown, other: unknown): boolean =>
  canonicalJson(pickAssignment(one)) === canonicalJson(pickAssignment(other));
