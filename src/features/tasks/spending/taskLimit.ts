// What each run of a task may cost before a person is asked.

import type { WorkspaceTask } from '../store/task.ts';
import { DEFAULT_SPEND_LIMIT_ORVEL, migrateLegacySpendLimit, type SpentInAll } from './cap.ts';

/** In whole Orvel; 0 is no limit. What is no amount at all counts as the usual one. */
export function taskSpendLimitOrvel(limit: unknown): number {
  if (typeof limit !== 'number' || Number.isNaN(limit)) return DEFAULT_SPEND_LIMIT_ORVEL;
  return limit > 0 ? Math.min(Number.MAX_SAFE_INTEGER, Math.ceil(limit)) : 0;
}

/**
 * Older versions kept a limit in tokens with each run: the latest of these becomes the task's. `persist` gets it, so that
 * this is done once.
 */
export async function resolveTaskSpendLimit(
  { runs, spendLimitOrvel }: Pick<WorkspaceTask, 'runs' | 'spendLimitOrvel'>,
  loadTraceTotals: (runId: string) => Promise<SpentInAll | undefined>,
  persist: (limit: number) => void = () => {},
): Promise<number> {
  if (spendLimitOrvel !== undefined) return taskSpendLimitOrvel(spendLimitOrvel);
  const limited = runs.findLast(({ spendLimitTokens = 0 }) => spendLimitTokens > 0);
  if (!limited) return DEFAULT_SPEND_LIMIT_ORVEL;
  const trace = await loadTraceTotals(limited.runId).catch(() => undefined);
  const limit = migrateLegacySpendLimit(limited.spendLimitTokens, trace);
  try {
    persist(limit);
  } catch {
    // The next look converts it again.
  }
  return limit;
}
