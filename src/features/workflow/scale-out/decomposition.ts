// A task that a model cut into sub-tasks: read from its reply, checked, and mended so that several helpers can begin at once.

import { isRecord, list, record, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import { extractPlanItems } from './replies.ts';
import type { Shard } from './shards.ts';
import { shardWaves } from './waves.ts';

export interface SubTask extends Shard {
  /** The task in words. */
  readonly data: string;
  readonly needs: readonly number[];
}

export interface Decomposition {
  readonly shards: readonly SubTask[];
  /** What needs all results, and is left to who merges them. */
  readonly mergeNotes: readonly string[];
}

/** `malformed`: the reply held no plan at all, so asking again may help. */
export type ReadDecomposition = Decomposition | { readonly reason: string; readonly malformed: boolean };

const MIN_TASK_CHARS = 6;
const REFERS_TO_OTHERS =
  /上述|以上结果|前面的结果|前几项|其[它他]子任务|above results|previous (?:sub-?)?tasks?|other sub-?tasks?/i;
const AGGREGATE_HINT =
  /汇总|合并|整合|总结|综合|对比|比较|summar|consolidat|compar|aggregat|synthes|merge|تلخيص|مقارنة|دمج|ملخص/i;

export const notParallel = () => t('这一步拆不成可以并行的子任务，由一个员工完成');

export function readDecomposition(reply: string): ReadDecomposition {
  const items = extractPlanItems(reply);
  if (!items) return { malformed: true, reason: t('读不懂拆分结果，由一个员工完成') };
  const named = items.map((item) => text(record(item).label).trim());
  const read = items.map((item, index): SubTask => {
    const { task, needs } = isRecord(item) ? item : { task: item, needs: [] };
    const places = list(needs).map((need) => (typeof need === 'string' ? named.indexOf(need.trim()) : Number(need)));
    return { index, label: named[index] || String(index + 1), data: text(task).trim(), needs: places };
  });
  const tasks = reindex(
    read,
    read.map(({ data }, at) => (data === '' ? -1 : at)),
  );
  const isForMerge = tasks.map((one) => belongsToMerge(one, tasks));
  const shards = reindex(
    tasks,
    isForMerge.map((isNote, at) => (isNote ? -1 : at)),
  );
  if (shards.length < 2) return { malformed: false, reason: notParallel() };
  return { shards, mergeNotes: tasks.filter((_, at) => isForMerge[at]).map(({ data }) => data) };
}

/** Nobody waits for it, and it needs all others, or says that it does. */
function belongsToMerge({ index, data, needs }: SubTask, tasks: readonly SubTask[]): boolean {
  if (tasks.some((other) => other.needs.includes(index))) return false;
  if (needs.length > 0) return tasks.length > 2 && needs.length === tasks.length - 1;
  return AGGREGATE_HINT.test(data) && REFERS_TO_OTHERS.test(data);
}

/**
 * Leaves out sub-tasks, or puts one in the place of another: `targets` says for each position which item stands for it
 * then, or -1. Needs follow.
 */
export function reindex(
  items: readonly SubTask[],
  targets: readonly number[],
  isKept: (at: number) => boolean = (at) => targets[at] === at,
): SubTask[] {
  const kept = [...items.entries()].filter(([at]) => (targets[at] ?? -1) >= 0 && isKept(at));
  const places = new Map(kept.map(([at], place) => [at, place]));
  return kept.map(([, item], index) => {
    const needs = item.needs.flatMap((need) => places.get(targets[need] ?? -1) ?? []);
    return { ...item, index, needs: [...new Set(needs)].filter((need) => need !== index) };
  });
}

/** Two tasks that differ in a name or number are two tasks, however long the rest is. */
const gist = ({ data }: SubTask): string =>
  data
    .toLowerCase()
    .replace(/\s+/g, '')
    .replace(/\p{P}+$/u, '');

export function lintDecomposition(shards: readonly SubTask[]): string[] {
  return shards.flatMap((shard, at) => {
    const { label: p0, data, needs } = shard;
    const earlier = shards.slice(0, at);
    const leansOnOthers = needs.length === 0 && REFERS_TO_OTHERS.test(data);
    return [
      ...(data.length < MIN_TASK_CHARS ? [t('「{p0}」的说明太短，单独拿给另一个人做不了', { p0 })] : []),
      ...(leansOnOthers ? [t('「{p0}」要用到其它子任务的结果，但没有在 needs 里写明是哪几个', { p0 })] : []),
      ...(earlier.some(({ label }) => label === p0) ? [t('有两个子任务都叫「{p0}」', { p0 })] : []),
      ...earlier
        .filter((other) => gist(other) === gist(shard))
        .map(({ label }) => t('「{p0}」和「{p1}」几乎是同一件事', { p0: label, p1: p0 })),
    ];
  });
}

/** Nothing when no two of them can be done at the same time. */
export function repairDecomposition(shards: readonly SubTask[]): SubTask[] | undefined {
  const needed = new Set(shards.flatMap(({ needs }) => needs));
  const seen = new Set<string>();
  const targets = shards.map((shard, at) => {
    const isRepeated = shard.needs.length === 0 && !needed.has(at) && seen.has(gist(shard));
    if (!isRepeated) seen.add(gist(shard));
    return isRepeated ? -1 : at;
  });
  const labels = new Set<string>();
  const repaired = reindex(shards, targets).map((shard) => {
    const label = freeLabel(shard.label, labels);
    labels.add(label);
    return { ...shard, label };
  });
  return shardWaves(repaired).some((wave) => wave.length >= 2) ? repaired : undefined;
}

/** The label, with a number behind it where it is taken. */
export function freeLabel(label: string, taken: ReadonlySet<string>): string {
  let free = label;
  for (let count = 2; taken.has(free); count++) free = `${label} (${count})`;
  return free;
}
