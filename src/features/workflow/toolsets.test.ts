/*
 * Checks how tool names, task texts and plans turn into lists of toolsets. The first table runs
 * `toolsetOfTool` over names in various spellings, one test for each pair. The later tests follow
 * a whole step: what is declared wins over what is planned, and that over what its words suggest.
 * No state is shared, so the order of the tests doesn't matter.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  dataNodeToolsets,
  preferredBaseToolsets,
  preferredToolsetsFromPlanTools,
  resolveNodeToolsets,
  toolsetOfTool,
} from './toolsets.ts';

for (const [tool, toolset] of [
  ['mcp__github__list_issues', 'mcp-github'],
  ['MCP_github_list_issues', 'mcp-github'],
  [' read_file ', 'file'],
  ['send_message', 'messaging'],
  ['email_send', 'email'],
  ['web_search', 'web'],
  ['session_search', 'session_search'],
  ['todo', 'todo'],
  ['', undefined],
  ['frobnicate', undefined],
] as const) {
  test(`"${tool}" belongs to ${toolset}`, () => assert.equal(toolsetOfTool(tool), toolset));
}

test('a data step may compute, and writes to people only where its task says so', () => {
  // A `Set` keeps the order of insertion, so the fixed list stands first and cutting off its
  // length leaves what the words added.
  const added = (task: string) => dataNodeToolsets(task).slice(dataNodeToolsets('').length);
  // The address holds both "send" and "mail", but addresses are cut out before the words are
  // matched.
  assert.deepEqual(added('汇总销售额，见 https://example.com/send/mail'), []);
  assert.deepEqual(added('把报表用邮件发给客户'), ['messaging', 'email']);
  assert.ok(dataNodeToolsets('').includes('code_execution'));
});

test('declared toolsets come first; helpers never write to people', () => {
  assert.equal(resolveNodeToolsets({ goal: '搜索网页' }), undefined);
  assert.deepEqual(resolveNodeToolsets({ toolsets: [' web ', '', 'web', 'email'] }), ['web', 'email']);
  assert.deepEqual(resolveNodeToolsets({ toolsets: ['web', 'email'] }, { helper: true }), ['web']);
  assert.equal(resolveNodeToolsets({}, { helper: true })?.includes('clarify'), false);
});

test('a plan names its tools in words', () => {
  const toolsets = preferredToolsetsFromPlanTools(['Excel 表格', 'web_search', '工作流编排', 3, ' ']);
  assert.deepEqual(toolsets.slice(0, 3), ['office', 'file', 'web']);
  // Without a match the usual toolsets are left out as well: an empty list lets
  // `preferredBaseToolsets` go on to its next source.
  assert.deepEqual(preferredToolsetsFromPlanTools(['子任务', '???']), []);
});

test('what a step is expected to use: declared, planned, then told by its words', () => {
  const plan = { tools: ['PDF'] };
  assert.deepEqual(preferredBaseToolsets({ toolsets: ['web'], plan }), ['web']);
  assert.equal(preferredBaseToolsets({ plan, goal: '搜索' })?.[0], 'pdf');
  assert.deepEqual(preferredBaseToolsets({ goal: '写一段话' }, { extraText: '存成文件' }), ['file']);
  assert.equal(preferredBaseToolsets({ goal: '写一段话' }), undefined);
});
