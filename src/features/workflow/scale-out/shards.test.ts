/*
 * Checks how work is cut into shards and in which order they run, on plain values and without an
 * engine. Data is cut by rule, by a model's grouping that must pass a check, or by keys whose rows
 * helpers fetch themselves. Where a cut isn't possible, the functions give undefined or a reason
 * instead of throwing.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { keyShardSql, keyShards, reconcileKeyShards } from './keyShards.ts';
import { shardDeterministic, validateShardPlan } from './shards.ts';
import { shardWaves } from './waves.ts';

const rows = (count: number) => Array.from({ length: count }, (_, at) => at);
/**
 * The null city and the entry that is no record both give an empty key and share one group, while
 * 0 is a key of its own.
 */
const shops = [{ city: 'Riyadh' }, { city: null }, 'no row', { city: 0 }, { city: 'Riyadh' }];

// With ten rows and four helpers a chunk has ceil(10 / 4) = 3 rows, which leaves one for the last.
// A size of 2.9 is rounded down to 2. An empty list gives no shards, but a value without a list
// gives undefined.
for (const [what, value, shardBy, labels] of [
  ['each row', JSON.stringify({ items: ['a', 'b'] }), { by: 'items' }, ['1', '2']],
  ['groups by a field, in their order', { rows: shops }, { by: 'field', field: 'city' }, ['Riyadh', '（空）', '0']],
  ['a chunk for each helper', rows(10), {}, ['1-3', '4-6', '7-9', '10-10']],
  ['chunks of a size', rows(5), { by: 'chunks', chunkSize: 2.9 }, ['1-2', '3-4', '5-5']],
  ['no rows', { rows: [] }, { by: 'items' }, []],
  ['a text without rows', 'two words', { by: 'items' }, undefined],
] as const) {
  test(`cuts data into ${what}`, () => {
    const shards = shardDeterministic(value, shardBy, 4);
    assert.deepEqual(
      shards?.map(({ label }) => label),
      labels,
    );
  });
}

// Plans count rows from 0, the messages from 1: a lone item 1 leaves rows 1 and 3 missing.
for (const [what, plan, reason] of [
  ['is empty', [], /切分计划为空/],
  ['has an empty group', [{ items: [0, 1, 2] }, { items: [] }], /第 2 个分片没有数据/],
  ['names a row that is none', [{ items: [0, 1, '2'] }], /第 1 个分片有不存在的行号 2/],
  ['has a row twice, though the count is right', [{ items: [0, 1] }, { items: [1] }], /第 2 行同时出现/],
  ['forgets rows', [{ items: [1] }], /有 2 行没分到任何分片（如第 1、3 行）/],
] as const) {
  test(`refuses a grouping that ${what}`, () => {
    const checked = validateShardPlan(plan, 3);
    assert.match(checked.ok ? '' : checked.reason, reason);
  });
}

// The line break before the bracket keeps a trailing SQL comment from swallowing it.
for (const [query, column, value, sql] of [
  ['SELECT * FROM t;  ;', 'city', "O'Hara", "SELECT * FROM (SELECT * FROM t) AS shard_src WHERE city = 'O''Hara'"],
  ['SELECT * FROM t -- all', 'n', 7, 'SELECT * FROM (SELECT * FROM t -- all\n) AS shard_src WHERE n = 7'],
  ['SELECT * FROM t', 'city', "\\' OR 1=1 -- ", undefined],
  ['SELECT * FROM t', 'the city', 'a', undefined],
  [' ; ', 'city', 'a', undefined],
] as const) {
  test(`writes the query of a group only where it is safe: ${column} = ${value}`, () => {
    assert.equal(keyShardSql(query, column, value), sql);
  });
}

test('helpers fetch the rows of their group, and must have seen all of them', () => {
  // City and month each cover the same 100 rows, so only one column may be used, or rows would be
  // counted twice.
  const keys = [
    { column: 'city', value: 'Riyadh', rows: 40 },
    { column: 'city', value: 'Jeddah', rows: 60 },
    { column: 'month', value: 1, rows: 100 },
  ];
  const { shards = [] } = keyShards({ keys, query: { source: 'erp', sql: 'SELECT * FROM t' } }, undefined);
  assert.deepEqual(
    shards.map(({ label }) => label),
    ['Riyadh', 'Jeddah'],
  );
  const seen = [{ rowCount: 40 }, { rowCount: 59 }].map((output, index) => ({ index, label: '', ok: true, output }));
  const [riyadh, jeddah] = reconcileKeyShards(seen, shards);
  assert.equal(riyadh?.ok, true);
  assert.match(jeddah?.error ?? '', /本组行数 59，应为 60/);
  assert.match(keyShards({ keys, keysMasked: true }, 'city').reason ?? '', /脱敏/);
  assert.match(keyShards({ keys }, 'shop').reason ?? '', /「shop」/);
});

test('a shard comes after those it needs; circles come last, together', () => {
  // Shard 2 waits for 1 and ignores 99, which doesn't exist; 0 waits for 2. Shards 3 and 4 need
  // each other and are let through at the end.
  const needs = [[2], [], [1, 99], [4], [3]];
  const waves = shardWaves(needs.map((needed, index) => ({ index, label: '', data: '', needs: needed })));
  assert.deepEqual(
    waves.map((wave) => wave.map(({ index }) => index)),
    [[1], [2], [0], [3, 4]],
  );
});
