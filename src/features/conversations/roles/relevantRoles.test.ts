/*
 * Checks how the catalogue is cut down to a request, with ids chosen so that the expected order
 * shows which rule placed each employee.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { buildRoleCatalog, pickRelevantRoles } from './relevantRoles.ts';

const role = (id: string, department = 'general', name = id, description = '') => ({
  id,
  name,
  description,
  department,
});
const idsOf = (roles: readonly { readonly id: string }[]) => roles.map(({ id }) => id).join();

test('a catalogue has one line for each employee with an id', () => {
  // `x y ` takes 4 of the 80 characters, which leaves 76 for the `z`.
  const catalog = buildRoleCatalog([{ id: 'a', description: `x\n y ${'z'.repeat(99)}` }, { name: 'b' }, null]);
  assert.deepEqual(catalog, [{ id: 'a', name: 'a', description: `x y ${'z'.repeat(76)}`, department: 'general' }]);
});

test('few employees are all offered', () => {
  const roles = [role('a'), role('b')];
  assert.equal(pickRelevantRoles(roles, 'x', 2), roles);
});

test('half are those that suit the request, the others come from all departments', () => {
  const roles = [
    ...['l1', 'l2', 'l3', 'l4'].map((id) => role(id, 'law')),
    role('s1', 'sales'),
    role('f1', 'money', '财务分析师', '看报表'),
    role('f2', 'money', 'Accountant', 'budget and cash'),
    role('f3', 'money', '出纳', '报表归档'),
  ];
  // `财务` and `报表` give f1 two points and f3 one, which fills the half. Then law, the largest
  // department, gives l1 and money f2. The result is sorted by score, then by catalogue order.
  assert.equal(idsOf(pickRelevantRoles(roles, '看一下财务报表', 4)), 'f1,f3,l1,f2');
  assert.equal(idsOf(pickRelevantRoles(roles, 'Check the BUDGET', 4)), 'f2,l1,s1,f1');
});

test('a request that suits nobody gets as many as may be offered, in their order', () => {
  // Nine rounds over seven departments; only r60 finds no place.
  const roles = Array.from({ length: 61 }, (_, at) => role(`r${at}`, `d${at % 7}`));
  const picked = pickRelevantRoles(roles, '???');
  assert.equal(picked.length, 60);
  assert.deepEqual(
    picked,
    roles.filter((one) => picked.includes(one)),
  );
});
