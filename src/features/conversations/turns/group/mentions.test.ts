/*
 * Checks sentence by sentence whom a message addresses, first where one member is wanted, then
 * where several may answer. The tables hold a text and the expected result, so a new wording needs
 * only a row.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { calledMembers, findNamedMember } from './mentions.ts';

/**
 * 张三 lies inside 张三丰, and Alan begins the word Alana used below, so both kinds of partial match
 * are covered.
 */
const members = ['张三', '李四', 'Alice', 'Bob', 'Alan', '张三丰'].map((name) => ({
  ...{ id: name, names: [name] },
  callNames: name === 'Bob' ? ['sales'] : [],
}));

// With two members addressed, a single "@" decides, or else 先 before the first name.
for (const [text, meant] of [
  ['请张三看一下', '张三'],
  ['张三看一下这个', '张三'],
  ['张三说的方案不错', undefined],
  ['张三丰看一下这个', '张三丰'],
  ['申请张三的报销', undefined],
  ['先请张三说，再请李四说', '张三'],
  ['@Alice and Bob, please review', 'Alice'],
  ['Hi Bob, what do you think?', 'Bob'],
  ['Ask Alice whether we may sign', 'Alice'],
  ['Alana, please review', undefined],
  ['What did Bob say?', undefined],
  ['Thanks, Bob, that helps', 'Bob'],
  ['@alice, and you?', 'Alice'],
  ['@Sales may we?', 'Bob'],
  ['Sales, they say, are fine', undefined],
] as const) {
  test(`"${text}" is for ${meant ?? 'nobody in particular'}`, () => {
    assert.equal(findNamedMember(text, members)?.id, meant);
  });
}

test('a member calls another one only by "@"', () => {
  const options = { excludeIds: ['Alice'], requireAt: true };
  assert.equal(findNamedMember('Bob, you are right', members, options), undefined);
  assert.equal(findNamedMember('@Alice is me. @Bob?', members, options)?.id, 'Bob');
});

// Without an "@", Bob being merely mentioned beside the called Alice leaves the question to
// everybody.
for (const [text, called] of [
  ['@Alice @bob what about Alan?', 'Alice Bob'],
  ['@张三丰 你怎么看', '张三丰'],
  ['Ask Alice and Bob whether we may sign', 'Alice Bob'],
  ['Ask Alice, but Bob knows it too', ''],
  ['What do you all think?', ''],
] as const) {
  test(`"${text}" asks ${called || 'everybody'}`, () => {
    assert.equal(
      calledMembers(text, members)
        .map(({ id }) => id)
        .join(' '),
      called,
    );
  });
}
