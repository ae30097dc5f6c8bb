/*
 * Follows a text from sentences and paragraphs up to the segments that go into prompts. The small
 * tests fix where cuts may fall and which lines a paragraph has. The last one puts these together
 * and checks that every line with content comes back unchanged under its own number.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { attachmentHeading } from '../../../base/documents/attachedText.ts';
import { annotateLines } from './annotatedLines.ts';
import { paragraphsOf, splitLong } from './paragraphs.ts';
import { halves, segmentRequirement } from './segment.ts';
import { splitSentences, squeezeParagraphs } from './sentences.ts';

const paragraphsIn = (text: string) => {
  const { lines } = annotateLines(text);
  return paragraphsOf(lines, 0, lines.length - 1);
};

// A point within 3.5 or after a list number ends no sentence, while a new list line begins one.
for (const [text, expected] of [
  ['先查数据。再写报告！好吗？', ['先查数据。', '再写报告！', '好吗？']],
  ['It costs 3.5 euros. "Really?" Yes.', ['It costs 3.5 euros. ', '"Really?" ', 'Yes.']],
  ['1. Plan\n2. Do\n- and check', ['1. Plan\n', '2. Do\n', '- and check']],
  ['ما هو السعر؟ مئة.', ['ما هو السعر؟ ', 'مئة.']],
] as const) {
  test(`sentences of "${text.slice(0, 12)}…" joined are the text`, () => {
    assert.deepEqual(splitSentences(text), expected);
    // Nothing may be lost or trimmed, since splitLong looks up each sentence in the text and
    // counts on its length.
    assert.equal(splitSentences(text).join(''), text);
  });
}

test('a text that is too long keeps the beginning of each paragraph', () => {
  const text = '一二三四五。六七八。\n\n一二三四五。九十。\n \n一二三四五。';
  assert.deepEqual(squeezeParagraphs(text, 100), { text: text.replace('\n \n', '\n\n'), cut: [] });
  // Just fits: 10 + 6 + 6 characters and two breaks of 2 make 26. Paragraph 2 lost its second
  // sentence, and cut counts from 1.
  assert.deepEqual(squeezeParagraphs(text, 26), {
    text: '一二三四五。六七八。\n\n一二三四五。\n\n一二三四五。',
    cut: [2],
  });
  // Not even a first sentence fits here, so 3 characters of each remain: 9 and two breaks of 2
  // make 13.
  assert.deepEqual(squeezeParagraphs(text, 13), { text: '一二三\n\n一二三\n\n一二三', cut: [1, 2, 3] });
  assert.deepEqual(squeezeParagraphs(text, 0), { text: '', cut: [1, 2, 3] });
});

test('a code block that stands alone is one paragraph, blank lines and all', () => {
  const code = '```\na\n\nb\n```';
  assert.deepEqual(paragraphsIn(`text\n\n${code}\n\nmore`)[1], { from: 2, to: 6, atomicFence: true });
  // Without a blank line before it the code belongs to the paragraph of the text, which then isn't
  // all code and has no atomicFence.
  assert.deepEqual(paragraphsIn(`text\n${code}`), [{ from: 0, to: 5 }]);
});

test('a sentence that is too long is cut anywhere, and each piece knows its line', () => {
  const lines = ['a'.repeat(6), 'b'.repeat(13)];
  // The line break counts as a character: 6 + 1 + 1 fill the first chunk of 8, and the remaining
  // 12 are cut into 8 and 4.
  assert.deepEqual(splitLong(lines, { from: 0, to: 1 }, 8), [
    [
      { line: 1, text: 'aaaaaa' },
      { line: 2, text: 'b' },
    ],
    [{ line: 2, text: 'bbbbbbbb' }],
    [{ line: 2, text: 'bbbb' }],
  ]);
});

test('segments cover a long text with attachments, and know where each line stands', () => {
  const demands = Array.from({ length: 40 }, (_, index) => `- 第 ${index + 1} 条要求：要写清楚。`).join('\n');
  const text = [
    '写一份周报\n\n# 内容',
    demands,
    '## 数据\n用销售表。',
    `${attachmentHeading('说明.md')}\n\`\`\`\n# 附录\n用 A4 纸。\n\`\`\``,
  ].join('\n\n');
  const { segments, ...document } = segmentRequirement(text, 200);
  const lines = text.split('\n');
  const covered = segments.flatMap(({ pieces }) => pieces);
  const expected = lines.filter((line) => line.trim() !== '' && line !== '```');
  // A long line may be spread over several pieces, so they are joined by line number before they
  // are compared.
  const byLine = Map.groupBy(covered, ({ line }) => line);
  assert.deepEqual(
    [...byLine.values()].map((pieces) => pieces.map((piece) => piece.text).join('')),
    expected,
  );
  assert.ok([...byLine].every(([line, pieces]) => lines[line - 1] === pieces.map((piece) => piece.text).join('')));
  assert.ok(segments.every((segment, index) => segment.text.length <= 200 && segment.index === index));
  const lineOf = (words: string) => lines.indexOf(words) + 1;
  assert.equal(document.sectionOfLine[lineOf('用销售表。')], '内容 / 数据');
  // A heading of level 1 inside the attachment replaces the whole path above it, whereas 数据 on
  // level 2 was added to 内容.
  assert.equal(document.sectionOfLine[lineOf('用 A4 纸。')], '附录');
  assert.equal(document.attachmentFromLine, lineOf('## 附件：说明.md'));
  const [first, second] = halves(segments[1] ?? assert.fail()) ?? assert.fail();
  // The second segment lies within the list, which has no blank lines, so its halves must meet
  // without a gap.
  assert.equal(first.lineTo + 1, second.lineFrom);
});
