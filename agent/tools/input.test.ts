/*
 * Calls readInput with a tool of one field, "a", and checks which values pass and which are
 * refused. The last test checks that offeredName keeps long names apart.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { offeredName } from '../model/message.ts';
import { readInput } from './input.ts';

const read = (type: unknown, value: unknown, required?: readonly string[]) =>
  readInput(JSON.stringify({ a: value }), {
    name: 'crm_find',
    description: '',
    parameters: { properties: { a: { type } }, ...(required && { required }) },
  });

test('a tool of a connector takes every kind of input that its schema names', () => {
  for (const [type, value] of [
    ['integer', 1],
    ['array', [1]],
    ['object', {}],
    [['string', 'null'], null],
    [['integer', 'string'], 'x'],
    [undefined, 1],
    ['string', null],
  ]) {
    // Null for an optional string counts as left out, yet it comes back, since readInput returns
    // the parsed object as it is.
    assert.deepEqual(read(type, value), { a: value });
  }
  assert.throws(() => read('integer', 1.5), /needs "a" as a integer/);
  assert.throws(() => read('string', null, ['a']), /needs "a" as a string/);
});

test('a long name is offered in a short form that stays its own', () => {
  // Both names share their first 95 characters (5 × 19), so a plain cut at 64 would make them
  // equal.
  const names = ['find', 'remove'].map((end) => offeredName(`${'customer.relations.'.repeat(5)}${end}`));
  assert.equal(new Set(names).size, 2);
  for (const name of names) assert.match(name, /^[\w-]{1,64}$/);
  assert.equal(offeredName(names[0] ?? ''), names[0]);
});
