/*
 * Checks the path rules by tables, one test for each row: safePath for the paths of an update, on
 * Linux and on Windows, and validateArchivePath for the entries of an archive with their types and
 * link targets.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { safePath, validateArchivePath } from './archivePaths.ts';

// Windows reserves aux with or without an ending, but not longer names such as auxiliary. The
// colon in C:x is refused on both systems.
for (const [path, onLinux, onWindows] of [
  ['runtime-release.json', true, true],
  ['vendor/a/auxiliary', true, true],
  ['vendor/aux.txt', true, false],
  ['vendor/nul', true, false],
  ['vendor/name.', true, false],
  ['vendor/a?b', true, false],
  ['vendor/../x', false, false],
  ['/vendor/x', false, false],
  ['vendor//x', false, false],
  ['vendor/C:x', false, false],
  ['other/x', false, false],
] as const) {
  test(`an update may ${onLinux ? '' : 'not '}bring ${path}${onLinux === onWindows ? '' : ', but not on Windows'}`, () => {
    assert.deepEqual([safePath(path, 'linux-x64'), safePath(path, 'win32-x64')], [onLinux, onWindows]);
  });
}

// A symbolic link is followed from its own folder: ../b in vendor/a/c gives vendor/b, while
// ../../x in vendor/a leaves the runtime. A hard link counts from the top and must end below
// vendor, so even the release record is refused.
for (const [path, type, target, isAllowed] of [
  ['./', 'Directory', '', true],
  ['./vendor/', 'Directory', '', true],
  ['vendor/x', 'File', '', true],
  ['vendor/x', 'CharacterDevice', '', false],
  ['.', 'File', '', false],
  ['../vendor/x', 'File', '', false],
  ['vendor/a', 'SymbolicLink', '../../x', false],
  ['vendor/a/c', 'SymbolicLink', '../b', true],
  ['vendor/a', 'SymbolicLink', '/etc/passwd', false],
  ['vendor/a', 'SymbolicLink', '', false],
  ['vendor/a', 'Link', 'vendor/b', true],
  ['vendor/a', 'Link', 'runtime-release.json', false],
] as const) {
  test(`an archive may ${isAllowed ? '' : 'not '}hold the ${type} ${path}${target && ` to ${target}`}`, () => {
    assert.equal(validateArchivePath(path, type, target), isAllowed);
  });
}
