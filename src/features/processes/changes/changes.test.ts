/*
 * Checks how two versions of the `purchase` process are compared, how the risk found there picks
 * the next version number, and how a trial is judged and handed out. The first table sends a
 * variant of `purchase` through `diffProcessDefinitions` and passes the summary on to
 * `describeProcessChange`, so risk and wording are checked together. The version and rollout tests
 * call their functions directly with plain numbers and texts. Variants are made by spreading,
 * which leaves the shared `purchase` as it is for the next case.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ProcessDefinition, ProcessStep } from '../definition/definition.ts';
import { purchase } from '../testing/purchase.ts';
import { describeProcessChange, diffProcessDefinitions, stepDataSource } from './difference.ts';
import { evaluateRollout, pickRolloutVersion } from './rollout.ts';
import { bumpProcessVersion, compareProcessVersions } from './versions.ts';

/**
 * An id that matches no step gives an equal copy, so a mistyped id would show up as a process
 * without changes.
 */
const changed = (id: string, change: Partial<ProcessStep>): ProcessDefinition => ({
  ...purchase,
  steps: purchase.steps.map((step) => (step.id === id ? { ...step, ...change } : step)),
});
const translated = { 'en-US': { steps: { approve: { goal: 'Say yes' } } } };

// Where the last entry is undefined, only the risk is compared.
for (const [what, next, risk, lines] of [
  ['nothing', purchase, 'low', ['没有实质变化']],
  ['other words', changed('tax', { goal: '核对' }), 'low', ['修改「核对税额」：goal']],
  ['other words in English', { ...purchase, translations: translated }, 'low', undefined],
  ['a step fewer', { ...purchase, steps: purchase.steps.slice(0, -1) }, 'medium', ['删除步骤：order']],
  ['no approval before the order', changed('order', { after: ['quotes'] }), 'medium', ['修改「下单」：after']],
  [
    'another tool that writes',
    changed('order', { toolName: 'pay' }),
    'high',
    ['修改「下单」：toolName', '新增对外写操作：下单'],
  ],
  [
    'more helpers',
    changed('tax', { scalable: { enabled: true } }),
    'high',
    ['修改「核对税额」：scalable', '提高了扩编上限：核对税额'],
  ],
  ['another country', { ...purchase, jurisdiction: ['SA'] }, 'high', ['改了地区规则']],
  ['a start of its own', { ...purchase, triggers: [{ cron: '* * * * *' }] }, 'medium', undefined],
  ['more seats', { ...purchase, minSeats: 2 }, 'medium', ['最少岗位数 1 → 2']],
] as const) {
  test(`a new version with ${what} is a ${risk} risk`, () => {
    const summary = diffProcessDefinitions(purchase, next);
    assert.equal(summary.risk, risk);
    if (lines) assert.deepEqual(describeProcessChange(summary, next), lines);
  });
}

test('a step that may use more tools than before is a high risk', () => {
  const web = changed('tax', { settings: { toolsets: ['web'] } });
  // The second case drops the list altogether. A step without a list may use all tools, so that
  // widens just as adding `mail` does.
  for (const next of [changed('tax', { settings: { toolsets: ['web', 'mail'] } }), purchase]) {
    const { risk, toolsWidened } = diffProcessDefinitions(web, next);
    assert.deepEqual([risk, toolsWidened], ['high', ['核对税额']]);
  }
  // From no list to `web` is a restriction.
  assert.deepEqual(diffProcessDefinitions(purchase, web).toolsWidened, []);
});

test('a new process is one line, and published by a person', () => {
  const summary = diffProcessDefinitions(null, purchase);
  assert.deepEqual(describeProcessChange(summary, purchase), ['新流程「采购审批」，共 6 步']);
  // The exact risk stays open: being new gives at least medium, and sources or outside writes of
  // the first version raise it to high.
  assert.notEqual(summary.risk, 'low');
});

test('names the sources that a step reads', () => {
  const source = (step: Partial<ProcessStep>) => stepDataSource({ id: 's', kind: 'tool_call', after: [], ...step });
  assert.equal(source({ toolName: 'data.db_query' }), 'db:');
  assert.equal(source({ toolName: 'data.erp_query', toolInput: { provider: 'k3' } }), 'erp:k3');
  assert.equal(source({ dataSource: { kind: 'knowledge', ref: 'x' } }), 'knowledge');
  // A connector without a `ref` has no name to show.
  assert.equal(source({ dataSource: { kind: 'connector' } }), undefined);
});

test('versions count as numbers', () => {
  // Compared as texts, "1.10.0" would come before "1.9.9".
  assert.ok(compareProcessVersions('1.10.0', '1.9.9') > 0);
  assert.ok(compareProcessVersions('draft', '0.0.0') < 0);
  assert.equal(compareProcessVersions('1.0.0', '1.0.0'), 0);
  const next = (['low', 'medium', 'high'] as const).map((risk) => bumpProcessVersion('1.2.3', risk));
  // Numbers to the right of the raised one return to 0, and without a latest version the risk
  // doesn't matter.
  assert.deepEqual([...next, bumpProcessVersion(null, 'low')], ['1.2.4', '1.3.0', '2.0.0', '1.0.0']);
});

/**
 * `costCny` is the total of all runs: 7.5 over 5 runs is 1.5 each, exactly the limit against a
 * base of 1, while 7.6 gives 1.52 and fails.
 */
const metrics = (runs: number, success: number, costCny = 0) => ({ runs, success, costCny, durationMs: 0 });
// The case of 70 % against 80 % needs the rounding allowance, because 0.8 - 0.1 is slightly more
// than 0.7 in binary fractions.
for (const [what, candidate, base, decision] of [
  ['too few runs', metrics(4, 0), null, 'continue'],
  ['four of five without another version', metrics(5, 4), metrics(0, 0), 'pass'],
  ['three of five', metrics(5, 3), null, 'fail'],
  ['80 % against 90 %', metrics(10, 8), metrics(10, 9), 'pass'],
  ['70 % against 80 %', metrics(10, 7), metrics(10, 8), 'pass'],
  ['70 % against 90 %', metrics(10, 7), metrics(10, 9), 'fail'],
  ['one and a half times the costs', metrics(5, 5, 7.5), metrics(5, 5, 5), 'pass'],
  ['more than that', metrics(5, 5, 7.6), metrics(5, 5, 5), 'fail'],
  ['costs where there were none', metrics(5, 5, 100), metrics(5, 5), 'pass'],
] as const) {
  test(`a trial with ${what}: ${decision}`, () => assert.equal(evaluateRollout(candidate, base).decision, decision));
}

test('those who are named try the new version, or a share of all', () => {
  // With `rand` at 0.5 a share of 0.5 is just too small, since the comparison is strict.
  const run = { account: 'li', department: '财务', rand: 0.5 };
  const takes = (scope: Parameters<typeof pickRolloutVersion>[0]) => pickRolloutVersion(scope, run);
  assert.deepEqual([takes({ share: 0.6 }), takes({ share: 0.5 }), takes({})], [true, false, false]);
  assert.deepEqual([takes({ accounts: ['li'] }), takes({ accounts: ['wu'], departments: ['财务'] })], [true, true]);
  // A share of 1 doesn't let in somebody who isn't named, and being named doesn't help beyond the
  // share.
  assert.deepEqual([takes({ accounts: ['wu'], share: 1 }), takes({ accounts: ['li'], share: 0.1 })], [false, false]);
});
