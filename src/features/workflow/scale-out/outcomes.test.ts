/*
 * Checks how raw helper results become outcomes, how agent reports become shard states and token
 * sums, and how limits follow the amount of work. The cases pass plain literals straight to the
 * functions, so no model or engine runs and no state is shared between tests. Expected values are
 * whole objects, so an extra or missing field fails a case as surely as a wrong one.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { dynamicRunUsage, shardStatesFromAgents } from './dynamicRun.ts';
import { estimateScaleOutTokens, fairAllowance, scaleOutGuardrails } from './limits.ts';
import { checkShardCoverage, collectShardOutcomes } from './outcomes.ts';

const shard = { index: 0, label: 'a', data: '' };

// Order of the checks matters here: an `error` beside `status: 'completed'` fails because `ok` is
// absent, while an explicit `ok: true` outweighs the same field. The 0 guards against testing for
// blankness by truthiness.
for (const [result, outcome] of [
  [undefined, { ok: false, error: '没有返回结果' }],
  [
    { ok: true, parsed: null, output: ' ' },
    { ok: false, blank: true, error: '没有给出结果' },
  ],
  [
    { error: 'lost', status: 'completed' },
    { ok: false, error: 'lost' },
  ],
  [
    { ok: true, error: 'none', output: 'x' },
    { ok: true, output: 'x' },
  ],
  [{ status: 'failed' }, { ok: false, error: '执行失败' }],
  [
    { ok: true, parsed: { n: 1 }, output: '{"n":1}' },
    { ok: true, output: { n: 1 } },
  ],
  [0, { ok: true, output: 0 }],
] as const) {
  test(`reads what a helper gave: ${JSON.stringify(result)}`, () => {
    const [read] = collectShardOutcomes({ vars: { shard_results: [result] } }, [shard]);
    assert.deepEqual(read, { index: 0, label: 'a', ...outcome });
  });
}

test('two results for the same item conflict only when they differ', () => {
  // The first two differ in key order alone and must count as equal. The third has a text id,
  // which still meets the number 7. The conflict names s1, not s0, because an equal result
  // replaces the remembered one.
  const said = [
    { id: 7, price: 1, days: 2 },
    { days: 2, price: 1, id: 7 },
    { id: '7', price: 2 },
  ];
  const outcomes = said.map((output, index) => ({ index, label: `s${index}`, ok: true, output }));
  assert.deepEqual(checkShardCoverage(outcomes).conflicts, ['分片「s1」和「s2」对同一项「7」给出了不同结果']);
});

test('tells how far each shard is from what its agents report', () => {
  const agent = (place: string, status: string, more = {}) => ({ label: `pipeline${place}`, status, ...more });
  // With two stages per shard, `a` adds 5 and 3 + 1 to 9 tokens, while cached agents cost nothing.
  // No agent reports on `d`, so it stays pending.
  const agents = [
    agent('[i0][s1]', 'running', { tokens: 5, startedAt: 9, activity: 'reads' }),
    agent('[i0][s0]', 'completed', { tokens: { input: 3, output: 1 }, startedAt: 7, durationMs: 2 }),
    agent('[i1][s0]', 'cached', { tokens: 8 }),
    agent('[i1][s1]', 'cached', { tokens: 8 }),
    agent('[i2][s0]', 'interrupted'),
  ];
  const labels = ['a', 'b', 'c', 'd'].map((label) => ({ label }));
  assert.deepEqual(shardStatesFromAgents(labels, agents, 2), [
    { label: 'a', status: 'running', tokens: 9, durationMs: 2, stage: 1, startedAt: 7, activity: 'reads' },
    { label: 'b', status: 'completed', reused: true, tokens: 0, stage: 1 },
    { label: 'c', status: 'failed', stage: 0 },
    { label: 'd', status: 'pending' },
  ]);
  assert.equal(shardStatesFromAgents(labels, [{ label: 'other' }], 2), undefined);
  assert.deepEqual(dynamicRunUsage({ agents }), { tokensIn: 8, tokensOut: 1 });
  // A total given in `__usage` goes before the sum over agents, and a negative count becomes 0.
  assert.deepEqual(dynamicRunUsage({ agents, __usage: { tokensIn: -5 } }), { tokensIn: 0, tokensOut: 0 });
});

test('limits grow with the work, up to a point', () => {
  assert.deepEqual(scaleOutGuardrails(0, 3, 2), { maxConcurrency: 1, maxAgents: 12, tokenCeiling: 2_000_000 });
  assert.equal(scaleOutGuardrails(5, 300, 1, 10.5).maxAgents, 200);
  // JSON.stringify throws on a bigint, so the estimate has to cope with data that has no JSON
  // form.
  assert.equal(estimateScaleOutTokens([{ data: 'abc' }, { data: 1n }], 10, 0, 2), 2 * (9 + 1500 + 1206 + 1500));
  assert.equal(fairAllowance([10, 20, 30], 100), Number.MAX_SAFE_INTEGER);
  assert.equal(fairAllowance([50, 60, 70], 120), 1000);
  // The short text takes its 2000, and the remaining 60,000 is halved between the two long ones.
  assert.equal(fairAllowance([2000, 50_000, 90_000], 62_000), 30_000);
});
