/*
 * Checks what counts as data given along with a request, and what a step used beyond it. The first
 * tables of cases try paths in texts and pasted tables separately, then `detectProvidedData` puts
 * both together with attachments. The last test works on real files in a temporary folder and
 * passes what it finds on to the notice, since that must recognize its own earlier output.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { attachmentHeading } from '../../../base/documents/attachedText.ts';
import { attachmentLine } from '../../../bridge/vocabulary/attachments.ts';
import { mentionedDataFiles } from './mentionedFiles.ts';
import { filesReadOutsideScope, withExtraFilesNotice } from './outsideScope.ts';
import { countPastedTables } from './pastedTables.ts';
import { detectProvidedData } from './providedData.ts';

for (const [text, files] of [
  ['汇总 D:\\data\\sales.xlsx，保存到 D:\\out\\result.xlsx', ['D:\\data\\sales.xlsx']],
  ['汇总“/home/me/my sales.csv”，再看/data/a.csv和/data/a.csv', ['/home/me/my sales.csv', '/data/a.csv']],
  ['read /home/me/my sales.csv and \\\\nas\\share\\b.XLSX', ['\\\\nas\\share\\b.XLSX']],
  ['compare "~/a.json", export to "/tmp/b.json"', ['~/a.json']],
  ['see https://a.example/x/y.csv and x/y.csv', []],
  ['中/'.repeat(50_000), []],
] as const) {
  test(`data files in ${text.slice(0, 60)}`, () => assert.deepEqual(mentionedDataFiles(text), files));
}

// In the spreadsheet case the blank line parts two blocks. Only the first has digits in two rows,
// so one table is counted.
for (const [what, text, tables] of [
  ['Markdown', '看\n| 月 | 额 |\n|---|---|\n| 1 | 2 |\n完', 1],
  ['Markdown without a separator', '| a | b |\n| 1 | 2 |\n| 3 | 4 |', 0],
  ['cells of a spreadsheet', '1\t2\n3\t4\n\na\tb\tc\nd\te\tf', 1],
  ['two lines with commas', '1,2,3\n4,5,6', 0],
  ['three lines with commas', 'a,b,c\n1,2,3\n4,5,6', 1],
] as const) {
  test(`pasted: ${what}`, () => assert.equal(countPastedTables(text), tables));
}

test('what somebody gave along: files that are there or not, what came with the message, and nothing from inside of it', () => {
  const line = attachmentLine({ kind: 'file', name: '三 月.csv', detail: '2 KB', path: '/data/三 月.csv' });
  const text = [
    '汇总 /data/a.csv 和 /data/gone.csv',
    line,
    attachmentHeading('三 月.csv', '（已截断）'),
    '/etc/x.json',
  ];
  // `exists` is replaced, so no such files are needed. The attachment appears once although both
  // its line and its heading name it, and the path below the heading belongs to its contents.
  assert.deepEqual(detectProvidedData(text.join('\n'), { exists: (path) => !path.includes('gone') }), {
    files: ['/data/a.csv', '/data/三 月.csv'],
    missingFiles: ['/data/gone.csv'],
    attachments: ['三 月.csv'],
    tables: 0,
  });
  assert.equal(detectProvidedData('写一份周报'), undefined);
});

test('a step that used files beside the given one says so, once', () => {
  const folder = mkdtempSync(join(tmpdir(), 'scope-'));
  const write = (name: string, writtenAt: number) => {
    writeFileSync(join(folder, name), '');
    // `utimesSync` takes seconds while `since` is in milliseconds: 1000 lies before the limit of
    // 2,000,000, and 3000 lies after it.
    utimesSync(join(folder, name), writtenAt, writtenAt);
  };
  for (const name of ['sales.csv', 'old_sales.csv', 'Last year.csv', 'year.csv', 'unused.csv', '~$sales.csv'])
    write(name, 1000);
  write('result.csv', 3000);
  // "last year.csv" matches despite its capital letter and doesn't also name "year.csv".
  // "new_unused.csv" doesn't name "unused.csv", and result.csv was written after the run began.
  const command = `cd ${folder} && cat sales.csv "old_sales.csv" 'last year.csv' ~$sales.csv > result.csv; rm new_unused.csv`;
  const calls = [{ toolInput: { steps: [{ command }] } }, {}];
  const extra = filesReadOutsideScope(calls, [join(folder, 'sales.csv')], { since: 2_000_000 });
  assert.deepEqual(extra.toSorted(), [join(folder, 'Last year.csv'), join(folder, 'old_sales.csv')]);
  // Without given files there is no folder to look into.
  assert.deepEqual(filesReadOutsideScope(calls, [], { since: 0 }), []);

  const told = withExtraFilesNotice('结论', extra);
  assert.match(told, /^另外参考了以下文件.*- old_sales\.csv（.*\n\n结论$/s);
  // The heading and both names are already in the text, so nothing is put in front again.
  assert.equal(withExtraFilesNotice(told, extra), told);
  assert.equal(withExtraFilesNotice('结论', []), '结论');
});
