// Compares what a run was expected to cost with what it did cost, so that later estimates are better.

import type { OwnWorkflows } from './ownWorkflows.ts';

const RECENT_CALLS = 200;

/** Once for each run; without an estimate nothing happens. */
export function settleRunEstimate({ estimates, needs: { log, usage } }: OwnWorkflows, runId: string): void {
  const id = estimates.get(runId);
  estimates.delete(runId);
  const tracker = id ? usage?.() : undefined;
  if (!id || !tracker) return;
  const spent = new Map<string, number>();
  for (const { model, runId: spentFor, tokensIn, tokensOut } of tracker.getRecent(RECENT_CALLS)) {
    if (spentFor === runId && model) spent.set(model, (spent.get(model) ?? 0) + tokensIn + tokensOut);
  }
  const [model] = [...spent].reduce<readonly [string | undefined, number]>(
    (most, one) => (one[1] > most[1] ? one : most),
    [undefined, 0],
  );
  const cost = tracker.getTokensByRun(runId).estimatedCostUSD;
  const outcome = tracker.estimates.settle(id, cost, model);
  if (outcome) log.info('workflow', '预估已回填', { runId, hit: outcome.hit, cost: cost.toFixed(4), model });
}
