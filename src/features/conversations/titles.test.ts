/*
 * Checks how a first message becomes a chat title and which titles may be replaced. A table pairs
 * messages with expected titles; two further tests cover long sentences and default names.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { displayWidth } from '../../base/displayWidth.ts';
import { deriveTitle, isDefaultTitle } from './titles.ts';

// Near misses stand beside the hits: 'hint' doesn't lose its 'hi', and 'there' goes only before
// punctuation. '3.5' is no list number, since a dot there needs white space behind it.
for (const [message, title] of [
  ['你好，帮我写一份周报。要短一点。', '写一份周报'],
  ['Hello, history homework', 'history homework'],
  ['Hi there! Write a report', 'Write a report'],
  ['Hi there are two reports', 'there are two reports'],
  ['您好！请帮我看看这份合同', '看看这份合同'],
  ['hint at the answer', 'hint at the answer'],
  ['你好', '你好'],
  ['Hello?', 'Hello'],
  ['看看 report.xlsx 的第 3.5 节\n谢谢', '看看 report.xlsx 的第 3.5 节'],
  ['```js\nlet a\n```\n这段代码有什么问题？', '这段代码有什么问题'],
  ['1. 第一点\n2. 第二点', '第一点'],
  ['- 3.5 版改了什么？', '3.5 版改了什么'],
  ['3.5 版改了什么？', '3.5 版改了什么'],
  ['  ', ''],
] as const) {
  test(`${JSON.stringify(message)} names its chat "${title}"`, () => {
    assert.equal(deriveTitle(message).title, title);
  });
}

test('a long first sentence is cut and asks for a summary', () => {
  const { title, needsSummary } = deriveTitle(
    '请把上个季度华东区所有客户的回款情况和逾期原因整理成一张可以直接发给财务的表格',
  );
  // One less than the 40 columns a title may fill.
  assert.ok(displayWidth(title) <= 39, title);
  assert.ok(needsSummary);
});

test('only titles that nobody chose may be replaced', () => {
  assert.deepEqual(
    ['', ' 单聊 ', 'writer', '周报'].map((title) => isDefaultTitle(title, 'writer')),
    [true, true, true, false],
  );
});
