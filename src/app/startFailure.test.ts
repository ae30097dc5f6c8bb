/*
 * Puts a fake question program in front of the system's own and checks that the error's message
 * reaches it.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { test } from 'node:test';
import { sayWhyNothingStarts } from './startFailure.ts';

test('why nothing starts is said on the screen', { skip: process.platform !== 'linux' }, async () => {
  const folder = mkdtempSync(join(tmpdir(), 'failure-'));
  // Stands in for the desktop's program, whose only button is pressed.
  writeFileSync(join(folder, 'zenity'), `#!/bin/sh\necho "$@" > '${folder}/said'\necho 知道了\n`, { mode: 0o755 });
  // The folder goes first, so that its program is found before an installed one. The old path
  // stays, because the script still needs its shell.
  process.env.PATH = `${folder}${delimiter}${process.env.PATH}`;
  await sayWhyNothingStarts(new Error('磁盘已满'));
  assert.match(readFileSync(join(folder, 'said'), 'utf8'), /磁盘已满/);
});
