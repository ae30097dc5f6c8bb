/*
 * Checks which goals `isPlanMeant` takes as a plan to carry out. The first test varies the words
 * above one and the same attachment, so the answer can only come from the words; the second types
 * the plan itself, with nothing attached.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { attachmentLine } from '../../../bridge/vocabulary/attachments.ts';
import { isPlanMeant } from './planIsMeant.ts';

const file = attachmentLine({ kind: 'file', name: 'plan.docx', detail: '4 KB', path: '/plan.docx' });

for (const [words, isMeant] of [
  ['', true],
  ['照这个方案做', true],
  ['按附件的计划执行，写好每一篇文案', true],
  ['这是我们的展会方案', true],
  ['Please carry out the attached plan', true],
  ['总结这份方案', false],
  ['请帮我检查一下计划有没有漏洞', false],
  ['根据附件的项目背景写一份投标书', false],
  ['Summarize this plan', false],
  ['Write an offer, the contract is attached', false],
] as const) {
  // The tender case names the attachment after 根据, but no verb of doing follows, so 写 decides and
  // the file is material.
  test(`a file with "${words}" ${isMeant ? 'is a plan to carry out' : 'is material'}`, () =>
    assert.equal(isPlanMeant(`${words}\n${file}`), isMeant));
}

test('a plan that was typed is meant, unless its first line asks something about it', () => {
  assert.ok(isPlanMeant('# 写作计划\n## 阶段一') && isPlanMeant('写作计划\n1. 写稿【AI】'));
  // The first line is judged before the missing attachment could make this a plan.
  assert.ok(!isPlanMeant('翻译下面的计划\n# Plan\n## Phase 1'));
});
