/*
 * Runs drafts through the whole merge with fixed replies instead of a model and compares ids,
 * words and conflicts. The first test has no model, so folding by words and lines acts alone; the
 * later ones add a reply or a failure.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { RequirementItem } from '../../../bridge/requests/taskRequirements.ts';
import { mergeRequirementItems } from './merge.ts';

const said = (text: string, line: number, fields: Partial<RequirementItem> = {}) => ({
  kind: 'need' as const,
  text,
  priority: 'should' as const,
  source: [{ doc: 'trigger' as const, lineFrom: line, lineTo: line }],
  ...fields,
});
const brief = (items: readonly RequirementItem[]) =>
  items.map(({ id, text, conflictsWith = [] }) => [id, text, ...conflictsWith].join(' '));
/**
 * Ignores the prompt, so a reply must name drafts by the ids they will get: t1 is the first by
 * line.
 */
const replies = (reply: object) => async () => JSON.stringify(reply);

test('the same words become one item, and similar ones about the same line too', async () => {
  const items = await mergeRequirementItems([
    said('Send it by Friday.', 7, { priority: 'must' }),
    said('send it, by friday', 2, { presumed: true }),
    said('报告要附上销售图表', 4, { kind: 'acceptance' }),
    said('报告附上销售图表', 4),
    said('报告附上销售图表', 9, { kind: 'acceptance' }),
  ]);
  assert.deepEqual(brief(items), ['R001 send it, by friday', 'R002 报告附上销售图表', 'R003 报告附上销售图表']);
  const [first, second] = items;
  assert.deepEqual([first?.priority, first?.presumed, first?.source.length], ['must', undefined, 2]);
  assert.equal(second?.kind, 'need');
});

const drafts = ['甲', '乙', '丙', '丁'].map((text, index) => said(text, index + 1));
for (const [what, reply, later, expected] of [
  ['folds what means the same', { groups: [['t1', 't3']] }, undefined, ['R001 甲', 'R002 乙', 'R003 丁']],
  [
    'keeps apart what contradicts',
    { groups: [['t1', 't2']], conflicts: [['t1', 't2']] },
    undefined,
    ['R001 甲 R002', 'R002 乙 R001', 'R003 丙', 'R004 丁'],
  ],
  [
    'puts an item that the order leaves out behind the one before it',
    { order: ['t4', 't1', 't3', 't9'] },
    undefined,
    ['R001 丁', 'R002 甲', 'R003 乙', 'R004 丙'],
  ],
  [
    'drops what a later addition overrides, also when that was folded',
    { conflicts: [['t1', 't4']], groups: [['t3', 't4']] },
    { from: 3, to: 4 },
    ['R001 乙', 'R002 丙'],
  ],
  ['leaves all as it was after a useless reply', [], undefined, ['R001 甲', 'R002 乙', 'R003 丙', 'R004 丁']],
] as const) {
  test(`merging ${what}`, async () => {
    // The cases can share the drafts because dedupeItems copies them before anything is changed.
    assert.deepEqual(brief(await mergeRequirementItems(drafts, { llm: replies(reply), later })), expected);
  });
}

test('very many items are compared in groups, and none is lost when the model fails', async () => {
  const many = Array.from({ length: 450 }, (_, index) => said(`要求 ${index}`, index + 1));
  const sizes: number[] = [];
  const llm = (prompt: string) => {
    sizes.push(prompt.match(/^t\d+ /gm)?.length ?? 0);
    return Promise.reject(new Error('no connection'));
  };
  assert.equal((await mergeRequirementItems(many, { llm })).length, 450);
  // The failed first round leaves 450 items. That is within the 600 of the second round, so they
  // are asked about once more, in one group.
  assert.deepEqual(sizes, [200, 200, 50, 450]);
});
