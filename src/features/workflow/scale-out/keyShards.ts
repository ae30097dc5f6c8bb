// Big data of which a run holds only a sample: each helper gets the key of one group, and fetches its rows by itself.

import { finiteNumber, isRecord, jsonIn, type Loose, list, record, text } from '../../../base/loose.ts';
import { isSqlName, sqlLiteral } from '../../../base/sqlText.ts';
import { t } from '../../../base/texts/translate.ts';
import type { ShardOutcome } from './outcomes.ts';
import type { CutData, Shard } from './shards.ts';

/** What the helper of a group works on. */
interface KeyGroup {
  readonly column: string;
  readonly value: unknown;
  /** Its rows, as the fetch counted them. */
  readonly expectedRows: number;
  readonly source?: string;
  /** Absent where it can't be written safely: the helper then asks in its own words. */
  readonly sql?: string;
}

/** `fetched` is what a data tool gave, or its JSON text. */
export function keyShards(fetched: unknown, field: string | undefined): CutData {
  const result = typeof fetched === 'string' ? jsonIn(fetched) : fetched;
  if (!isRecord(result)) return { reason: t('按键切分的来源不是取数结果') };
  if (result.keysMasked) return { reason: t('企业数据脱敏中，分组值已替换成占位符，不能按键分派') };
  const keys = list(result.keys).map(record);
  const column = field || text(keys[0]?.column);
  const groups = keys.filter((key) => column !== '' && key.column === column);
  if (groups.length === 0) {
    return { reason: t('取数结果里没有「{p0}」这一列的分组（列值太多或不是简单值）', { p0: field ?? '' }) };
  }
  const { source, sql: query } = record(result.query);
  const shards = groups.map(({ value, rows }, index): Shard => {
    const sql = keyShardSql(text(query), column, value);
    const data: KeyGroup = {
      ...{ column, value, expectedRows: Number(rows) },
      ...(typeof source === 'string' && { source }),
      ...(sql !== undefined && { sql }),
    };
    return { index, label: String(value), data };
  });
  return { shards };
}

/** The query for the rows of one group; nothing when the value could change what it asks. */
export function keyShardSql(query: string, column: string, value: unknown): string | undefined {
  const inner = query.replace(/[\s;]+$/, '').trimStart();
  const literal = sqlLiteral(value);
  if (!isSqlName(column) || inner === '' || literal === undefined) return undefined;
  // A comment at its end would swallow the rest.
  const end = /(?:--|#).*$/.test(inner) ? '\n' : '';
  return `SELECT * FROM (${inner}${end}) AS shard_src WHERE ${column} = ${literal}`;
}

/** A group counts only when its helper saw all of its rows. */
export function reconcileKeyShards(outcomes: readonly ShardOutcome[], shards: readonly Shard[]): ShardOutcome[] {
  const expected = new Map(shards.map(({ index, data }) => [index, finiteNumber(record(data).expectedRows)]));
  return outcomes.map((outcome) => {
    const p1 = expected.get(outcome.index);
    if (!outcome.ok || p1 === undefined) return outcome;
    const { rowCount, row_count, rows } = record(outcome.output);
    const p0 = finiteNumber(rowCount ?? row_count ?? rows);
    if (p0 === p1) return outcome;
    const error = p0 === undefined ? t('没有报回本组行数（rowCount）') : t('本组行数 {p0}，应为 {p1}', { p0, p1 });
    return { index: outcome.index, label: outcome.label, ok: false, error };
  });
}

/** The form of a group's result, with its number of rows. */
export function withRowCount(schema: Loose = { type: 'object' }): Loose {
  if (schema.type !== 'object') return schema;
  const rowCount = { type: 'integer', description: t('本组实际行数') };
  return {
    ...schema,
    properties: { ...record(schema.properties), rowCount },
    required: [...new Set([...list(schema.required), 'rowCount'])],
  };
}
