/*
 * Checks that tool calls, commands, file effects and the reasons of agents come out in words that
 * people understand. Two tables give one test for each row, and the later tests compare whole
 * results. The expected texts are the Chinese keys themselves, with their placeholders filled, so
 * everything here relies on that being the language in use.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { approvalHeadline, toolKindLabel, withEffects } from './headline.ts';
import { analyzeReasons, plainReasonCategories, rawReasonLines } from './reasons.ts';

// A sending word counts only when it stands whole between underscores or ends, hence a label for
// "pay" but none for "paypal" or "resend".
for (const [toolName, label] of [
  ['bash', '系统命令'],
  ['mcp_github_list_issues', '连接器'],
  ['edit_file', '修改文件'],
  ['browser_navigate', '网络访问'],
  ['browser_click', '操作电脑'],
  ['send_message', '对外发送'],
  ['pay', '对外发送'],
  ['resend', ''],
  ['paypal', ''],
  ['', ''],
] as const) {
  test(`people call "${toolName}" "${label}"`, () => assert.equal(toolKindLabel(toolName), label));
}

for (const [what, request, headline] of [
  ['a dangerous command', { toolName: 'terminal', subject: 'cd x && rm -rf build' }, '删除文件'],
  ['any other command', { toolName: 'terminal', subject: 'npm install' }, '运行命令 npm'],
  ['a command without a tool', { subject: 'git status' }, '运行命令 git'],
  ['a connector', { toolName: 'list', subject: 'x', connector: { name: ' GitHub ' } }, 'GitHub'],
  ['nobody knows what', {}, '一个需要确认的操作'],
] as const) {
  test(`the headline of ${what}`, () => assert.equal(approvalHeadline(request), headline));
}

test('the headline names the files that a call changes', () => {
  // The deletion wins, so "d" is in neither the headline nor the files, and the files keep their
  // full paths.
  const { headline, files } = withEffects('整理', { deletes: ['/a/b.txt', 'c.txt'], writes: ['d'] });
  assert.deepEqual([headline, files], ['整理（删除 b.txt、c.txt）', ['/a/b.txt', 'c.txt']]);
  assert.equal(withEffects('整理', { writesSomething: true }).headline, '整理（会写入文件）');
  assert.deepEqual(withEffects('整理'), { headline: '整理', files: [] });
});

test('reasons of other agents are sorted into what people understand', () => {
  // One line for each way through the sorting: the prefix goes, "n/a" is dropped and the second
  // "quux" is merged.
  const reason =
    'Reason: kills processes; policy: keep the server; policy: rule r12; 需要确认; security scan found; [HIGH] x; n/a; quux; quux';
  assert.deepEqual(rawReasonLines('security scan found; [HIGH] x; [LOW] y; other'), [
    'security scan found; [HIGH] x; [LOW] y',
    'other',
  ]);
  assert.deepEqual(analyzeReasons(reason), {
    categories: ['control'],
    policyNotes: ['keep the server'],
    policyWithoutNote: true,
    native: ['需要确认'],
    unknown: ['security scan found; [HIGH] x', 'quux'],
  });
  assert.deepEqual(plainReasonCategories('stops a process', 'cd x; rm -r y'), ['delete']);
  // Here the command itself names a controlling program, so "control" stays although something is
  // deleted too.
  assert.deepEqual(plainReasonCategories('stops a process', 'kill 1; rm -r y'), ['control']);
  assert.deepEqual(plainReasonCategories('script execution of dynamic content', 'echo hi'), ['opaque']);
  assert.deepEqual(plainReasonCategories('script execution of dynamic content', 'python3 -c x'), ['inline-script']);
});
