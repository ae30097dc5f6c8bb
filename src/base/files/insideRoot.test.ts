/*
 * Runs resolveWithinRoot against real folders and links in a temporary place, then
 * normalizeWin32Input on text alone. The tree is built once, while the module loads, and the tests
 * share it, so none of them may change it.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, realpathSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { normalizeWin32Input, resolveWithinRoot } from './insideRoot.ts';

const place = mkdtempSync(join(tmpdir(), 'inside-'));
const root = join(place, 'root');
mkdirSync(join(root, 'folder'), { recursive: true });
// Its name begins with that of the root, so comparing the paths as mere text would take it for
// inside.
mkdirSync(join(place, 'root-too'));
writeFileSync(join(root, 'file'), '');
writeFileSync(join(place, 'secret'), '');
symlinkSync(join(place, 'secret'), join(root, 'out'));
symlinkSync(place, join(root, 'folder-out'));
symlinkSync(join(place, 'missing'), join(root, 'dangling'));
// Points to itself, so resolving it fails with ELOOP instead of ENOENT.
symlinkSync('loop', join(root, 'loop'));
symlinkSync(join(root, 'folder'), join(root, 'in'));

// For "dangling/new" the walk upwards first finds nothing at "new", then a link at "dangling", and
// refuses. "file/below" fails with ENOTDIR, goes up to "file" and counts as new.
for (const [target, verdict] of [
  ['', 'exists'],
  ['file', 'exists'],
  [join(root, 'file'), 'exists'],
  ['in', 'exists'],
  ['in/new/file', 'new'],
  ['..file', 'new'],
  ['file/below', 'new'],
  ['../secret', 'outside'],
  ['../root-too', 'outside'],
  ['/etc/passwd', 'outside'],
  ['out', 'symlink-escape'],
  ['folder-out/new', 'symlink-escape'],
  ['dangling', 'symlink-escape'],
  ['dangling/new', 'symlink-escape'],
  ['loop', 'symlink-escape'],
  ['fi\0le', 'invalid'],
  [42, 'invalid'],
] as const) {
  test(`${JSON.stringify(target)} is judged "${verdict}"`, () => {
    const result = resolveWithinRoot(root, target);
    assert.equal(result.ok ? (result.exists ? 'exists' : 'new') : result.reason, verdict);
  });
}

test('a root behind a link need not exist yet', () => {
  const result = resolveWithinRoot(join(root, 'in', 'new-root'), 'file');
  // The temporary folder may itself lie behind a link, hence realpathSync on the expected side.
  assert.equal(result.ok && result.realPath, join(realpathSync(root), 'folder', 'new-root', 'file'));
});

test('what must exist is told from what may be made', () => {
  const result = resolveWithinRoot(root, 'new', { mustExist: true });
  assert.equal(!result.ok && result.reason, 'not-found');
});

for (const [path, plain] of [
  ['C:\\data\\a.txt', 'C:\\data\\a.txt'],
  ['\\\\?\\C:\\data', 'C:\\data'],
  ['\\\\?\\unc\\server\\share', '\\\\server\\share'],
  ['\\\\?\\Volume{1}\\x', undefined],
  ['\\\\.\\PhysicalDrive0', undefined],
  ['//./COM1', undefined],
] as const) {
  test(`Windows reads ${path} as ${plain ?? 'no file'}`, () => {
    assert.equal(normalizeWin32Input(path), plain);
  });
}
