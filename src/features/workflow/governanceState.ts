// What a long run remembers about its own checks, among the run's variables. Anything else there counts as a run without it.

import { finiteNumber, isRecord, type Loose, record } from '../../base/loose.ts';
import { VARIABLE } from './engine/run.ts';

export const GOV_STATE_KEY = VARIABLE.governance;

export interface GovState {
  readonly v: 1;
  readonly verdicts: Loose;
  readonly meters: Loose;
  readonly toolMemory: Loose;
  readonly snapshots: Loose;
  readonly flags: readonly unknown[];
  readonly runBudget: { readonly grantedMs: number; readonly usedMs: number };
}

export function isGovState(value: unknown): value is GovState {
  const { v, verdicts, meters, toolMemory, snapshots, flags, runBudget } = record(value);
  const { grantedMs, usedMs } = record(runBudget);
  return (
    v === 1 &&
    [verdicts, meters, toolMemory, snapshots].every(isRecord) &&
    Array.isArray(flags) &&
    finiteNumber(grantedMs) !== undefined &&
    finiteNumber(usedMs) !== undefined
  );
}
