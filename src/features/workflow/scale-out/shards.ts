// The pieces into which a step's work is cut, each for one helper.

import { isRecord, jsonIn, type Loose, list, record } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { Scalable } from '../document/definition.ts';

export interface Shard {
  /** Its number among all of the step, also of those that were added later. */
  readonly index: number;
  /** What people call it. */
  readonly label: string;
  /** What the helper works on: rows, or a task in words. */
  readonly data: unknown;
  /** The shards whose results it uses. */
  readonly needs?: readonly number[];
  /** The shard that it was split from. */
  readonly parent?: number;
  /** How often the work was split before; absent means 0. */
  readonly depth?: number;
}

/** Data cut into shards, or why they can't be. */
export interface CutData {
  readonly shards?: readonly Shard[] | undefined;
  readonly reason?: string;
}

const ROW_LISTS = ['rows', 'items', 'records', 'data', 'regions', 'documents'] as const;

/** The rows of a value; nothing when it has none. */
export function rowsOf(value: unknown): readonly unknown[] | undefined {
  if (Array.isArray(value)) return value;
  if (typeof value === 'string') return rowsOf(jsonIn(value));
  const name = ROW_LISTS.find((field) => Array.isArray(record(value)[field]));
  return name && list(record(value)[name]);
}

type ShardBy = NonNullable<Scalable['shardBy']>;

/** Nothing when there are no rows, or when only a model can group them. */
export function shardDeterministic(
  value: unknown,
  { by, field, chunkSize }: ShardBy,
  helpers: number,
): Shard[] | undefined {
  const rows = by === 'plan' ? undefined : rowsOf(value);
  if (!rows) return undefined;
  if (by === 'items') return rows.map((data, index) => ({ index, label: String(index + 1), data }));
  if (by === 'field') return field ? byField(rows, field) : undefined;
  return inChunks(rows, chunkSize || Math.ceil(rows.length / Math.max(1, helpers)));
}

function byField(rows: readonly unknown[], field: string): Shard[] {
  const groups = Map.groupBy(rows, (row) => keyText((isRecord(row) ? row : ({} as Loose))[field]));
  return [...groups].map(([key, data], index) => ({ index, label: key || t('（空）'), data }));
}

const keyText = (value: unknown): string =>
  typeof value === 'object' && value !== null ? JSON.stringify(value) : String(value ?? '');

function inChunks(rows: readonly unknown[], wanted: number): Shard[] {
  const size = Math.max(1, Math.floor(wanted) || 1);
  return Array.from({ length: Math.ceil(rows.length / size) }, (_, index) => {
    const data = rows.slice(index * size, (index + 1) * size);
    return { index, label: `${index * size + 1}-${index * size + data.length}`, data };
  });
}

export interface ShardGroup {
  readonly label: string;
  /** Row numbers from 0. */
  readonly items: readonly number[];
}

type CheckedPlan =
  | { readonly ok: true; readonly groups: readonly ShardGroup[] }
  | { readonly ok: false; readonly reason: string };

/** A model's grouping counts only when each row stands in exactly one group. */
export function validateShardPlan(plan: unknown, rowCount: number): CheckedPlan {
  const refused = (reason: string): CheckedPlan => ({ ok: false, reason });
  const groups = list(plan);
  if (groups.length === 0) return refused(t('切分计划为空'));
  const placed = new Set<number>();
  const checked: ShardGroup[] = [];
  for (const [at, group] of groups.entries()) {
    const { label, items } = record(group);
    if (list(items).length === 0) return refused(t('第 {p0} 个分片没有数据', { p0: at + 1 }));
    for (const item of list(items)) {
      if (!Number.isInteger(item) || Number(item) < 0 || Number(item) >= rowCount) {
        return refused(t('第 {p0} 个分片有不存在的行号 {p1}', { p0: at + 1, p1: keyText(item) }));
      }
      const row = Number(item);
      if (placed.has(row)) return refused(t('第 {p0} 行同时出现在两个分片里', { p0: row + 1 }));
      placed.add(row);
    }
    checked.push({ label: keyText(label).trim() || String(at + 1), items: list(items).map(Number) });
  }
  const missing = Array.from({ length: rowCount }, (_, row) => row).filter((row) => !placed.has(row));
  if (missing.length === 0) return { ok: true, groups: checked };
  const first = missing.slice(0, 10).map((row) => row + 1);
  return refused(t('有 {p0} 行没分到任何分片（如第 {p1} 行）', { p0: missing.length, p1: first.join('、') }));
}
