import assert from 'node:assert/strict';
import fs, { mkdirSync, mkdtempSync, statSync, writeFileSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { promisify } from 'node:util';
import { installMkdirGuard, mkdirp, mkdirpSync } from './createFolder.ts';

const folder = mkdtempSync(join(tmpdir(), 'create-'));
writeFileSync(join(folder, 'file'), '');

const both = [
  ['blocking', async (target: string) => mkdirpSync(fs, target)],
  ['background', (target: string) => mkdirp(fs, target)],
] as const;

for (const [kind, create] of both) {
  test(`${kind} creation makes what is missing and names the first folder made`, async () => {
    const first = join(folder, kind);
    assert.equal(await create(join(first, 'b', 'c')), first);
    assert.equal(await create(join(first, 'b', 'c')), undefined);
    assert.ok(statSync(join(first, 'b', 'c')).isDirectory());
    await assert.rejects(create(join(folder, 'file')), { code: 'EEXIST', errno: -4075 });
    await assert.rejects(create(join(folder, 'file', 'below')), { code: 'ENOTDIR', syscall: 'mkdir' });
  });
}

test('"not found" below an existing folder means that the system blocks it', () => {
  const blocking = {
    statSync,
    mkdirSync: (() => {
      throw Object.assign(new Error('not found'), { code: 'ENOENT' });
    }) as typeof mkdirSync,
  };
  assert.throws(() => mkdirpSync(blocking, join(folder, 'blocked')), { code: 'EPERM', blockedBySystem: true });
});

test('the guard reaches every way to create folders, once', async () => {
  assert.equal(installMkdirGuard(fs, { force: true }), true);
  assert.equal(installMkdirGuard(fs, { force: true }), false);
  const below = join(folder, 'file', 'below');
  // Only the guard speaks with this number.
  const guarded = { code: 'ENOTDIR', errno: -4052 };
  assert.throws(() => mkdirSync(below, { recursive: true }), guarded);
  await assert.rejects(mkdir(below, { recursive: true }), guarded);
  await assert.rejects(promisify(fs.mkdir)(below, { recursive: true }), guarded);
  assert.throws(() => mkdirSync(below), { errno: -20 });
});
