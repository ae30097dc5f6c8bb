import assert from 'node:assert/strict';
import { test } from 'node:test';
import { validateDeltaIndex } from './deltaIndex.ts';

const digest = (digit: string) => digit.repeat(64);
const delta = {
  url: 'd.tar.gz',
  sha256: digest('1'),
  size: 10,
  index: { url: 'd.json', sha256: digest('2'), size: 10 },
  baseSha256: digest('3'),
  baseVersion: '1.0.0',
  unpackedBytes: 100,
};
const expected = { platform: 'linux-x64', version: '1.1.0', targetSha256: digest('4'), unpackedBytes: 1000 };
const file = (path: string, changes = {}) => ({
  ...{ path, type: 'file', mode: 0o644, size: 1, sha256: digest('5'), fromBase: true },
  ...changes,
});
const folder = (path: string) => ({ path, type: 'directory', mode: 0o755 });
const link = (path: string, target: string) => ({ path, type: 'symlink', mode: 0o777, target });

const judge = (files: readonly object[], platform = 'linux-x64', changes = {}) =>
  validateDeltaIndex(
    {
      ...{ schemaVersion: 1, kind: 'quorvane-runtime-delta', platform, version: '1.1.0', targetSha256: digest('4') },
      ...{ baseSha256: digest('3'), baseVersion: '1.0.0' },
      files: [file('runtime-release.json'), folder('vendor'), ...files],
      ...changes,
    },
    { ...expected, platform },
    delta,
  );

test('a sound index passes, with links that stay inside', () => {
  const { files } = judge([folder('vendor/a'), file('vendor/a/b'), link('vendor/a/c', '../a/b')]);
  assert.equal(files.length, 5);
});

for (const [what, files, platform] of [
  ['two names that are one file on some systems', [file('vendor/Ä'), file('vendor/a\u0308')], 'linux-x64'],
  ['a path out of the runtime', [file('vendor/../x')], 'linux-x64'],
  ['a file without a digest', [file('vendor/x', { sha256: '' })], 'linux-x64'],
  ['more bytes than were announced', [file('vendor/x', { size: 2_000_000, fromBase: false })], 'linux-x64'],
  ['a link that climbs out', [link('vendor/a', '../../x')], 'linux-x64'],
  ['a link on Windows', [link('vendor/a', 'b')], 'win32-x64'],
  ['a file in a folder that isn’t there', [file('vendor/a/b')], 'linux-x64'],
  ['a file in a file', [file('vendor/a'), file('vendor/a/b')], 'linux-x64'],
  ['a device', [{ ...file('vendor/a'), type: 'device' }], 'linux-x64'],
] as const) {
  test(`refuses ${what}`, () => assert.throws(() => judge(files, platform)));
}

test('refuses the index of another update', () => {
  assert.throws(() => judge([], 'linux-x64', { baseSha256: digest('9') }));
  assert.throws(() => judge([], 'linux-x64', { targetSha256: digest('9') }));
});
