/*
 * Checks how a request is turned into work without a model or any files: counting its demands,
 * sharing them among phases, recognising a goal short enough for the fast path, building that
 * checklist and cutting long text to a budget. Requests are small literal texts whose lines can be
 * counted by hand, because items cite lines from 1 while the code under test works with indexes
 * from 0. The cases share only pure helpers, so their order doesn't matter.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { RequirementItem } from '../../../bridge/requests/taskRequirements.ts';
import { attachmentLine } from '../../../bridge/vocabulary/attachments.ts';
import { omittedFrom, phaseSource } from './excerpt.ts';
import { explicitStepCount, isFastPathCandidate, synthesizeFastChecklist } from './fastChecklist.ts';
import { cutPoints, joinSmallPhases, splitIntoPhases } from './phases.ts';
import { requirementUnits } from './units.ts';

/**
 * Without line numbers the source is empty, which makes an item that cites nothing.
 */
const item = (id: string, ...lines: readonly number[]): RequirementItem => ({
  ...{ id, kind: 'need', text: id, priority: 'must', nodeIds: [] },
  source: lines.map((lineFrom) => ({ doc: 'trigger', lineFrom })),
});
const demands = (count: number, from = 1) => Array.from({ length: count }, (_, at) => `要求第${from + at}件事做好`);

test('more than twenty demands are shared, where a new section begins', () => {
  assert.equal(splitIntoPhases(demands(20).join('\n'), [item('R001', 1)]).length, 1);
  // The 21 demands need two phases, ideally cut at 11. The section boundary at 8 is 3 away but
  // earns a bonus of 5, so it scores -2 and beats the 0 of an even cut.
  const text = ['# 前端', ...demands(8), '# 后端', ...demands(13)].join('\n');
  // The second one has no line of its own, the last one cites a line that isn't there.
  const items = [item('R001', 2), item('R002'), item('R003', 12), item('R004', 99)];
  // R002 stays in the phase of the item before it, and R004, beyond the last line, falls to the
  // last phase.
  assert.deepEqual(splitIntoPhases(text, items), [
    { title: '前端', goal: '', itemIds: ['R001', 'R002'] },
    { title: '后端', goal: '', itemIds: ['R003', 'R004'] },
  ]);
});

test('no part of a text holds more than twenty, and the parts are even', () => {
  const counted = demands(45).map(() => true);
  assert.deepEqual(cutPoints(counted, [], 3, 20), [15, 30]);
  // Two places can't fill five parts: a cut at 1 would leave one place for four more parts, so
  // none is made.
  assert.deepEqual(cutPoints([true, true], [], 5, 1), []);
});

test('phases without demands are no tasks, and small ones are one', () => {
  const phase = (title: string, count: number) => ({
    title,
    goal: '',
    itemIds: Array.from({ length: count }, (_, at) => `${title}${at}`),
  });
  // Empty a gives way to b, then 4 and 5 items make 9, still below WORTH_A_TASK. With d it would
  // be 21, so d stands alone and swallows the empty e.
  const joined = joinSmallPhases([phase('a', 0), phase('b', 4), phase('c', 5), phase('d', 12), phase('e', 0)]);
  assert.deepEqual(
    joined.map(({ title, goal, itemIds }) => [title, goal, itemIds.length]),
    [
      ['b', 'c', 9],
      ['d', '', 12],
    ],
  );
});

const attached = (name: string, body: string) =>
  `[附件 文档：${name}（1 KB） 本地路径：/tmp/${name}]\n\n## 附件：${name}\n\`\`\`\n${body}\n\`\`\``;

for (const [what, text, count] of [
  ['lines', '写周报\n\n发给经理', 2],
  ['the entries of a list rather than the words around it', '请做：\n1. 收集\n- 整理\n(3) 发送\n谢谢', 3],
  ['the lines of a file that says what is wanted', attached('a.md', '甲\n乙\n丙'), 3],
  ['no rows of data', `汇总\n${attached('a.csv', '姓名,部门,金额\n张三,销售,12.5\n李四,财务,7')}`, 2],
  ['none of a file’s plain lines when the request says enough', `甲\n乙\n丙\n${attached('a.md', '丁\n1. 戊')}`, 4],
] as const) {
  test(`what counts: ${what}`, () => assert.equal(requirementUnits(text).units.length, count));
}

// In "1、2、3、" the match for 1 uses up the mark that 2 needs before it, so only 1 and 3 are found
// and the count stops at 1. A digit after the dot rules out 1.5 and 2.0.
for (const [text, count] of [
  ['1. 收集 2. 整理 3. 发送', 3],
  ['1、2、3、', 0],
  ['升级到 1.5 版，再 2.0', 0],
  ['先①查②写，再③发', 3],
  ['第一步查，第二步写', 2],
  ['只有 1. 一件', 0],
] as const) {
  test(`"${text}" names ${count} steps`, () => assert.equal(explicitStepCount(text), count));
}

test('a short goal needs no checklist of its own, unless it has a file, steps or later words', () => {
  const question = { fastPath: true, resume: undefined, later: undefined, text: '写一份周报' };
  assert.ok(isFastPathCandidate(question));
  // Each change alone must turn the accepted question into a refused one.
  for (const changed of [
    { fastPath: false },
    { resume: {} },
    { later: { from: 2, to: 3 } },
    { text: attached('a.md', '甲') },
    { text: '1. 查 2. 写' },
    { text: demands(5).join('\n') },
  ]) {
    assert.ok(!isFastPathCandidate({ ...question, ...changed }), JSON.stringify(changed));
  }
});

test('a checklist names what the steps hand over', () => {
  const nodes = [
    { id: 'start', type: 'start', next: ['a'] },
    { id: 'a', type: 'llm_call', name: '写作', next: ['b'], config: { roleId: 'w', deliverable: '周报' } },
    { id: 'b', type: 'llm_call', name: '发送', next: ['sum'], config: { roleId: 'w', goal: '发给经理\n抄送我' } },
    { id: 'sum', type: 'llm_call', name: '总结', next: [], config: { roleId: 'pm', isSystemPmo: true } },
  ] as const;
  const workflow = { nodes: nodes.map((node) => ({ ...node, next: [...node.next] })) };
  // Ids are numbered after the start and summary nodes are dropped, and a step without a
  // deliverable is named by the first line of its goal.
  const { items } = synthesizeFastChecklist('写周报\n发出去', { workflow });
  assert.deepEqual(
    items.map(({ id, kind, text, nodeIds }) => [id, kind, text, ...nodeIds]),
    [
      ['R001', 'deliverable', '写作：周报', 'a'],
      ['R002', 'step', '发给经理', 'b'],
    ],
  );
  assert.deepEqual(items[0]?.source, [{ doc: 'trigger', lineFrom: 1, lineTo: 2 }]);
});

test('a text that is too long keeps its headings and what is around the demands', () => {
  const file = attachmentLine({ kind: 'file', name: 'a.md', detail: '1 KB', path: '/tmp/a.md' });
  const filler = Array.from({ length: 50 }, (_, at) => `背景 ${at} ${'。'.repeat(20)}`);
  const text = [
    '# 概况',
    ...filler,
    file,
    ...filler,
    '# 要做的',
    '总的说明',
    ...filler,
    '写一份周报',
    '每周一',
    ...filler,
  ].join('\n');
  // Sources count lines from 1, indexOf from 0.
  const cited = text.split('\n').indexOf('写一份周报') + 1;
  // Each run of filler exceeds 600 characters, so no section fits whole. What survives comes from
  // headings, the attachment line, two lines around the citation and the first body line of its
  // section.
  const excerpt = phaseSource(text, [item('R001', cited)], 600);
  assert.ok(excerpt.length <= 600);
  for (const line of ['# 概况', file, '# 要做的', '总的说明', '写一份周报', '每周一'])
    assert.ok(excerpt.includes(line), line);
  assert.deepEqual(omittedFrom(text, [item('R001', cited)], 600), []);
  assert.equal(phaseSource(text, [], text.length), text);

  // Of 20 characters one is reserved for gaps and the two headings take 11, so the cited line
  // doesn't fit in the 8 left.
  const [omitted] = omittedFrom(text, [item('R001', 3)], 20);
  assert.deepEqual(omitted, { title: '概况（第 3-3 行）', reason: 'fitRequirement' });
});
