/*
 * Checks replaceFolder on real folders: a first placement, a replacement and a failed one, with
 * the whole tree compared afterwards.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, readdirSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { replaceFolder } from './replaceFolder.ts';

test('the new folder takes the place of the old one; when it can’t come, the old one is back', async () => {
  const root = mkdtempSync(join(tmpdir(), 'replace-'));
  const folder = (name: string) => {
    mkdirSync(join(root, name));
    writeFileSync(join(root, name, name), '');
    return join(root, name);
  };
  const target = join(root, 'library');
  // Nothing is at the target yet, so this call covers the case without an old folder.
  await replaceFolder(folder('first'), target);
  await replaceFolder(folder('second'), target);
  // Listing from the parent also shows leftovers beside the target, not just its content.
  assert.deepEqual(readdirSync(root, { recursive: true }).sort(), ['library', 'library/second']);
  await assert.rejects(replaceFolder(join(root, 'nowhere'), target), { code: 'ENOENT' });
  assert.deepEqual(readdirSync(root, { recursive: true }).sort(), ['library', 'library/second']);
});
