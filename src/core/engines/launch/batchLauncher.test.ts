import assert from 'node:assert/strict';
import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { programBehind } from './batchLauncher.ts';

const node = 'C:\\Program Files\\node.exe';
const program = 'D:\\公司\\start.mjs';

for (const [what, script, started] of [
  ['a program', `@"${node}" "${program}" %*\r\n`, [node, program]],
  ['a program with arguments', `@"${node}" "${program}" "--serve" %*`, [node, program, '--serve']],
  ['more than a program', `@set HOME=C:\\\r\n@"${node}" "${program}" %*\r\n`, undefined],
  ['a program that gets no arguments', `@"${node}" "${program}"\r\n`, undefined],
] as const) {
  test(`a launcher that starts ${what}`, () => {
    const launcher = join(mkdtempSync(join(tmpdir(), 'launcher-')), 'quorvane.cmd');
    writeFileSync(launcher, script);
    const found = programBehind(launcher);
    assert.deepEqual(found && [found.exe, ...found.argsPrefix], started);
  });
}
