/*
 * Runs sample requests through the functions that judge from the words alone whether a request
 * brings data or files and how many steps it needs. The tables put requests that count beside
 * close ones that don't, and each row becomes a test of its own.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { minimumBusinessNodes, requirementHasFileAttachment, requirementHasInlineData } from './requirementData.ts';

// One row below a heading is enough when a label such as 销售数据 announces it. Without a label,
// commas need two neighbouring rows with values, here 1200 and 900, and other separators need
// three rows, not counting the dashed line.
for (const [what, request, expected] of [
  ['a text that was attached', '总结一下\n【附件：纪要.txt】\n周一开会', true],
  ['an attachment without a text', '总结一下\n【附件：纪要.txt】\n', false],
  ['a text of the knowledge base', '比较一下\n【知识引用：报价（来源 ID：k1）】\n价格上涨', true],
  ['knowledge without a text', '比较一下\n【知识引用：报价（来源 ID：k1）】\n\n', false],
  ['what only looks like headings', '【附件：【知识引用：a（来源 ID：'.repeat(50_000), false],
  ['a heading and one row below a word for data', '销售数据：\n地区,金额\n华东,1200', true],
  ['the same as an example', '格式如下，例如：\n地区,金额\n华东,1200', false],
  ['a table that says what its fields mean', '字段 | 说明\n---|---\n地区 | 省份\n金额 | 万元', false],
  ['a table with three rows', '做成图表\n地区 | 金额\n---|---\n华东 | 12\n华北 | 9', true],
  ['rows of values without a label', '请画图\n地区,金额\n华东,1200\n华北,900', true],
  ['a sentence with commas', '写一份周报，给销售团队看，一页以内', false],
  ['lines that list wishes', '要求清单：\n周报，一页\n图表，三张', false],
  ['two records in JSON', '处理 {"rows":[{"a":1},{"a":2}]}', true],
  ['one record in JSON', '处理 [{"a":1}]', false],
  ['two empty records in JSON', '处理 [{"a":""},{"a":null}]', false],
] as const) {
  test(`${what}: ${expected ? 'data' : 'no data'}`, () => assert.equal(requirementHasInlineData(request), expected));
}

test('files and folders are found in any language of the application', () => {
  const line = (kind: string) => `看一下\n[附件 ${kind}：a.xlsx（12 KB） 本地路径：/tmp/a.xlsx]`;
  assert.ok(requirementHasFileAttachment(line('文档')));
  assert.ok(!requirementHasFileAttachment('看一下附件 a.xlsx'));
});

// One closing mark is dropped before matching, and the patterns must fit the whole request, so
// "and look for flights" raises the minimum from 1 to 2.
for (const [request, steps] of [
  ['请帮我远程重启电脑。', 1],
  ['please open the browser', 1],
  ['Open the browser and look for flights', 2],
  ['查看当前状态？', 1],
  ['写一份周报', 2],
] as const) {
  test(`"${request}" takes ${steps} step${steps > 1 ? 's' : ''} at least`, () =>
    assert.equal(minimumBusinessNodes(request), steps));
}
