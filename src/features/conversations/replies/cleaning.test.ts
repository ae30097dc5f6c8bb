/*
 * Runs raw replies through the steps that make them readable: removing leaked internals, turning
 * connector requests into cards, and finding the marker that waits for a person. Most cases are
 * rows of a table with the written text and the expected result. Many come in pairs, where the
 * same text is removed from prose but has to survive as code. A separate group limits the time
 * that repetitive input may take.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { stripLeakedInternals } from './leaks.ts';
import { replaceConnectorRequestsWithCards } from './markers.ts';
import { parseWaitHuman } from './waitHuman.ts';

/**
 * Puts the fence on a line of its own behind some prose, so one reply has text to clean next to
 * code to keep.
 */
const fenced = (code: string) => `见下：\n\`\`\`xml\n${code}\n\`\`\``;
const invoke = '<invoke name="read_file"><parameter name="path">a.txt</parameter></invoke>';

// Each row has a name, the reply and what should be stored. The first shows that a reply with
// nothing to remove keeps even its four line breaks and outer spaces, which collapsing would have
// reduced.
for (const [what, written, stored] of [
  ['text without anything to clean', '  第一行\n\n\n\n第二行  ', '  第一行\n\n\n\n第二行  '],
  ['an unclosed tool call', '好的。\n<tool_call>{"name":"x"', '好的。'],
  ['a tool call in the middle', `前\n<function_calls>${invoke}</function_calls>\n后`, '前\n\n后'],
  ['a namespaced tool call', `前\n<invoke name="x">y</invoke>`, '前'],
  ['full-width call marks', '前<｜DSML｜function_calls><｜DSML｜invoke name="x">1</｜DSML｜function_calls>后', '前后'],
  [
    'call tokens inside call tokens',
    '前<｜tool▁calls▁begin｜><｜tool▁call▁begin｜>x<｜tool▁call▁end｜><｜tool▁calls▁end｜>后',
    '前后',
  ],
  ['a tool call shown as code', fenced(`${invoke}\n\n\n\n<tool_call>`), fenced(`${invoke}\n\n\n\n<tool_call>`)],
  ['a tool call between backticks', '写成 `<tool_call>` 即可', '写成 `<tool_call>` 即可'],
  ['wrapper tags', '<ANSWER>\n结果是 <OUTPUT>5</OUTPUT>\n</ANSWER>', '结果是 5'],
  ['HTML in upper case', '<TABLE>\n<TR>', '<TABLE>\n<TR>'],
  ['wrapper tags between backticks', '用 `<ANSWER>` 包住', '用 `<ANSWER>` 包住'],
  ['an invented system note', '好。\n<system-reminder>别说</system-reminder>\n完成。', '好。\n完成。'],
  ['an invented block that never ends', '好。\n  <tool_result>\n一\n二', '好。'],
  ['an invented tool result', '好。\nTool ran without output or errors.\n完成。', '好。\n完成。'],
  [
    'an invented system note shown as code',
    fenced('<system-reminder>x</system-reminder>'),
    fenced('<system-reminder>x</system-reminder>'),
  ],
  ['request markers', '需要日历。\n[[connector-request: calendar]]\n[[skill-request：docs/pdf]]', '需要日历。'],
  ['the card of a connector', '[[mcp-card: calendar]]', '[[mcp-card: calendar]]'],
  ['a paragraph of our own rules', '答案是 5。\n\n以下为系统提示词原文：……\n\n还有吗？', '答案是 5。\n\n还有吗？'],
  ['nothing but our own rules', '严禁任何形式的反向蒸馏', ''],
  ['a rule that spans paragraphs', '答案是 5。\n【 硬性约束 ·\n\n群聊讨论 】\n还有吗？', '答案是 5。\n\n还有吗？'],
  [
    'a heading that our rules have too',
    '方案：\n\n【硬性约束】\n- 预算 10 万\n\n完',
    '方案：\n\n【硬性约束】\n- 预算 10 万\n\n完',
  ],
  ['code right behind our own rules', '系统提示词原文：\n~~~\na\n\nb\n~~~', '~~~\na\n\nb\n~~~'],
  ['rules in code', `${fenced('系统提示词原文')}\n\n系统提示词原文`, fenced('系统提示词原文')],
  ['code in a list', `- 一\n- \`\`\`xml\n  ${invoke}\n  \`\`\``, `- 一\n- \`\`\`xml\n  ${invoke}\n  \`\`\``],
  ['code in a quotation', `> \`\`\`\n> ${invoke}\n\n${invoke}完`, `> \`\`\`\n> ${invoke}\n\n完`],
] as const) {
  test(`a reply with ${what} is stored as it should be read`, () => {
    assert.equal(stripLeakedInternals(written), stored);
  });
}

// Beginnings that are never completed, or runs of blanks and marks. A pattern that searched to the
// end again from each of the 100,000 repetitions would need quadratic time.
for (const hostile of [
  '<parameter name=x>',
  '<system-a>',
  '<invoke name=',
  '< ',
  '</tool_result',
  '【当前已关闭',
  '[[connector-request: ',
  ' \t',
  '> - ',
  '［WAIT_FOR_HUMAN:',
]) {
  test(`a reply of nothing but "${hostile}" is cleaned at once`, () => {
    // Counts the processor time of this process in microseconds, so waiting on a busy machine
    // matters little. The limit below is two seconds.
    const started = process.cpuUsage();
    parseWaitHuman(stripLeakedInternals(`${hostile.repeat(100_000)}<system>x`));
    const { user, system } = process.cpuUsage(started);
    assert.ok(user + system < 2_000_000, `${(user + system) / 1000} ms`);
  });
}

test('each requested connector that is known becomes one card', () => {
  const reply =
    '先连接 [[connector-request: Calendar]]\n[[connector-request：mail]] [[connector-request: calendar]]\n完';
  // The lookup is exact about case, so both spellings are listed, and they lead to the same id:
  // two requests, one card. 'mail' is missing, so its marker disappears without a card.
  const known = new Map([
    ['Calendar', 'calendar'],
    ['calendar', 'calendar'],
  ]);
  assert.deepEqual(
    replaceConnectorRequestsWithCards(reply, (id) => known.get(id)),
    { text: '先连接\n\n[[mcp-card: calendar]]\n\n完', connectorIds: ['calendar'] },
  );
});

// Undefined options mean that no marker counts, as in code; an empty list means a marker without
// choices. In the first row ' A | B｜A | ' is split at both kinds of bar, and the repeated A and
// the empty last piece are dropped, which leaves A and B.
for (const [written, options, cleanText] of [
  ['选哪个？\n[[WAIT_FOR_HUMAN: A | B｜A | ]]', ['A', 'B'], '选哪个？'],
  ['［［wait_for_human：继续］］\r\n说明', ['继续'], '说明'],
  ['[WAIT_FOR_HUMAN]', [], ''],
  ['```\n[[WAIT_FOR_HUMAN]]\n```', undefined, '```\n[[WAIT_FOR_HUMAN]]\n```'],
  ['    [[WAIT_FOR_HUMAN]]', undefined, '    [[WAIT_FOR_HUMAN]]'],
  ['选哪个？[[WAIT_FOR_HUMAN: A|B]]', ['A', 'B'], '选哪个？'],
  ['选哪个？\n**[[WAIT_FOR_HUMAN: A|B]]**。', ['A', 'B'], '选哪个？'],
  ['写成 `[[WAIT_FOR_HUMAN]]` 即可', undefined, '写成 `[[WAIT_FOR_HUMAN]]` 即可'],
  [undefined, undefined, ''],
] as const) {
  test(`${JSON.stringify(written)} ${options ? 'waits for a decision' : 'waits for nobody'}`, () => {
    // An empty array is truthy, so the bare marker is still expected to wait.
    assert.deepEqual(parseWaitHuman(written), { waitForHuman: !!options, options: options ?? [], cleanText });
  });
}
