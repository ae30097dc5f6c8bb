/*
 * Checks how technical texts are told from human ones: `looksTechnical` over two lists of samples,
 * and `humanLead` over texts paired with the sentence that should be left of them.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { humanLead, looksTechnical } from './technicalText.ts';

test('tells technical texts from human ones', () => {
  const technical = [
    "Cannot read properties of undefined (reading 'id')",
    'Unexpected token < in JSON at position 0',
    '{"error":{"message":"no"}}',
    '<html><body>Bad Gateway</body></html>',
    "ENOENT: no such file or directory, open 'a'",
    'ERR_MODULE_NOT_FOUND',
    'killed by SIGKILL',
    'Command failed: ffmpeg -version',
    'incorrect header check',
    'ModuleNotFoundError: x',
    '    at run (/srv/app/a.js:3:7)',
    'QUOTA_EXCEEDED',
    'task_8f3k2j1 not found',
    'http://127.0.0.1:8123 is down',
    "no handler for 'session:open'",
    'C:\\Windows\\a.dll',
  ];
  const human = [
    '请选择一个文件夹',
    '「A/B」已存在，换一个名称再试',
    'The file is open in another program. Close it and try again.',
    'Không thể lưu tệp. Hãy thử lại.',
    '错误：第 3 行缺少金额（示例：12.50）',
  ];
  // One comparison covers both directions: a technical text that is missed and a human one that is
  // caught by mistake both change the filtered list.
  assert.deepEqual([...technical, ...human].filter(looksTechnical), technical);
});

// "文件 ECONNRESET" gives nothing because only a blank follows 文件, which is no failure word either;
// the last row is empty because no pattern matches.
for (const [text, lead] of [
  ['上传失败: ECONNRESET', '上传失败'],
  ['Could not save the report ECONNRESET', 'Could not save the report'],
  ['第二步，检查（ECONNRESET）', '第二步，检查'],
  ['文件 ECONNRESET', ''],
  ['ECONNRESET 上传失败', ''],
  ['请选择文件夹', ''],
] as const) {
  test(`the human part of "${text}" is "${lead}"`, () => assert.equal(humanLead(text), lead));
}
