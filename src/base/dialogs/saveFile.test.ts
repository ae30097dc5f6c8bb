/*
 * Checks under which name a file is saved, what the dialog is asked and how an older file is
 * replaced. The first cases use a list of paths as the disk, and the dialog test hands in its own
 * `exists` and `writeFile`. Only the last test goes through the real writer, in a temporary
 * folder.
 */
import assert from 'node:assert/strict';
import { linkSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { ensureSaveExtension, fileFiltersForName, saveBufferViaDialog } from './saveFile.ts';

// Typed path, files already there, result. In "v1.2" the ending has no letter and so is part of
// the name, while "mp3" has one and stays. "/d/.." without its dots has no name left and is given
// back untouched.
for (const [chosen, existing, path] of [
  ['/d/Q3', [], '/d/Q3.xlsx'],
  ['/d/Q3.', [], '/d/Q3.xlsx'],
  ['/d/Q3.csv', [], '/d/Q3.csv'],
  ['/d/Q3', ['/d/Q3.xlsx', '/d/Q3 (1).xlsx'], '/d/Q3 (2).xlsx'],
  ['/d/报价 v1.2', [], '/d/报价 v1.2.xlsx'],
  ['/d/2024.12.31 报告', [], '/d/2024.12.31 报告.xlsx'],
  ['/d/a.mp3', [], '/d/a.mp3'],
  ['C:\\v1.2\\Q3', [], 'C:\\v1.2\\Q3.xlsx'],
  ['/d/..', [], '/d/..'],
  ['', [], ''],
] as const) {
  test(`"${chosen}" is saved as "${path}"${existing.length ? ' beside the others' : ''}`, () => {
    assert.equal(
      ensureSaveExtension(chosen, 'report.xlsx', (candidate) => existing.some((one) => one === candidate)),
      path,
    );
  });
}

test('the dialog proposes the name and its kind; cancelling writes nothing', async () => {
  const written: string[] = [];
  const save = (answer: string | undefined) =>
    saveBufferViaDialog('报告.pdf', new Uint8Array(), {
      title: '保存文件',
      defaultDir: '/downloads',
      dialog: async ({ at, filters }) => {
        // `join` gives the separators of the system that runs the test, as the code does.
        assert.equal(at, join('/downloads/报告.pdf'));
        assert.deepEqual(filters, [{ name: 'PDF 文档', extensions: ['pdf'] }]);
        return answer ? [answer] : [];
      },
      exists: () => false,
      writeFile: async (path) => void written.push(path),
    });
  assert.equal(await save(undefined), undefined);
  assert.equal(await save('/downloads/final'), '/downloads/final.pdf');
  // One path after two calls: the cancelled one returned before writing.
  assert.deepEqual(written, ['/downloads/final.pdf']);
  assert.deepEqual(fileFiltersForName('slides.KEY'), [{ name: 'KEY 文件', extensions: ['key'] }]);
});

test('the old file stays whole until the new one is', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'save-'));
  const [path, oldFile] = [join(folder, 'report.txt'), join(folder, 'old')];
  writeFileSync(path, 'old');
  // A second name for the same file on disk. Writing into that file would change what both names
  // show; putting a new file in its place leaves the old bytes under this one.
  linkSync(path, oldFile);
  await saveBufferViaDialog('report.txt', Buffer.from('new'), { title: '', dialog: async () => [path] });
  assert.equal(readFileSync(path, 'utf8'), 'new');
  assert.equal(readFileSync(oldFile, 'utf8'), 'old');
});
