/*
 * Checks the notices that are written into a conversation, first by running a Timeline on a test
 * desk, then by comparing finished sentences. The Timeline tests read back what reached the
 * transcript and the pushed events. Time is a variable handed in as `now`, so half a minute passes
 * without waiting. The table at the end needs no desk: its functions only turn values into text.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { silentLog } from '../../../../base/log/log.ts';
import { openDesk } from '../testing/desk.ts';
import { Timeline } from './timeline.ts';
import {
  approvalDecisionText,
  approvalToolLabel,
  compactionText,
  forkedFromText,
  forkedToText,
  modelRerouteText,
  reviewResultText,
  rollbackText,
} from './timelineTexts.ts';

test('the same notice comes again only after half a minute, another one at once', async () => {
  const desk = await openDesk();
  let now = 1_000_000;
  const timeline = new Timeline({ ...desk, now: () => now });
  const write = (text: string, notice = {}) => timeline.writeTimelineEntry(desk.id, 'note', text, notice);
  // '2' has the same conversation, kind and empty key as '1' and comes 0 ms later, so it is
  // dropped. '3' has a key of its own. '4' skips the check and isn't remembered either, so the
  // time kept for the empty key is still that of '1'.
  await write('1');
  await write('2');
  await write('3', { dedupeKey: 'other' });
  await write('4', { dedupe: false });
  // Exactly 30,000 ms after '1'. Only a shorter distance counts as a repetition, so '5' is
  // written.
  now += 30_000;
  await write('5');
  assert.deepEqual(desk.lines(), ['note: 1', 'note: 3', 'note: 4', 'note: 5']);
});

test('a long notice is cut, agents never read it, and a notice that cannot be written harms nobody', async () => {
  const desk = await openDesk();
  const entry = await desk.timeline.writeTimelineEntry(desk.id, 'note', 'x'.repeat(2500), { data: { a: 1 } });
  const [line] = desk.transcripts.getTranscript(desk.id);
  // The ellipsis comes on top of the 2000 characters that are kept.
  assert.equal(line?.content, `${'x'.repeat(2000)}…`);
  assert.deepEqual(line?.meta, { timeline: { kind: 'note', data: { a: 1 } }, excludeFromContext: true });
  assert.deepEqual(desk.pushesOn('conversation:runtime-event'), [
    { kind: 'timeline-entry', conversationId: desk.id, entry },
  ]);
  assert.equal(await desk.timeline.writeTimelineEntry('gone', 'note', 'text'), undefined);
  // The throw happens inside the append, so it must end as a logged warning and an undefined
  // result, not as a rejection.
  const transcripts = {
    appendUtterance() {
      throw new Error('disk full');
    },
  };
  const failing = new Timeline({ ...desk, transcripts, log: silentLog });
  assert.equal(await failing.writeTimelineEntry(desk.id, 'note', 'text'), undefined);
});

const files = (count: number) => Array.from({ length: count }, (_, position) => `${position}.md`);
const findings = (count: number) => Array(count).fill({ title: 'x' });
/**
 * The base of the approval rows, each of which overrides only what it is about.
 */
const denied = { toolName: 'Bash', approved: false, decider: 'user' } as const;

// The texts are made while this list is built, before a test runs, so a function that throws here
// stops the whole file and not just its own row.
for (const [text, expected] of [
  [
    compactionText({ beforeTokens: 123_456, afterTokens: 8000 }),
    '上下文已压缩（123.5K → 8K tokens），较早的内容以摘要形式保留',
  ],
  [compactionText({ afterTokens: 8000 }), '上下文已压缩，较早的内容以摘要形式保留'],
  [modelRerouteText({ from: '', to: 'b' }), '主模型 — 暂时不可用，本轮改用 b'],
  [reviewResultText({ verdict: 'looks_good', findings: [] }), '评审通过，没有发现问题'],
  [reviewResultText({ verdict: 'looks_good', findings: findings(2) }), '评审通过，另有 2 条建议'],
  [reviewResultText({ verdict: 'needs_changes', findings: [] }), '评审发现 0 个问题'],
  [forkedToText('', 0), '分出了新对话《对话》（从头开始）'],
  [forkedFromText('周报', 3), '分叉自《周报》，保留了前 3 轮'],
  [rollbackText(1, []), '对话已回退 1 轮。已写入的文件不会撤回。'],
  [
    rollbackText(2, files(7)),
    '对话已回退 2 轮。被撤回的轮次改过 7 个文件（0.md、1.md、2.md、3.md、4.md 等），这些改动不会撤回。',
  ],
  [approvalToolLabel('mcp__github__list__issues'), '连接器「github」的操作'],
  [approvalToolLabel('Web_Search'), '搜索网页'],
  [approvalToolLabel('发布文章'), '发布文章'],
  [approvalToolLabel('mystery'), '操作'],
  [approvalDecisionText({ ...denied, decision: 'deny_abort', reason: ' \n' }), '你拒绝了「运行命令」并停止了本轮'],
  [approvalDecisionText({ ...denied, reason: 'not\n now' }), '你拒绝了「运行命令」：not now'],
  [
    approvalDecisionText({ ...denied, approved: true, decision: 'allow_prefix', prefix: ['git', 'log'] }),
    '你允许了「运行命令」，以后以「git log」开头的命令都直接执行',
  ],
  [approvalDecisionText({ ...denied, decider: 'auto', timedOut: true }), '等待确认「运行命令」超时，已按默认处理'],
] as const) {
  test(`says "${expected}"`, () => assert.equal(text, expected));
}
