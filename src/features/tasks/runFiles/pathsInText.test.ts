/*
 * Runs the path finders against real files in a temporary folder, because a path counts only when
 * a file exists there. A table feeds single texts and nested values to collectPaths, and the later
 * tests cover the limit to given folders and the time that very long texts take.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, realpathSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { workedTime } from '../../../base/testing/workedTime.ts';
import { collectPaths, workflowResultPaths } from './pathsInText.ts';

const home = realpathSync(mkdtempSync(join(tmpdir(), 'paths-')));
mkdirSync(join(home, 'run'));
const report = join(home, 'run', 'report.md');
const spaced = join(home, 'run', 'my report.md');
const foreign = join(home, 'foreign.md');
const offer = join(home, 'run', '报价（终稿）.docx');
for (const path of [report, spaced, foreign, offer]) writeFileSync(path, '');

// The order of the expected paths matters. In the row with two files the offer comes first
// although the report is named earlier, because quoted paths are tried before those found in
// passing. Its name holds Chinese brackets, at which an unquoted path would be cut.
for (const [what, value, paths] of [
  ['a path alone', report, [report]],
  ['the end of a sentence', `Saved as ${report}.`, [report]],
  ['the end of a Chinese sentence', `已保存：${report}。`, [report]],
  ['the middle of a Chinese sentence', `报告在${report}，报价在“${offer}”，请查收！`, [offer, report]],
  ['quotes around blanks', `Saved as \`${spaced}\``, [spaced]],
  ['JSON in a text', ` {"files": ["${report}", {"path": "${spaced}"}]}`, [report, spaced]],
  ['one file named twice', [report, `see ${report}`], [report]],
  ['folders, missing files, web addresses', [home, `${report}x`, `https:/${report}`, 7, null], []],
] as const) {
  test(`files are found in: ${what}`, async () => assert.deepEqual(await collectPaths(value), paths));
}

// The missing folder is dropped from the roots, and the path comes back as it was named, not
// resolved.
test("only files in a run's folders count, also behind a link", async () => {
  const link = join(home, 'link');
  symlinkSync(join(home, 'run'), link);
  const linked = join(link, 'report.md');
  assert.deepEqual(await workflowResultPaths([linked, foreign], [join(home, 'missing'), join(home, 'run')]), [linked]);
});

test('a long hostile text is read at once', async () => {
  const began = workedTime();
  await collectPaths([
    '/'.repeat(1_000_000),
    `/x${')'.repeat(1_000_000)}y`,
    "'".repeat(1_000_000),
    '<a'.repeat(500_000),
  ]);
  assert.ok(workedTime() - began < 2000);
});
