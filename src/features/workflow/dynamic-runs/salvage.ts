// What helpers had finished of a run that ended early isn't lost: it stands in the run's journal.

import { list, record, text } from '../../../base/loose.ts';
import type { DynamicRunRecord } from '../scale-out/dynamicRun.ts';
import type { DynamicRunNeeds } from './needs.ts';
import type { LocalRunRequest } from './round.ts';
import { localDynamicRun, stoppedAtLimit } from './rounds.ts';
import { journalOf, serviceClient } from './service.ts';

/**
 * Shard and stage both count from zero: `pipeline[i3][s1]` is the second stage of the fourth
 * shard.
 */
const SHARD = /^pipeline\[i(\d+)\]\[s(\d+)\]$/;

/** By shard, null where its last stage has given nothing. Nothing at all when no shard has come so far. */
export async function salvagePipelineResults(
  needs: Pick<DynamicRunNeeds, 'service'>,
  runId: string,
  { count, stages }: { readonly count: number; readonly stages: number },
): Promise<readonly unknown[] | undefined> {
  // Stays outside the catch below: a service that isn't ready makes this method fail, while a
  // journal that can't be read counts as an empty one.
  const client = serviceClient(needs);
  const journal = await journalOf(client, runId).catch(() => []);
  const results: unknown[] = Array.from({ length: count }, () => null);
  for (const { label, ...result } of journal.map((entry) => record(record(entry).result))) {
    // A label of another form leaves the stage undefined, which becomes NaN and equals no stage,
    // so the entry is passed over.
    const [, shard = count, stage] = SHARD.exec(text(label)) ?? [];
    // With two stages only `[s1]` counts. A missing `ok` is no failure, and an empty text, 0 or
    // false is still an output; null isn't.
    const isUsable = Number(stage) === stages - 1 && result.ok !== false && (result.output ?? undefined) !== undefined;
    // A later entry for the same shard replaces an earlier one.
    if (isUsable && Number(shard) < count) results[Number(shard)] = result;
  }
  return results.some((result) => result !== null) ? results : undefined;
}

export async function localDynamicRunSalvaged(
  needs: DynamicRunNeeds,
  request: LocalRunRequest,
): Promise<DynamicRunRecord> {
  const { tokenCeiling } = request.guardrails;
  // With a ceiling of 100,000 and 70,000 spent, the next round may take at most 30,000.
  const end = await localDynamicRun(needs, request, { budgetLeft: (spent) => tokenCeiling - spent });
  const { shards } = request.vars;
  const runId = text(end.run_id);
  if (!stoppedAtLimit(end) || runId === '' || list(record(end.vars).shard_results).length > 0) return end;
  const results = await salvagePipelineResults(needs, runId, {
    count: shards.length,
    stages: request.ast.stages.length,
  }).catch(() => undefined);
  if (!results) return end;
  const about = { runId, salvaged: results.filter((result) => result !== null).length, shards: shards.length };
  needs.log.info('scale-out', 'dynamic run stopped at a run limit; salvaged finished helpers from journal', about);
  // The status stays that of a run stopped at its limit; only the vars are replaced.
  return { ...end, vars: { shard_results: results } };
}
