/*
 * Runs the real Python download program against local servers and checks both the answer and what
 * is left on the disk. Most tests go through `download`, which puts an archive into `served` for
 * one shared server; `breaksAt` makes that server hang up early, and `ranges` keeps what it was
 * asked for. These are shared by the tests, which therefore have to run one after another, as
 * node:test does within a file by default. Without Python the tests are skipped.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { sha256Hex } from '../../../base/digest.ts';
import { silentLog } from '../../../base/log/log.ts';
import { findOnPath } from '../../../base/programOnPath.ts';
import { downloadArchiveVia } from './archiveDownload.ts';

const python = findOnPath('python3', process.env, process.platform, ['/usr/bin']) ?? undefined;
/**
 * False when Python is there, otherwise the reason that node:test shows for skipping.
 */
const skip = python === undefined && 'this computer has no Python';

/**
 * Content that starts with "-> " becomes a symbolic link to what follows. Sizes are counted in
 * characters, so the contents have to be ASCII.
 */
const PACK = `
import io, json, sys, tarfile
with tarfile.open(sys.argv[1], "w:bz2") as archive:
    for name, content in json.loads(sys.argv[2]).items():
        entry = tarfile.TarInfo(name)
        if content.startswith("-> "):
            entry.type, entry.linkname = tarfile.SYMTYPE, content[3:]
        entry.size = 0 if entry.issym() else len(content)
        archive.addfile(entry, io.BytesIO(content.encode()))
`;
function packed(files: Readonly<Record<string, string>>): Buffer {
  const path = join(mkdtempSync(join(tmpdir(), 'packed-')), 'model.tar.bz2');
  execFileSync(python ?? '', ['-c', PACK, path, JSON.stringify(files)]);
  return readFileSync(path);
}

let served: Buffer = Buffer.alloc(0);
/**
 * The offset in the archive at which the server hangs up; infinity means that it sends everything.
 */
let breaksAt = Number.POSITIVE_INFINITY;
const ranges: string[] = [];
const server = createServer(({ headers: { range = '' } }, response) => {
  ranges.push(range);
  // "bytes=50-" gives 50, and a request without a range starts at 0.
  const from = Number(/\d+/.exec(range)?.[0] ?? 0);
  const headers = range && { 'content-range': `bytes ${from}-${served.length - 1}/${served.length}` };
  response.writeHead(range ? 206 : 200, { ...headers, 'content-length': served.length - from });
  // The header has already announced the full rest. With `breaksAt` at 50, bytes 0 to 49 go out
  // and the socket ends, so the program notices that the download is incomplete and keeps those 50
  // bytes.
  if (breaksAt >= served.length) response.end(served.subarray(from));
  else response.write(served.subarray(from, breaksAt), () => response.socket?.end());
}).listen(0, '127.0.0.1');
server.unref();
const listening = once(server, 'listening');

async function download(archive: Buffer, { folder = modelFolder(), sha256 = sha256Hex(archive), keep = {} } = {}) {
  await listening;
  served = archive;
  // `isReady` looks just for the folder, which is also there when an old model is, so success
  // still depends on how the program ended.
  const wanted = { id: 'model', folder, bytes: archive.length, sha256, isReady: () => existsSync(folder) };
  return downloadArchiveVia(
    `http://127.0.0.1:${(server.address() as AddressInfo).port}/model`,
    Object.keys(keep).length > 0 ? { ...wanted, keep } : wanted,
    { python, log: silentLog, report: () => {}, signal: new AbortController().signal },
  );
}
const modelFolder = () => join(mkdtempSync(join(tmpdir(), 'models-')), 'model');

test('a download that breaks off goes on where it ended and replaces the old model as a whole', { skip }, async () => {
  const archive = packed({ 'release/tokens.txt': 'new', 'release/encoder.onnx': 'x'.repeat(5000) });
  const folder = modelFolder();
  mkdirSync(folder);
  writeFileSync(join(folder, 'tokens.txt'), 'old');
  breaksAt = 50;
  assert.equal((await download(archive, { folder })).ok, false);
  // The old model is moved away only after the new one has been unpacked and checked, so a broken
  // download doesn't touch it.
  assert.equal(readFileSync(join(folder, 'tokens.txt'), 'utf8'), 'old');
  breaksAt = Number.POSITIVE_INFINITY;
  assert.deepEqual(await download(archive, { folder }), { ok: true, id: 'model', installed: true });
  assert.equal(ranges.at(-1), 'bytes=50-');
  // The archive has "release/tokens.txt", yet the file lies directly in the model folder: a single
  // top folder is taken off.
  assert.equal(readFileSync(join(folder, 'tokens.txt'), 'utf8'), 'new');
  assert.ok(!existsSync(`${folder}.part`));
});

// The last column is what remains of "half" in the ".part" file. The web page has 6 bytes where
// 1000 are promised, and is turned away before the file is opened for writing. The endless answer
// names no length, runs past 1000 and has the file deleted. The silent one ignores the range, so
// the file is emptied for a new start, and then nothing comes.
for (const [what, answer, error, left] of [
  ['a web page', (response: ServerResponse) => response.end('<html>'), '模型下载失败，请稍后重试', 'half'],
  [
    'more than promised',
    (response: ServerResponse) => response.write('x'.repeat(600_000)),
    '模型文件校验失败，请重试',
    '',
  ],
  ['nothing', (response: ServerResponse) => response.flushHeaders(), '下载连接长时间无响应，正在尝试其他通道', ''],
] as const) {
  test(`an address that sends ${what} is left`, { skip }, async () => {
    const folder = modelFolder();
    writeFileSync(`${folder}.part`, 'half');
    const other = createServer((_request, response) => void answer(response)).listen(0, '127.0.0.1');
    await once(other, 'listening');
    const url = `http://127.0.0.1:${(other.address() as AddressInfo).port}/model`;
    const wanted = { id: 'model', folder, bytes: 1000, isReady: () => existsSync(folder) };
    const signal = new AbortController().signal;
    // The silence is counted from before Python starts. The 3 seconds must therefore be enough for
    // it to start, connect and empty the ".part" file, or "half" would still be there.
    const needs = {
      python,
      log: silentLog,
      report: () => {},
      signal,
      longestSilenceMs: what === 'nothing' ? 3000 : 60_000,
    };
    assert.equal((await downloadArchiveVia(url, wanted, needs)).error, error);
    other.close().closeAllConnections();
    assert.equal(existsSync(`${folder}.part`) ? readFileSync(`${folder}.part`, 'utf8') : '', left);
  });
}

// The digest of the whole archive fails first, then its entries: a link is neither file nor
// folder, and ".." leads out of the target. The last two are found after unpacking: "y" isn't in
// the archive, and "x" holds "1" where the digest is that of "2".
for (const [what, files, options] of [
  ['another digest', { 'a/x': '1' }, { sha256: 'f'.repeat(64) }],
  ['a link', { 'a/x': '1', 'a/y': '-> /etc/passwd' }, {}],
  ['a way out', { '../x': '1' }, {}],
  ['a file less than promised', { 'a/x': '1' }, { sha256: '', keep: { x: '', y: '' } }],
  ['a changed file', { 'a/x': '1' }, { sha256: '', keep: { x: sha256Hex('2') } }],
] as const) {
  test(`an archive with ${what} is refused and leaves nothing`, { skip }, async () => {
    const folder = modelFolder();
    const result = await download(packed(files), { folder, ...options });
    assert.equal(result.ok, false);
    assert.ok(result.error);
    // The target itself, the download and the folder for unpacking. Deleting the download matters,
    // as going on with a refused one would fail again.
    for (const left of ['', '.part', '.tmp']) assert.ok(!existsSync(folder + left), left);
  });
}

test('only the wanted files of an archive are kept', { skip }, async () => {
  const folder = modelFolder();
  // Files are wanted by their base name, so "r/model.onnx" matches wherever it lies in the
  // archive.
  const keep = { 'model.onnx': sha256Hex('m') };
  assert.ok((await download(packed({ 'r/model.onnx': 'm', 'r/test.wav': 'w' }), { folder, sha256: '', keep })).ok);
  assert.ok(existsSync(join(folder, 'model.onnx')) && !existsSync(join(folder, 'test.wav')));
});
