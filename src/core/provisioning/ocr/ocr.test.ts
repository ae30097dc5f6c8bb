/*
 * Tries the whole handling of the OCR folder without the real program: whether the folder is ready
 * and undamaged, the trial run, the fetching of an asset and the choice of what the agent's env
 * file points to. Each test builds what it needs in fresh temporary folders, where the parts of a
 * runtime hold their own path as content, so that right digests follow from the names. Program
 * runs, HTTP answers and the platform are handed in or served locally, which lets the Windows and
 * Mac cases run on whatever computer this is.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer, type RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { sha256Hex } from '../../../base/digest.ts';
import { readAgentEnv, upsertEnv } from '../../models/agentHome/envFile.ts';
import { downloadOcrAsset, fetchAsset } from './assets.ts';
import { bindOcrRuntime, installedOcrFolder } from './binding.ts';
import { nativeOcrReady, OCR_RUNTIME_VERSION, verifyNativeOcrFiles } from './runtimeFolder.ts';
import { smokeNativeOcr } from './smokeTest.ts';

const emptyFolder = () => mkdtempSync(join(tmpdir(), 'ocr-'));

function write(path: string, content: string): void {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, content);
}

const languages = ['chi_sim', 'eng', 'ara'].map((language) => `tessdata/${language}.traineddata`);
/**
 * The library is here because nativeOcrReady also wants at least one ".dll" in the manifest,
 * beyond the files it requires by name.
 */
const parts = ['tesseract.exe', 'leptonica.dll', 'self-test.png', ...languages];

/**
 * Lays a folder that passes: the content of each part is its own path, so sha256Hex(part) is its
 * right digest. `more` is spread last and writes no file, so it can list something that isn't
 * there. Laying the same folder again restores all parts and drops the earlier `more` entries.
 */
function layRuntime(folder = emptyFolder(), { version = OCR_RUNTIME_VERSION, more = {} } = {}): string {
  for (const part of parts) write(join(folder, part), part);
  const files = { ...Object.fromEntries(parts.map((part) => [part, sha256Hex(part)])), ...more };
  write(join(folder, 'runtime.json'), JSON.stringify({ version, files }));
  return folder;
}

test('a folder is ready with all its parts in the version that is wanted', () => {
  assert.ok(nativeOcrReady(layRuntime()));
  assert.ok(!nativeOcrReady(layRuntime(undefined, { version: '1' })));
  // Listed in the manifest but not on the disk. What is listed has to exist, even where it isn't
  // one of the required files.
  assert.ok(!nativeOcrReady(layRuntime(undefined, { more: { 'other.dll': '' } })));
  const folder = layRuntime();
  // The file still exists, but a required one also needs a size above zero.
  write(join(folder, 'tessdata/ara.traineddata'), '');
  assert.ok(!nativeOcrReady(folder));
});

test('each file is held to its digest and to the folder', async () => {
  const outside = emptyFolder();
  write(join(outside, 'x'), 'x');
  const folder = join(outside, 'runtime');
  // "../x" leads to a file that exists and has the digest given here, so the path alone is the
  // reason for the refusal.
  layRuntime(folder, { more: { '../x': sha256Hex('x') } });
  await assert.rejects(verifyNativeOcrFiles(folder), /\.\.\/x/);
  // Laying the folder again takes "../x" out of the manifest. The new content isn't empty, so the
  // folder still counts as ready and it is the comparison of digests that fails.
  write(join(layRuntime(folder), 'leptonica.dll'), 'changed');
  await assert.rejects(verifyNativeOcrFiles(folder), /leptonica\.dll/);
  await assert.rejects(verifyNativeOcrFiles(emptyFolder()), { code: 'OCR_INCOMPLETE' });
});

// Each row gives the listed languages, the text that is read and the expected code. "chi_sim_vert"
// begins like "chi_sim" but is another language, so the second row fails before any picture is
// read. In the third the digits are right, and "中文" is just the beginning of what has to be found.
for (const [what, listed, read, code] of [
  ['works when it reads both scripts', 'chi_sim\r\neng\r\nara\r\n', '4 8 2 7\n中文 识别 测试', undefined],
  ['needs all its languages', 'chi_sim_vert\neng\nara', '', 'OCR_LANGUAGES_MISSING'],
  ['has to read what is written', 'ara\nchi_sim\neng', '4827 中文', 'OCR_READS_WRONG'],
] as const) {
  test(`the program ${what}`, async () => {
    const folder = layRuntime();
    const run = async (program: string, args: string[], options: { readonly env?: Record<string, string> }) => {
      // Checked in both runs: the program is started by its full path, and PATH holds nothing but
      // its own folder.
      assert.deepEqual([program, options.env?.PATH], [join(folder, 'tesseract.exe'), folder]);
      return { stdout: args[0] === '--list-langs' ? listed : read };
    };
    const done = smokeNativeOcr(folder, run);
    if (code) await assert.rejects(done, { code });
    else assert.equal((await done).ok, true);
  });
}

/**
 * Port 0 lets the system pick a free one, which is known only once the server listens; hence the
 * wait before the address is read.
 */
async function serving(answer: RequestListener) {
  const server = createServer(answer).listen(0, '127.0.0.1');
  await new Promise((resolve) => server.once('listening', resolve));
  const host = `127.0.0.1:${(server.address() as AddressInfo).port}`;
  // Called by `using` at the end of the test, also when an assertion fails. Open connections are
  // ended too, as they could keep the process alive.
  return { host, url: `http://${host}/file`, [Symbol.dispose]: () => void server.close().closeAllConnections() };
}

test('an asset is fetched once, tried at each address, and kept only as promised', async () => {
  const folder = emptyFolder();
  using server = await serving((request, response) => response.end(request.url === '/good' ? 'promised' : 'other'));
  const asset = { name: 'a.tar', url: server.url, sha256: sha256Hex('promised') };
  const told: string[] = [];
  const report = (line: string) => told.push(line);
  const message = `a.tar 下载失败，已试 2 个地址都没成功，请检查网络后重试（${Array(2).fill(`${server.host}：文件校验不一致`).join('；')}）`;
  await assert.rejects(downloadOcrAsset(asset, { folder, report }), { message });
  // Neither the wrong file nor a half one stays behind after a failure.
  assert.deepEqual(readdirSync(folder), []);

  // Three addresses, of which two are the same: the second is dropped, which is why the lines
  // below count to 2. "/file" answers with the wrong content, and "/good" with the promised one.
  const variantsOf = (url: string) => [url, url, url.replace('file', 'good')];
  const path = await downloadOcrAsset(asset, { folder, report, variantsOf });
  assert.deepEqual([readFileSync(path, 'utf8'), readdirSync(folder)], ['promised', ['a.tar']]);
  // The first two lines belong to the failed download above, one for each of its tries.
  assert.deepEqual(told.slice(2), ['下载 a.tar', '下载 a.tar（换地址重试 2/2）']);
  told.length = 0;
  // Without `variantsOf` the server would send the wrong content again, so this passes only
  // because the file already in the folder is taken.
  await downloadOcrAsset(asset, { folder, report });
  assert.deepEqual(told, []);
});

test('a server that falls silent is left', async () => {
  // The body sends its chunks and then neither ends nor goes on. The abort signal is what breaks
  // it, with its own reason as the error, as a real fetch would.
  const sending = (chunks: readonly string[]) => (_url: unknown, init?: RequestInit) => {
    const body = new ReadableStream({
      start: (answer) => {
        for (const chunk of chunks) answer.enqueue(Buffer.from(chunk));
        init?.signal?.addEventListener('abort', () => answer.error(init.signal?.reason));
      },
    });
    return Promise.resolve(new Response(body));
  };
  const get = (...chunks: string[]) => fetchAsset('a', { sha256: '' }, { silenceMs: 20, fetch: sending(chunks) });
  // The message depends on whether anything came: after a first chunk it is silence, without one
  // the connection counts as never made.
  await assert.rejects(get('begun'), /长时间没有数据/);
  await assert.rejects(get(), /连接超时/);
});

const onWindows = { platform: 'win32', arch: 'x64', env: {} } as const;
const program = (home: string) => readAgentEnv(home).QUORVANE_TESSERACT_BIN;

test('on Windows the agent is led to a program that is there, unless the user named one', async () => {
  const [vendor, home] = [emptyFolder(), emptyFolder()];
  assert.equal(await bindOcrRuntime(vendor, home, onWindows), false);
  assert.equal(program(home), undefined);

  const installed = layRuntime(installedOcrFolder(home));
  // The installed folder lies under the agent's home, and is used as long as the vendor folder has
  // none.
  await bindOcrRuntime(vendor, home, onWindows);
  assert.equal(program(home), join(installed, 'tesseract.exe'));
  assert.equal(readAgentEnv(home).TESSDATA_PREFIX, join(installed, 'tessdata'));

  const shipped = layRuntime(join(vendor, 'dist', 'win32-x64', 'ocr'));
  // Both folders are ready now, and the shipped one wins. The path bound a moment ago isn't
  // mistaken for a choice of the user.
  await bindOcrRuntime(vendor, home, onWindows);
  assert.equal(program(home), join(shipped, 'tesseract.exe'));

  const own = join(emptyFolder(), 'tesseract.exe');
  write(own, '');
  // A program outside both folders counts as the user's own: binding returns false and leaves it,
  // though a shipped one is ready. The quotes are gone when the value is read back.
  upsertEnv(home, { QUORVANE_TESSERACT_BIN: `"${own}"` });
  assert.equal(await bindOcrRuntime(vendor, home, onWindows), false);
  assert.equal(program(home), own);
});

test('on a Mac the agent uses what came with the runtime, elsewhere what the system has', async () => {
  const [vendor, home] = [emptyFolder(), emptyFolder()];
  const native = join(vendor, 'dist', 'darwin-arm64', 'native');
  // The manifest is enough here: the path gets bound although no bin/tesseract was laid.
  write(join(native, 'runtime.json'), '{}');
  assert.equal(await bindOcrRuntime(vendor, home, { platform: 'linux', arch: 'x64', env: {} }), false);
  await bindOcrRuntime(vendor, home, { platform: 'darwin', arch: 'arm64', env: {} });
  assert.equal(program(home), join(native, 'bin', 'tesseract'));
});
