/*
 * Runs the extraction against real programs: a small compressed archive is made for each test that
 * needs one, decoded on the way and piped into tar. Small programs with a fixed exit code show
 * that the code, not the broken pipe, decides. Tests that spawn something are skipped where
 * /usr/bin/tar is missing.
 */
import assert from 'node:assert/strict';
import {
  createReadStream,
  createWriteStream,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { test } from 'node:test';
import { createZstdCompress } from 'node:zlib';
import { create } from 'tar';
import { extractWithNativeTar, nativeTarPath } from './nativeTar.ts';

const TAR = '/usr/bin/tar';
const { signal } = new AbortController();
const options = { skip: !existsSync(TAR) };

async function archive(): Promise<{ readonly path: string; readonly target: string }> {
  const folder = mkdtempSync(join(tmpdir(), 'tar-'));
  const [plain, path, target] = ['a.tar', 'a.tar.zst', 'out'].map((name) => join(folder, name)) as [
    string,
    string,
    string,
  ];
  mkdirSync(target);
  writeFileSync(join(folder, 'word'), 'hello');
  // Packed relative to the folder, so the entry is plain `word` and lands directly in the target.
  await create({ cwd: folder, file: plain }, ['word']);
  await pipeline(createReadStream(plain), createZstdCompress(), createWriteStream(path));
  return { path, target };
}

test('the system’s tar unpacks what we decode for it', options, async () => {
  const { path, target } = await archive();
  await extractWithNativeTar(TAR, path, target, signal, true, () => {});
  assert.equal(readFileSync(join(target, 'word'), 'utf8'), 'hello');
});

test('when it fails, it says why', options, async () => {
  const { path, target } = await archive();
  // The pattern matches the folder's name in tar's own error output, which the thrown message
  // carries.
  await assert.rejects(
    extractWithNativeTar(TAR, path, join(target, 'missing'), signal, true, () => {}),
    /missing/,
  );
});

test('a program that has all it needs may leave the rest', options, async () => {
  const { path, target } = await archive();
  const [large, satisfied] = [join(target, 'large'), join(target, 'tar')];
  // More than a pipe holds, so writing breaks off when the program exits without reading; its exit
  // code 0 still makes this a success.
  writeFileSync(large, Buffer.alloc(3_000_000));
  writeFileSync(satisfied, '#!/bin/sh\nexit 0\n', { mode: 0o755 });
  await extractWithNativeTar(satisfied, large, target, signal, false, () => {});
  await assert.rejects(extractWithNativeTar('/bin/false', path, target, signal, true, () => {}));
});

test('another system’s tar is never used', async () => {
  // Fits no machine that runs this, so it ends before any path is looked up.
  assert.equal(await nativeTarPath('plan9-x64'), undefined);
});
