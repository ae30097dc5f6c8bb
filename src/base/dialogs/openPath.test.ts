/*
 * Checks which paths reach the opener and which are refused before it. Files are made on disk only
 * where the disk has a say, for links and the right to run; the other names lead nowhere and are
 * judged by their endings.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { openPathGuarded, toNativePath } from './openPath.ts';

const folder = mkdtempSync(join(tmpdir(), 'open-'));
writeFileSync(join(folder, 'run.sh'), '');
// The target counts from the link's own folder. It has to exist: a link that leads nowhere is
// judged by its own name, and ".txt" would be opened.
symlinkSync('run.sh', join(folder, 'link.txt'));
// Neither this file nor LICENSE has an extension, so only the mode tells them apart.
writeFileSync(join(folder, 'tool'), '#!/bin/sh', { mode: 0o755 });
writeFileSync(join(folder, 'LICENSE'), '');

for (const [name, opens] of [
  ['notes.txt', true],
  ['报告.v2.docx', true],
  ['folder', true],
  ['LICENSE', true],
  ['tool', process.platform === 'win32'],
  ['console.msc', false],
  ['setup.EXE', false],
  ['run.Ps1', false],
  ['notes.appref-ms', false],
  ['setup.exe. .', false],
  ['link.txt', false],
] as const) {
  test(`${name} is ${opens ? 'opened' : 'refused'}`, async () => {
    const opened: string[] = [];
    const open = async (path: string) => {
      opened.push(path);
      return '';
    };
    const problem = await openPathGuarded(join(folder, name), open);
    assert.equal(problem === '', opens);
    assert.equal(opened.length, opens ? 1 : 0);
  });
}

test('Windows programs get backslashes', () => {
  assert.equal(toNativePath('C:/a/b', 'win32'), 'C:\\a\\b');
});
