/*
 * Feeds replies as models write them, with fences, chatter and odd types, to the readers, and then
 * follows a plan through reading, linting and repair. The plan tests share `read`, which plays the
 * model's part by writing items as JSON. Labels, order and `needs` are what they compare, since
 * later waves depend on these.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { lintDecomposition, readDecomposition, repairDecomposition } from './decomposition.ts';
import { extractPlanItems, parseLeadInstruction, parseReview, parseSplit, parseVerify } from './replies.ts';

// Fenced, wrapped in an object, and set among words: all three must give the same list, while
// plain prose gives undefined and not an empty plan.
for (const [reply, items] of [
  ['```json\n["a"]\n```', ['a']],
  ['{"subtasks": ["a"]}', ['a']],
  ['Here it is: {"tasks": ["a"]}. Good luck!', ['a']],
  ['I would rather not.', undefined],
] as const) {
  test(`finds the plan in ${JSON.stringify(reply)}`, () => assert.deepEqual(extractPlanItems(reply), items));
}

test('a review names each further task once', () => {
  // The second entry repeats the first once trimmed, and the fourth has no task. Numbers in
  // made-up labels count accepted tasks, so "Count" is 2 though it stands third. With two taken,
  // "Sum" is left out.
  const followups = ['Ask again', ' Ask again ', { task: 'Count' }, { label: 'x' }, { label: 'Sum', task: 'Add up' }];
  const reply = `Well:\n${JSON.stringify({ conflicts: [' 3 or 4 ', '', { a: 1 }], followups })}`;
  assert.deepEqual(parseReview(reply, 2), {
    conflicts: ['3 or 4', '{"a":1}'],
    followups: [
      { label: '补充 1', task: 'Ask again' },
      { label: '补充 2', task: 'Count' },
    ],
  });
  assert.deepEqual(parseReview('All is well.', 2), { conflicts: [], followups: [] });
});

// A wish to split must be the whole reply and name at least two parts. A report that merely quotes
// such an object stays a normal result.
for (const [what, result, labels] of [
  ['two parts', '```\n{"split": ["one", {"label": "B", "task": "two"}]}\n```', ['1', 'B']],
  ['parts that are no text', { split: ['one', 'two', 'three'] }, ['1', '2']],
  ['one part', '{"split": ["one"]}', undefined],
  ['a report that speaks of it', 'I could answer {"split": ["one", "two"]}', undefined],
] as const) {
  test(`a helper's wish for more helpers: ${what}`, () => {
    assert.deepEqual(
      parseSplit(result, 2)?.map(({ label }) => label),
      labels,
    );
  });
}

// A blank entry, plain prose and a number where text belongs all read as nothing to say.
test('reads faults and instructions, and nothing where there are none', () => {
  assert.deepEqual(parseVerify('{"issues": ["No date", " "]}'), ['No date']);
  assert.deepEqual(parseVerify('Fine!'), []);
  assert.equal(parseLeadInstruction('{"instruction": " Use euros "}'), 'Use euros');
  assert.equal(parseLeadInstruction('{"instruction": 7}'), '');
});

/**
 * Refusals become undefined, so the tests need not tell their reasons apart.
 */
const read = (items: readonly unknown[]) => {
  const plan = readDecomposition(JSON.stringify(items));
  return 'reason' in plan ? undefined : plan;
};

test('what needs all results, or says so, is left to the merge', () => {
  // `needs` may name a label. B stands at position 2 here, but once the summary is taken out it is
  // shard 1, so C must point to 1.
  const plan = read([
    { label: 'A', task: 'Check shop A' },
    { label: 'sum', task: '汇总上述结果' },
    { label: 'B', task: 'Check shop B' },
    { label: 'C', task: 'Explain B', needs: ['B'] },
  ]);
  assert.deepEqual(
    plan?.shards.map(({ label, needs }) => [label, needs]),
    [
      ['A', []],
      ['B', []],
      ['C', [1]],
    ],
  );
  assert.deepEqual(plan?.mergeNotes, ['汇总上述结果']);
  // A single task leaves nothing to share.
  assert.equal(read(['Only one task']), undefined);
});

test('finds and mends what is wrong with sub-tasks, and keeps those that differ in a single letter', () => {
  // "Again" differs from the first task in case, spacing and a full stop, so it goes. Shops A and
  // B differ by one letter, yet both stay, and the second gets a new label.
  const { shards = [] } =
    read([
      { label: 'Shop', task: 'Check the sales of shop A' },
      { label: 'Shop', task: 'Check the sales of shop B' },
      { label: 'Again', task: 'check the sales of  shop A.' },
      { label: 'x', task: 'Go' },
      { label: 'y', task: 'Explain the above results' },
    ]) ?? {};
  assert.equal(lintDecomposition(shards).length, 4);
  const labels = repairDecomposition(shards)?.map(({ label }) => label);
  assert.deepEqual(labels, ['Shop', 'Shop (2)', 'x', 'y']);
});

test('a chain of tasks is nothing for several people', () => {
  // Each task waits for the one before, so no two could ever run at the same time.
  const chain = read([{ task: 'Step one' }, { task: 'Step two', needs: [0] }, { task: 'Step three', needs: [1] }]);
  assert.equal(repairDecomposition(chain?.shards ?? []), undefined);
});
