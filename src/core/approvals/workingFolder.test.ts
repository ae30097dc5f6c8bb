/*
 * Sets up a throwaway folder holding a real .git/hooks directory and a link to it, then asks
 * editsOnlyInside about one path at a time.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, rmSync, symlinkSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { editsOnlyInside } from './workingFolder.ts';

test('hooks of git are no plain edits, not even behind a link', (context) => {
  const folder = mkdtempSync(join(tmpdir(), 'working-'));
  context.after(() => rmSync(folder, { recursive: true }));
  mkdirSync(join(folder, '.git/hooks'), { recursive: true });
  // The link's name says nothing of git, so tidy/pre-commit is refused only if the resolved path
  // is what gets tested.
  symlinkSync('.git/hooks', join(folder, 'tidy'));
  const isPlain = (path: string) =>
    editsOnlyInside(folder, { toolName: 'write_file', toolInput: {}, subjects: [{ category: 'path', text: path }] });
  assert.deepEqual(['notes.md', '.gitignore', '.git/hooks/x', 'tidy/pre-commit'].map(isPlain), [
    true,
    true,
    false,
    false,
  ]);
});
