/*
 * Packs small trees into compressed archives and has unpackRuntime unpack them, once with its own
 * reader and once with the system's tar. Both ways must give the same files and links, and refuse
 * the same archives. The helper unpack builds an archive with its matching digests, and a test can
 * replace some of them to make the promise false.
 */
import assert from 'node:assert/strict';
import {
  existsSync,
  linkSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { zstdCompressSync } from 'node:zlib';
import { create } from 'tar';
import { sha256Hex } from '../../../base/digest.ts';
import { unpackRuntime } from './archive.ts';
import { PLATFORM, writeSmallRuntime } from './testing/smallRuntime.ts';

const TAR = '/usr/bin/tar';
const newFolder = () => mkdtempSync(join(tmpdir(), 'archive-'));

/**
 * The result holds the promise itself, not its outcome, so that a test can await it or expect its
 * rejection and still look at the destination.
 */
async function unpack(tree: string, parts: readonly string[], tar: string | undefined, changes: object = {}) {
  const plain = join(newFolder(), 'a.tar');
  await create({ cwd: tree, file: plain, portable: true }, [...parts]);
  const bytes = readFileSync(plain);
  const path = `${plain}.zst`;
  const compressed = zstdCompressSync(bytes);
  writeFileSync(path, compressed);
  const digest = sha256Hex(compressed);
  // The digests and sizes come from the bytes just made, so a rejection is due to the content or
  // to what changes overrides.
  const transport = {
    archive: 'tar.zst' as const,
    ...{ url: 'a', sha256: digest, size: compressed.length, canonicalSha256: digest },
    ...{ tarSha256: sha256Hex(bytes), tarSize: bytes.length },
    ...changes,
  };
  const destination = newFolder();
  // With 1000 announced bytes, runtimeArchiveLimits allows 1000 + 1,048,576 = 1,049,576 bytes.
  const unpacked = unpackRuntime({ path, size: compressed.length, unpackedBytes: 1000, transport }, destination, {
    ...{ signal: new AbortController().signal, platform: PLATFORM, progress: () => {} },
    // An undefined tar makes unpackRuntime use its own reader.
    findTar: async () => tar,
  });
  return { destination, unpacked };
}

for (const [whose, tar] of [
  ['our own reader', undefined],
  ['the system’s tar', TAR],
] as const) {
  const options = { skip: tar !== undefined && !existsSync(tar) };

  test(`${whose} unpacks files and links`, options, async () => {
    const tree = writeSmallRuntime(newFolder(), { version: '1', files: { 'vendor/a/word': 'hello' } });
    // A second name for the same file, which the archive holds as a hard link; its target is
    // counted from the top of the archive.
    linkSync(join(tree, 'vendor', 'a', 'word'), join(tree, 'vendor', 'same'));
    const { destination, unpacked } = await unpack(tree, ['runtime-release.json', 'vendor'], tar);
    await unpacked;
    assert.equal(readFileSync(join(destination, 'vendor', 'same'), 'utf8'), 'hello');
    assert.equal(readlinkSync(join(destination, 'vendor', 'node-link')), join('node', PLATFORM, 'node'));
  });

  test(`${whose} takes nothing that leads out of the runtime, nor more than was announced`, options, async () => {
    const tree = newFolder();
    mkdirSync(join(tree, 'vendor'));
    mkdirSync(join(tree, 'other'));
    writeFileSync(join(tree, 'other', 'x'), '');
    // These 3,000,000 bytes are above the limit of 1,049,576.
    writeFileSync(join(tree, 'vendor', 'large'), Buffer.alloc(3_000_000));
    symlinkSync('../../outside', join(tree, 'vendor', 'out'));
    // One part for each archive, so that each must be refused for its own sake. The destination
    // has to stay empty, not merely lack the bad entry.
    for (const part of ['other', 'vendor/large', 'vendor/out']) {
      const { destination, unpacked } = await unpack(tree, [part], tar);
      await assert.rejects(unpacked);
      assert.deepEqual(readdirSync(destination), []);
    }
  });

  test(
    `${whose} takes neither links that lead out together nor another content than was announced`,
    options,
    async () => {
      const tree = writeSmallRuntime(newFolder(), { version: '1', files: { 'vendor/a/b/word': 'hello' } });
      const parts = ['runtime-release.json', 'vendor'];
      await assert.rejects((await unpack(tree, parts, tar, { tarSha256: '0'.repeat(64) })).unpacked);
      // Judged by its text, each link stays inside: the second one comes out at vendor. But up
      // really leads to vendor, so going on from there by ../.. leaves the runtime. Only a look at
      // the links together, on the disk, can tell.
      symlinkSync('..', join(tree, 'vendor', 'a', 'up'));
      symlinkSync('../up/../..', join(tree, 'vendor', 'a', 'b', 'out'));
      await assert.rejects((await unpack(tree, parts, tar)).unpacked, { name: 'UnsafeArchiveError' });
    },
  );
}
