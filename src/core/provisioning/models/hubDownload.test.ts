/*
 * Downloads models from local hubs and checks what is on the disk and what was asked for. Tests
 * that download get fresh folders, so that nothing carries over between them; a second download
 * into the same folders shows what the first left behind. Covered are going on after a break,
 * damaged content, pinned files, repair of a finished model and refusals before any file comes.
 * The last test only calculates progress.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { sha256Hex } from '../../../base/digest.ts';
import type { InstallProgress } from '../../../bridge/requests/localComponents.ts';
import { HUB_REVISION, startLocalHub } from '../testing/localHub.ts';
import { openModelFolders } from './folders.ts';
import { downloadHubModel, downloadingProgress } from './modelDownload.ts';
import { HUBS } from './sources.ts';
import { isWhisperModelCached, removeWhisperModelCache } from './whisper.ts';

/**
 * A million bytes, so that a break after 600,000 comes in the middle of it.
 */
const content = Buffer.from('0123456789'.repeat(100_000));
const files = {
  'README.md': Buffer.from('not needed'),
  'model.bin': content,
  'config.json': Buffer.from('{}'),
  'tokenizer.json': Buffer.from('{"a":1}'),
};
const base = { id: 'whisper-base', label: 'base', repoId: 'Systran/faster-whisper-base' };

function device() {
  // HF_HUB_CACHE points to an empty folder, as models in the real cache of the device could count
  // as present.
  const folders = openModelFolders(mkdtempSync(join(tmpdir(), 'models-')), {
    platform: 'linux',
    env: { HF_HUB_CACHE: mkdtempSync(join(tmpdir(), 'hub-')) },
  });
  const told: InstallProgress[] = [];
  const isReady = () => isWhisperModelCached(folders, 'base');
  return { folders, told, options: { report: (progress: InstallProgress) => told.push(progress), isReady } };
}

for (const hub of [HUBS.cn, HUBS.global]) {
  test(`a model of ${hub} that broke off goes on at another hub and is there when all of it is proven`, async () => {
    const { folders, told, options } = device();
    using broken = await startLocalHub({ files, breaksAfter: 600_000 });
    const failed = await downloadHubModel(hub, base, folders.own, { ...options, fetch: broken.fetch });
    assert.deepEqual([failed.ok, told.at(-1)?.phase, options.isReady()], [false, 'resolving', false]);

    using sound = await startLocalHub({ files });
    const done = await downloadHubModel(HUBS.mirror, base, folders.own, { ...options, fetch: sound.fetch });
    assert.deepEqual([done, told.at(-1)?.phase], [{ ok: true, id: base.id, installed: true }, 'done']);
    // A range that begins above zero: the mirror continues the bytes that came from the other hub,
    // which works because unfinished files are named by digest, not by hub.
    assert.ok(sound.requests.some((request) => /^\/store\/model.bin bytes=[1-9]/.test(request)));
    assert.ok(!sound.requests.some((request) => request.includes('README')));
  });
}

test('what isn’t the promised content is thrown away, however it came', async () => {
  const { folders, told, options } = device();
  using hub = await startLocalHub({ files, damaged: ['model.bin'] });
  const { error } = await downloadHubModel(HUBS.global, base, folders.own, { ...options, fetch: hub.fetch });
  assert.deepEqual([error, told.at(-1)?.line], ['模型文件校验失败，请重试', '模型文件校验失败，请重试']);

  using sound = await startLocalHub({ files });
  assert.ok((await downloadHubModel(HUBS.cn, base, folders.own, { ...options, fetch: sound.fetch })).ok);
  // No range is asked for, so the damaged bytes were not kept as a beginning.
  assert.ok(!sound.requests.some((request) => request.includes('bytes=')));
});

test('a pinned model needs no listing and is held to its digest', async () => {
  const { folders, options } = device();
  using hub = await startLocalHub({ files });
  const pinned = (sha256: string) => ({
    ...{ id: 'speaker', label: 'speaker', repoId: 'somebody/voices' },
    pinned: { revision: HUB_REVISION, files: [{ file: 'model.bin', bytes: content.length, sha256 }] },
  });
  // isReady is always true here, as that of device() asks for the whisper model; so the digest has
  // to decide.
  const get = (sha256: string) =>
    downloadHubModel(hub.address, pinned(sha256), folders.own, { ...options, isReady: () => true });
  assert.equal((await get('0'.repeat(64))).ok, false);
  assert.equal((await get(sha256Hex(content))).ok, true);
  const file = join(folders.own, 'models--somebody--voices', 'snapshots', HUB_REVISION, 'model.bin');
  assert.deepEqual(readFileSync(file), content);
  // Revision, size and digest are given, so there is nothing to look up under /api.
  assert.ok(hub.requests.every((request) => !request.startsWith('/api')));
});

test('a finished file that was damaged later is fetched again, the others stay', async () => {
  const { folders, options } = device();
  using hub = await startLocalHub({ files });
  const get = () => downloadHubModel(HUBS.cn, base, folders.own, { ...options, fetch: hub.fetch });
  await get();
  const folder = join(folders.own, 'models--Systran--faster-whisper-base', 'snapshots', HUB_REVISION);
  // As long as the right content, "{}", so a comparison of sizes wouldn't notice the damage.
  writeFileSync(join(folder, 'config.json'), '[]');
  // Forgets the first download, so that the count below covers the repair alone.
  hub.requests.length = 0;
  assert.ok((await get()).ok);
  assert.equal(readFileSync(join(folder, 'config.json'), 'utf8'), '{}');
  assert.equal(hub.requests.filter((request) => request.endsWith('/repo')).length, 1);
});

test('a size that the domestic hub lacks is refused before anything is asked', async () => {
  const { folders, options } = device();
  using hub = await startLocalHub({ files });
  const medium = { ...base, repoId: 'Systran/faster-whisper-medium' };
  const { error } = await downloadHubModel(HUBS.cn, medium, folders.own, { ...options, fetch: hub.fetch });
  assert.deepEqual([error, hub.requests], ['不支持的模型', []]);
});

// Each row changes one field of the listing. 2 ** 52 bytes are far more than the disk has free,
// and a revision becomes part of a folder's path, where "../../x" would lead out of the
// repository.
for (const [what, said, instead, message] of [
  ['larger than the disk', /"Size":\d+/g, `"Size":${2 ** 52}`, '磁盘空间不足，请清理出一些空间后重试'],
  ['of a revision that leads elsewhere', /"Revision":"\w+"/g, '"Revision":"../../x"', '无效模型版本'],
] as const) {
  test(`a model ${what} is refused before any of it comes`, async () => {
    const { folders, options } = device();
    using hub = await startLocalHub({ files });
    const fetch: typeof globalThis.fetch = async (address, init) => {
      const response = await hub.fetch(address, init);
      // Passing the response as init keeps its status and headers.
      return new Response((await response.text()).replace(said, instead), response);
    };
    const { error } = await downloadHubModel(HUBS.cn, base, folders.own, { ...options, fetch });
    assert.equal(error, message);
    // Nothing but the listing was asked for.
    assert.ok(hub.requests.every((request) => request.endsWith('/files')));
  });
}

test('a model that is downloaded again isn’t remembered as removed', async () => {
  const { folders, options } = device();
  using hub = await startLocalHub({ files });
  await removeWhisperModelCache(folders, 'base');
  const marker = () => readFileSync(join(folders.own, '.removed-base'));
  // Throws if there is no marker yet; without this, the check at the end would prove nothing.
  marker();
  await downloadHubModel(HUBS.cn, base, folders.own, { ...options, fetch: hub.fetch });
  assert.throws(marker, { code: 'ENOENT' });
});

test('progress tells whole megabytes and is finished only at the end', () => {
  const mb = 1024 * 1024;
  // What has come is rounded down and the total up, while the share is taken from the exact sizes:
  // 1.9 of 3.1 is 61 %.
  assert.equal(downloadingProgress('a', 1.9 * mb, 3.1 * mb).line, '已下载 1 MB / 约 4 MB（61%）');
  assert.equal(downloadingProgress('a', 3 * mb, 3 * mb).percent, 99);
  // Without a total there is no share in the line, and percent stays 0.
  assert.deepEqual([downloadingProgress('a', 2 * mb).line, downloadingProgress('a', mb).percent], ['已下载 2 MB', 0]);
});
