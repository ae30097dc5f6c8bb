/*
 * Checks by text alone, without touching a network, which paths lie on a server and share that the
 * given folders don't use.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { isOnStrangeServer } from './networkShare.ts';

for (const [path, platform, isStrange] of [
  ['\\\\evil.example\\share\\a.txt', 'win32', true],
  ['//evil.example/share/a.txt', 'win32', true],
  ['\\\\?\\UNC\\evil.example\\share\\a.txt', 'win32', true],
  ['\\\\.\\UNC\\evil.example\\share\\a.txt', 'win32', true],
  ['\\\\nas\\secret\\a.txt', 'win32', true],
  ['\\\\NAS\\Team\\other\\a.txt', 'win32', false],
  ['\\\\?\\C:\\work\\a.txt', 'win32', false],
  ['C:\\work\\a.txt', 'win32', false],
  ['//server/share', 'linux', false],
] as const) {
  test(`${path} on ${platform} ${isStrange ? 'is left alone' : 'may be looked at'}`, () => {
    // The first folder yields the share nas\team in lower case: "NAS\Team" matches it,
    // "nas\secret" doesn't.
    assert.equal(isOnStrangeServer(path, ['\\\\nas\\team\\project', 'C:\\work'], platform), isStrange);
  });
}
