/*
 * Checks how utterances are shortened, chosen and laid out as context for a step. The say() helper
 * makes the utterances; the tests then go from a single capped message, through one transcript
 * under a budget, to a transcript split into earlier runs and the current one. Budgets are small
 * enough to be counted by hand, and each line costs its rendered text, speaker mark included, plus
 * two for the blank line.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Utterance } from '../conversations/transcripts/utterance.ts';
import { capUtteranceContent } from '../conversations/turns/message/capUtterance.ts';
import { nodeTranscriptContext, transcriptToContext } from './transcriptContext.ts';

const say = (kind: Utterance['kind'], content: string, more: Partial<Utterance> = {}): Utterance => ({
  id: content,
  speakerId: kind === 'node' ? 'ann' : 'user',
  speakerName: kind === 'node' ? 'Ann' : 'Me',
  timestamp: 0,
  kind,
  content,
  ...more,
});

test('a long utterance keeps its head and its tail', () => {
  // 2100 + 876 keeps 2976 characters, which leaves 24 of the 3000 for the note and its line
  // breaks. The 7000 in the note is the length less the cap.
  const capped = capUtteranceContent('a'.repeat(5000) + 'b'.repeat(5000), 3000);
  assert.equal(capped, `${'a'.repeat(2100)}\n…（本条省略 7000 字）…\n${'b'.repeat(876)}`);
});

test('a short transcript stands whole', () => {
  // 30 characters exceed the cap of 25, and only a capped reply names its file. So small a cap
  // leaves no tail, hence the empty line before the path, whose backslash JSON doubles.
  const long = say('node', 'x'.repeat(30), { meta: { fullOutputPath: 'C:\\all.md' } });
  const context = transcriptToContext([say('trigger', 'Go'), say('interjection', 'Faster'), long], 1000, 25);
  assert.match(
    context,
    /^\[Me @user\] Go\n\n\[Me @user · 插话\] Faster\n\n\[Ann @ann\] x+\n.*\n\n完整输出文件："C:\\\\all\.md"$/,
  );
});

test('over the budget, what the user said stays and the latest replies come first', () => {
  const replies = ['one', 'two', 'three', 'four'].map((content) => say('node', content));
  const transcript = [...replies.slice(0, 2), say('interjection', 'u'.repeat(50)), ...replies.slice(2)];
  const lines = transcriptToContext(transcript, 100).split('\n\n');
  // The user's line costs 66 + 2 and four costs 15 + 2, which makes 85. With three it would be
  // 103, so filling stops there. The notes about gaps are not charged to the budget.
  assert.deepEqual(lines, [
    '…（省略 2 条较早发言）…',
    `[Me @user · 插话] ${'u'.repeat(50)}`,
    '…（省略 1 条较早发言）…',
    '[Ann @ann] four',
  ]);
});

const earlier = [say('trigger', 'Task'), say('node', 'Old 1'), say('node', 'Old 2', { runId: 'r1' })];
const current = [say('trigger', 'Again'), say('node', 'New a', { nodeId: 'a' }), say('node', 'New b', { nodeId: 'b' })];

// runStart 3 is the length of earlier. In the second case the empty id lets Old 2 through, as it
// has no nodeId and counts as current by its run. In the third the task takes 17 and Old 2 takes
// 18 of the 40, so Old 1 with another 18 is dropped.
for (const [what, options, lines] of [
  [
    'earlier runs stand under a heading of their own',
    { runStart: 3 },
    [
      '— 以下',
      '[Me @user] Task',
      '[Ann @ann] Old 1',
      '[Ann @ann] Old 2',
      '— 以下',
      '[Me @user] Again',
      '[Ann @ann] New a',
      '[Ann @ann] New b',
    ],
  ],
  [
    'a run that this one goes on with belongs to it',
    { runStart: 3, inheritRunId: 'r1', nodeIds: ['', 'a'] },
    [
      '— 以下',
      '[Me @user] Task',
      '[Ann @ann] Old 1',
      '— 以下',
      '[Ann @ann] Old 2',
      '[Me @user] Again',
      '[Ann @ann] New a',
    ],
  ],
  [
    'earlier runs get less room, but the task is always there',
    { runStart: 3, historyChars: 40 },
    [
      '— 以下',
      '[Me @user] Task',
      '…（省略 1',
      '[Ann @ann] Old 2',
      '— 以下',
      '[Me @user] Again',
      '[Ann @ann] New a',
      '[Ann @ann] New b',
    ],
  ],
  [
    'without earlier runs there are no headings',
    { runStart: 0, nodeIds: ['b'] },
    ['[Me @user] Task', '[Me @user] Again', '[Ann @ann] New b'],
  ],
] as const) {
  test(what, () => {
    const context = nodeTranscriptContext([...earlier, ...current], options).split('\n\n');
    // The loop below walks only the expected beginnings, so surplus parts would go unnoticed
    // without this.
    assert.equal(context.length, lines.length, context.join('\n'));
    for (const [index, line] of lines.entries()) assert.ok(context[index]?.startsWith(line), context[index]);
  });
}

test('what the prompt already says is left out, unless it is short', () => {
  // One below and one exactly at the length from which a repeated text is dropped.
  const [short, long] = ['s'.repeat(39), 'l'.repeat(40)];
  const context = nodeTranscriptContext([say('trigger', short), say('node', long)], {
    runStart: 0,
    inlined: short + long,
  });
  // No gap note stands for the dropped reply: repeated texts are skipped before the lines are
  // gathered.
  assert.equal(context, `[Me @user] ${short}`);
});
