/*
 * Pins down which conditions may be evaluated and which names in them count as variables.
 * Acceptance parses the text and walks its tree, while listing and renaming share one token
 * pattern, so the two ways of reading are tested apart.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { acceptsCondition, conditionVariables, renameConditionVariables } from './condition.ts';
import type { WorkflowNode } from './definition.ts';

const branch = (condition: string) =>
  ({ id: 'b', type: 'branch', next: [], config: { condition } }) satisfies WorkflowNode;
const loop = (exitCondition: string) =>
  ({ id: 'l', type: 'loop', next: [], config: { exitCondition } }) satisfies WorkflowNode;

for (const condition of [
  'total > 1000',
  'status === "done" && note.includes("x") && /a|b/.test(reply)',
  'node_check_data.rows.length >= 3 ? approved : !rejected',
  'Number(amount) * 1.13 <= Math.max(limit, 5)',
  `(reply ?? "").trim().toLowerCase() != 'no'`,
  'order?.total > -1',
]) {
  test(`may be evaluated: ${condition}`, () => assert.equal(acceptsCondition(condition), true));
}

for (const condition of [
  '',
  'total >',
  'total > 1; total',
  'total = 5',
  'total++',
  'rows[0] > 1',
  'total > 1 // note',
  'total /* x */ > 1',
  '`$' + '{total}` == 1',
  'constructor',
  'note.constructor',
  'note.\\u0063onstructor',
  'note.constructor("return process")()',
  'note.__proto__.x',
  'process.exit()',
  'this.total',
  'note.repeat(9)',
  'Math.random() > 0.5',
  'Object.assign(note, total)',
  '(() => 1)()',
  'new Date() > 1',
  'String',
  '审核通过',
  '[total].includes(1)',
  'typeof total == "x"',
  '('.repeat(1500),
  `total > 1${' '.repeat(2000)}`,
]) {
  test(`is refused: ${condition.slice(0, 40)}`, () => assert.equal(acceptsCondition(condition), false));
}

test('a name without a value is refused', () => {
  assert.equal(
    acceptsCondition('total > limit', (name) => name === 'total'),
    false,
  );
});

test('knows the variables of a condition, but not what stands in quotes, expressions and after a point', () => {
  // `1e3` must not yield a variable `e3`, and `includes` stays out despite the spaces around its
  // point.
  const condition = 'status === "done" && note . includes("x") && /a|b/.test(reply) && 1e3 < Number(status)';
  assert.deepEqual(conditionVariables(branch(condition)), ['status', 'note', 'reply']);
  // A loop supplies `result` and `iteration` itself; in a branch, `result` is an ordinary
  // variable.
  assert.deepEqual(conditionVariables(loop('result.ok || iteration > max')), ['max']);
  assert.deepEqual(conditionVariables(branch('result > 1')), ['result']);
});

test('renames variables alone', () => {
  const renamed = new Map([['x', 'y']]);
  const rename = (condition: string, isLoop = false) =>
    renameConditionVariables(condition, isLoop, (name) => renamed.get(name));
  // `a` and `xx` are variables as well, but the map has no entry for them, so they keep their
  // names.
  assert.equal(rename(`x > 3 && a.x == 'x' && /x/.test(x) && xx`), `y > 3 && a.x == 'x' && /x/.test(y) && xx`);
  assert.equal(rename('z > 3'), 'z > 3');
});
