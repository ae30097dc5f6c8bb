/*
 * Takes one goal through extraction and then coverage with the practice model, so that the ids
 * given by the first are the ones the second maps to steps.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { askPractice } from '../../../../cloud/practice/testing/ask.ts';
import { checkCoverage } from './coverage.ts';
import { buildRequirementChecklist } from './extract.ts';

test('without a key, the practice model reads a goal and finds the steps for it', async () => {
  const goal = '写一份竞品周报。\n\n# 要求\n- 只看国内的产品\n- 最好附上价格表\n- 周五之前交付';
  const { items, origin } = await buildRequirementChecklist(goal, { llm: askPractice });
  assert.equal(origin, 'short');
  // The heading gives no item of its own. Its three bullets do, and the one that says 最好 is a
  // should, not a must.
  assert.deepEqual(
    items.map(({ kind, text, priority }) => [kind, text, priority].join(' ')),
    [
      'deliverable 写一份竞品周报 must',
      'constraint 只看国内的产品 must',
      'need 最好附上价格表 should',
      'constraint 周五之前交付 must',
    ],
  );
  const step = (id: string, name: string) => ({ id, type: 'llm_call' as const, name, next: [] });
  const nodes = [step('search', '收集国内产品和价格表'), step('write', '写竞品周报，周五交付')];
  const { map, uncovered } = await checkCoverage(items, { nodes }, askPractice);
  // One step may serve several items: search names both the domestic products and the price list,
  // so it has R002 and R003.
  assert.deepEqual(Object.fromEntries(map), { R001: ['write'], R002: ['search'], R003: ['search'], R004: ['write'] });
  assert.deepEqual(uncovered, []);
});
