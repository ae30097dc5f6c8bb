/*
 * Checks how a transcript becomes the text in front of a new message. Utterances are turned into
 * turns as seen by the answering role, and the turns into lines within a number and a character
 * budget. The tables cover the limits of both, and the last tests the clipping of single texts and
 * the reading of the budget setting.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { PM_ROLE_ID } from '../../roles/projectManager.ts';
import type { Utterance } from '../../transcripts/utterance.ts';
import {
  buildPrefillPrefix,
  clipPrefillText,
  type PrefillTurn,
  prefillBudget,
  transcriptToPrefillTurns,
} from './historyPrefill.ts';

const said = (speakerId: string, speakerName: string, content: string, more: Partial<Utterance> = {}): Utterance => ({
  id: content,
  speakerId,
  speakerName,
  content,
  kind: 'node',
  timestamp: 1,
  ...more,
});
const turns = (count: number): PrefillTurn[] =>
  Array.from({ length: count }, (_, number) => ({ role: 'user', speakerName: '我', text: `第${number}句` }));
const OMITTED = '…（更早历史已省略以控制 prompt 预算）…';
/**
 * Cuts off the three introductory lines and the blank one, and the four closing lines. An empty
 * prefix gives an empty list.
 */
const body = (prefix: string) => prefix.split('\n').slice(4, -4);

test('the answering role reads the conversation as its own memory', () => {
  const transcript = [
    said('user', '我', '看这个\n文件', { kind: 'trigger', meta: { modelContext: '文件内容' } }),
    said('system', '系统', '已允许', { meta: { timeline: { kind: 'approval-decision', data: {} } } }),
    said('writer', '写手', '写好了'),
    said(PM_ROLE_ID, 'PM', '小结'),
    said('lawyer', '法务', '  '),
    said('lawyer', '法务', '可以'),
  ];
  const prefix = buildPrefillPrefix(transcriptToPrefillTurns(transcript, 'writer'));
  // The approval entry and the blank line are gone, the line break has become a space, and the
  // model's extra context follows the user's text.
  assert.deepEqual(body(prefix), ['我：看这个 文件 文件内容', '你：写好了', 'PM 笔记：小结', '法务：可以']);
  assert.ok(prefix.endsWith('\n\n用户当前新消息：'));
});

// A budget of 0 means no limit. Each line has 5 characters, and a second costs one more for the
// break: 11 is over 10, so one line stays. With 3, only the line's last three characters do.
for (const [what, count, recent, budget, lines] of [
  ['everything that fits', 2, 60, 0, ['我：第0句', '我：第1句']],
  ['the last turns only', 3, 2, 0, [OMITTED, '我：第1句', '我：第2句']],
  ['what the budget allows', 3, 60, 10, [OMITTED, '我：第2句']],
  ['the end of a line that is too long', 1, 60, 3, [OMITTED, '第0句']],
  ['nothing of an empty history', 0, 60, 0, []],
] as const) {
  test(`brings along ${what}`, () => assert.deepEqual(body(buildPrefillPrefix(turns(count), recent, budget)), lines));
}

test('a long text keeps its beginning and its end', () => {
  const long = 'a'.repeat(2500) + 'b'.repeat(2500);
  // Of 2000 characters the gap takes 3. Of the other 1997, 40 percent rounded down is 798 for the
  // beginning, which leaves 1199 for the end.
  assert.equal(clipPrefillText(long), `${'a'.repeat(798)} … ${'b'.repeat(1199)}`);
  // Too short for a gap, so only the end is kept.
  assert.equal(clipPrefillText('abc', 2), 'bc');
  assert.equal(clipPrefillText(' a\n\n b ', 0), 'a b');
});

for (const [setting, budget] of [
  [undefined, 60_000],
  ['', 0],
  ['0', 0],
  ['500', 500],
  ['-5', 60_000],
  ['abc', 60_000],
] as const) {
  test(`the setting ${JSON.stringify(setting)} gives a budget of ${budget}`, () =>
    assert.equal(prefillBudget(setting), budget));
}
