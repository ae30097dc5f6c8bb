// What became of each shard.

import { canonicalJson } from '../../../base/canonicalJson.ts';
import { isRecord, type Loose, list, record } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { Shard } from './shards.ts';

/**
 * `output` comes with a success and `error` with a failure. `index` ties the outcome to its shard
 * even after the list is filtered or reordered.
 */
export interface ShardOutcome {
  readonly index: number;
  readonly label: string;
  readonly ok: boolean;
  readonly output?: unknown;
  readonly error?: string;
  /** The helper answered, but said nothing. */
  readonly blank?: boolean;
}

/** One for each shard of a finished batch. */
export function collectShardOutcomes(run: Loose, shards: readonly Shard[]): ShardOutcome[] {
  // Results are matched by position in the batch, not by the shard's `index`, so `shards` must be
  // in the order in which they were handed out. A result list that is too short gives failures,
  // not gaps.
  const results = list(record(run.vars).shard_results);
  return shards.map(({ index, label }, at) => ({ index, label, ...outcomeOf(results[at]) }));
}

function outcomeOf(result: unknown): Pick<ShardOutcome, 'ok' | 'output' | 'error' | 'blank'> {
  if (result === undefined || result === null) return { ok: false, error: t('没有返回结果') };
  if (hasFailed(result)) {
    const { error, message } = record(result);
    return { ok: false, error: resultText(error || message) || t('执行失败') };
  }
  // A parsed value wins over the raw text. A record without an `output` field is itself the
  // answer, but one whose `output` is null counts as blank.
  const output = isRecord(result) ? (result.parsed ?? ('output' in result ? result.output : result)) : result;
  const isBlank = output === undefined || output === null || (typeof output === 'string' && output.trim() === '');
  return isBlank ? { ok: false, blank: true, error: t('没有给出结果') } : { ok: true, output };
}

function hasFailed(result: unknown): boolean {
  const { ok, status, error } = record(result);
  // An error text alone decides nothing once `ok` is given, whereas a failed status counts even
  // beside `ok: true`.
  return ok === false || status === 'error' || status === 'failed' || (ok === undefined && Boolean(error));
}

export interface Coverage {
  readonly missing: readonly ShardOutcome[];
  /** Where two shards say different things of the same item. */
  readonly conflicts: readonly string[];
}

export function checkShardCoverage(outcomes: readonly ShardOutcome[]): Coverage {
  const conflicts: string[] = [];
  const known = new Map<string, { label: string; output: string }>();
  for (const { ok, label, output: said } of outcomes) {
    // Results without an `id` or `key` can't be compared and are passed over.
    const id = record(said).id ?? record(said).key;
    if (!ok || id === undefined || id === null) continue;
    const output = canonicalJson(said);
    const before = known.get(String(id));
    // After a conflict the earlier result stays the yardstick, so a third shard is compared with
    // that one. After a match the later label takes its place.
    if (before && before.output !== output) {
      const both = { p0: before.label, p1: label, p2: String(id) };
      conflicts.push(t('分片「{p0}」和「{p1}」对同一项「{p2}」给出了不同结果', both));
    } else known.set(String(id), { label, output });
  }
  return { missing: outcomes.filter(({ ok }) => !ok), conflicts };
}

/** Texts stay as they are. */
export const resultText = (result: unknown): string =>
  typeof result === 'string' ? result : (JSON.stringify(result) ?? '');
