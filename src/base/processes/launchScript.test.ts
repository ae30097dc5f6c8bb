/*
 * Compares the text of batch files, for which platform and variables are passed in, but really
 * runs the shell script, which needs a POSIX shell.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { launchScript } from './launchScript.ts';

const env = { USERPROFILE: 'C:\\Users\\王', LocalAppData: 'C:\\Users\\王\\AppData\\Local\\' };

// The longest folder that holds the path wins, compared without case or trailing backslash. `王小`
// merely begins like the user's folder `王`, so no variable replaces it and the code page must
// change.
for (const [program, expression, hasCodePage] of [
  ['C:\\Users\\王\\appdata\\local\\uv.exe', '%LOCALAPPDATA%\\uv.exe', false],
  ['C:\\Users\\王\\100% mine\\uv.exe', '%USERPROFILE%\\100%% mine\\uv.exe', false],
  ['C:\\Users\\王小\\uv.exe', 'C:\\Users\\王小\\uv.exe', true],
] as const) {
  test(`a batch file starts ${program}`, () => {
    const script = launchScript({ program, sh: '', batch: '%*' }, { platform: 'win32', env });
    assert.ok(script.includes(`\r\n"${expression}" %*\r\n`), script);
    assert.equal(script.includes('chcp'), hasCodePage);
  });
}

test('a shell script starts a program whose name has quotes and blanks', { skip: process.platform === 'win32' }, () => {
  const folder = mkdtempSync(join(tmpdir(), "it's mine "));
  const program = join(folder, 'say');
  writeFileSync(program, '#!/bin/sh\necho "$1:$2"', { mode: 0o755 });
  const script = launchScript({ program, sh: 'tool "$@"', batch: '' });
  // The word after the script becomes `$0`, so `a b` is `$1` and arrives as the program's second
  // argument, still in one piece.
  assert.equal(execFileSync('/bin/sh', ['-c', script, 'sh', 'a b'], { encoding: 'utf8' }), 'tool:a b\n');
});
