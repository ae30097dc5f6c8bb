/*
 * Builds small tar and zip archives in memory and checks what the extractors write, leave out or
 * refuse. `tarOf` turns entries into raw tar bytes; `extract` compresses them, unpacks them into a
 * new temporary folder and returns the paths found there. Tests that need the folder itself, a
 * damaged archive or a special stream call `extractTarSafely` directly. Refusals are expected as
 * `UnsafeArchiveError`, whereas damage and failed writes are recognised by their message or code.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, sep } from 'node:path';
import { Readable } from 'node:stream';
import { test } from 'node:test';
import { createGunzip, gzipSync } from 'node:zlib';
import AdmZip from 'adm-zip';
import { Header } from 'tar';
import {
  archivePathSegments,
  type ExtractOptions,
  extractTarSafely,
  extractZipSafely,
  linkStaysInside,
  UnsafeArchiveError,
} from './archive.ts';

/**
 * What a test says about one tar entry; `tarOf` takes a missing `type` as a file and missing
 * `content` as empty.
 */
interface Entry {
  readonly path: string;
  readonly type?: 'File' | 'Directory' | 'SymbolicLink' | 'Link' | 'FIFO';
  readonly linkpath?: string;
  readonly content?: string;
}

const emptyFolder = () => mkdtempSync(join(tmpdir(), 'archive-'));

/**
 * Follows the tar layout: a header of 512 bytes for each entry, its content filled up with zeros
 * to whole blocks, and two zero blocks at the end. Paths go into the header as given, so names
 * like `../x` can be made.
 */
function tarOf(entries: readonly Entry[]): Buffer {
  const blocks = entries.flatMap(({ path, type = 'File', linkpath, content = '' }) => {
    const head = Buffer.alloc(512);
    // `size` must be in bytes, but `length` counts UTF-16 units, so test contents have to stay
    // ASCII.
    new Header({ path, type, linkpath, size: content.length, mode: 0o644, mtime: new Date(0) }).encode(head);
    // 2000 characters take four blocks, 2048 bytes; empty content takes none, and the next header
    // follows directly.
    const body = Buffer.alloc(Math.ceil(content.length / 512) * 512);
    body.write(content);
    return [head, body];
  });
  return Buffer.concat([...blocks, Buffer.alloc(1024)]);
}

async function extract(entries: readonly Entry[], options: Omit<ExtractOptions, 'cwd'> = {}) {
  const cwd = emptyFolder();
  await extractTarSafely(Readable.from([gzipSync(tarOf(entries))]), { cwd, ...options });
  return filesIn(cwd);
}

/**
 * Separators differ between systems and `readdirSync` promises no order, so both are evened out
 * before paths are compared.
 */
const filesIn = (folder: string) =>
  readdirSync(folder, { recursive: true })
    .map((path) => String(path).replaceAll(sep, '/'))
    .sort();

test('files and folders are unpacked, other kinds are passed over', async () => {
  const entries: Entry[] = [
    { path: 'pkg/', type: 'Directory' },
    { path: 'pkg/sub/a.txt', content: 'a' },
    { path: 'pkg/pipe', type: 'FIFO' },
    { path: 'top.txt', content: 'top' },
  ];
  assert.deepEqual(await extract(entries), ['pkg', 'pkg/sub', 'pkg/sub/a.txt', 'top.txt']);
  // Without its first segment `pkg/sub/a.txt` becomes `sub/a.txt`; `pkg/` and `top.txt` have
  // nothing left and are not written.
  assert.deepEqual(await extract(entries, { strip: 1 }), ['sub', 'sub/a.txt']);
});

// The link to `a` would stay inside, but it is refused because `links` isn't set; the next two
// rows allow links and fail on their targets.
for (const [what, entry, options] of [
  ['a path that climbs out', { path: '../x' }, {}],
  ['an absolute path', { path: '/tmp/x' }, {}],
  ['a drive', { path: 'C:x' }, {}],
  ['a link', { path: 'l', type: 'SymbolicLink', linkpath: 'a' }, {}],
  ['a link that leads out', { path: 'sub/l', type: 'SymbolicLink', linkpath: '../../x' }, { links: 'inside' }],
  ['a hard link that leads out', { path: 'l', type: 'Link', linkpath: '/etc/passwd' }, { links: 'inside' }],
  [
    'a file that is too large',
    { path: 'a', content: 'xxxx' },
    { limits: { maxEntries: 9, maxFileBytes: 3, maxTotalBytes: 9 } },
  ],
] as const) {
  test(`${what} ends the extraction`, async () => {
    await assert.rejects(extract([{ path: 'good', content: 'good' }, entry], options), UnsafeArchiveError);
  });
}

test('with a listener, unsafe entries are left out and reported, but limits still hold', async () => {
  const reported: string[] = [];
  const onUnsafe = (path: string) => reported.push(path);
  const entries: Entry[] = [{ path: '../x' }, { path: 'good', content: 'good' }];
  assert.deepEqual(await extract(entries, { onUnsafe }), ['good']);
  assert.deepEqual(reported, ['../x']);
  const limits = { maxEntries: 1, maxFileBytes: 9, maxTotalBytes: 9 };
  // Just one entry would be written, so the limit of one is exceeded only because the entry that
  // is left out counts too.
  await assert.rejects(extract(entries, { onUnsafe, limits }), UnsafeArchiveError);
});

test('links that lead out only together are found once all exist', async () => {
  const cwd = emptyFolder();
  // Read as text, `up/../..` in `a/b` leads to `a`, which is inside. On disk `up` is itself a link
  // to `a`, so the two steps up go to the root and then out of it.
  const entries: Entry[] = [
    { path: 'a/b/file', content: 'x' },
    { path: 'a/b/good', type: 'SymbolicLink', linkpath: '../b/file' },
    { path: 'a/b/up', type: 'SymbolicLink', linkpath: '..' },
    { path: 'a/b/out', type: 'SymbolicLink', linkpath: 'up/../..' },
  ];
  const reported: string[] = [];
  const onUnsafe = (path: string) => reported.push(path);
  // The tar goes in without gzip here, while `extract` sends it compressed: the extractor takes
  // both.
  await extractTarSafely(Readable.from([tarOf(entries)]), { cwd, links: 'inside', onUnsafe });
  assert.deepEqual(reported, ['a/b/out']);
  assert.deepEqual(readdirSync(join(cwd, 'a', 'b')).sort(), ['file', 'good', 'up']);
});

test('an archive that is cut off, or a file that cannot be written, is a failure', async () => {
  const cwd = emptyFolder();
  const archive = tarOf([{ path: 'a/b', content: 'x'.repeat(2000) }]);
  // The whole archive has 512 + 2048 + 1024 = 3584 bytes; cut at 1500, it ends after 988 of the
  // 2000 bytes of content.
  await assert.rejects(extractTarSafely(Readable.from([archive.subarray(0, 1500)]), { cwd }), /Truncated/);
  const blocked = emptyFolder();
  // `a/b` is already a folder with something in it, so the file of that name can't take its place.
  mkdirSync(join(blocked, 'a', 'b', 'c'), { recursive: true });
  await assert.rejects(extractTarSafely(Readable.from([archive]), { cwd: blocked }), { code: 'ENOTEMPTY' });
});

test('an entry that cannot be read is a failure, not a missing file', async () => {
  const archive = tarOf([{ path: 'a' }, { path: 'b' }, { path: 'c' }]);
  // The empty `a` takes only its header, so byte 512 is the first letter of the second name.
  // Flipping its lowest bit turns `b` into `c`, and the stored checksum no longer fits.
  archive.writeUInt8(archive.readUInt8(512) ^ 1, 512);
  await assert.rejects(extractTarSafely(Readable.from([archive]), { cwd: emptyFolder() }), /checksum/);
});

test('streams are piped one into the next, and an abort ends the extraction', async () => {
  const cwd = emptyFolder();
  // Packed twice: `createGunzip` in the list takes off one layer and the extractor the other,
  // which works only if the streams are joined in order.
  const packed = gzipSync(gzipSync(tarOf([{ path: 'a', content: 'a' }])));
  await extractTarSafely([Readable.from([packed]), createGunzip()], { cwd });
  assert.equal(readFileSync(join(cwd, 'a'), 'utf8'), 'a');
  // Its `read` delivers nothing and doesn't end the stream, so only the signal can finish this
  // extraction.
  const endless = new Readable({ read() {} });
  const stopped = extractTarSafely(endless, { cwd, signal: AbortSignal.timeout(10) });
  await assert.rejects(stopped, { name: 'AbortError' });
});

// From `sub/l`, `../y` gets back to the root and stays inside, while the second step of `../../x`
// leaves it. Hard links name their target from the root of the archive, so `strip` applies to it
// as well: `pkg/a` becomes `a`, but `pkg` has nothing left.
for (const [place, kind, target, strip, stays] of [
  ['sub/l', 'SymbolicLink', '../../x', 0, false],
  ['sub/l', 'SymbolicLink', '../y', 0, true],
  ['l', 'SymbolicLink', '.', 0, true],
  ['l', 'SymbolicLink', 'a\\..\\..\\x', 0, false],
  ['l', 'Link', 'pkg/a', 1, true],
  ['l', 'Link', 'pkg', 1, false],
  ['l', 'Link', 'pkg/../x', 1, false],
] as const) {
  test(`a ${kind} at ${place} to ${target} ${stays ? 'stays inside' : 'leads out'}`, () => {
    assert.equal(linkStaysInside(place.split('/'), kind, target, strip), stays);
  });
}

test('names are cleaned of empty parts and refused with a NUL', () => {
  assert.deepEqual(archivePathSegments('./a//b\\c/'), ['a', 'b', 'c']);
  assert.throws(() => archivePathSegments('a\0b'), UnsafeArchiveError);
});

test('a zip is unpacked into a folder of its own', () => {
  const zip = new AdmZip();
  zip.addFile('sub/a.txt', Buffer.from('a'));
  zip.addFile('empty/', Buffer.alloc(0));
  // Without a target the extractor makes a folder itself and returns its path.
  const folder = extractZipSafely(zip.toBuffer());
  assert.deepEqual(filesIn(folder), ['empty', 'sub', 'sub/a.txt']);
});

test('a zip with a name that climbs out or a link writes nothing', () => {
  const climbing = new AdmZip();
  climbing.addFile('good.txt', Buffer.from('good'));
  climbing.addFile('xx/evil.txt', Buffer.from('evil'));
  const linked = new AdmZip();
  // The Unix mode sits in the upper 16 bits of the attributes, and `0o120777` is that of a
  // symbolic link. The shift sets the sign bit; `>>> 0` makes the number unsigned again.
  linked.addFile('link', Buffer.from('/etc')).attr = (0o120777 << 16) >>> 0;
  // The name is changed in the finished bytes. `xx/evil` and `../evil` are equally long, so the
  // offsets in the zip still hold, and `latin1` maps each byte to one character and back. A zip
  // holds each name twice, hence `replaceAll`.
  const packed = climbing.toBuffer().toString('latin1').replaceAll('xx/evil', '../evil');
  for (const zip of [Buffer.from(packed, 'latin1'), linked.toBuffer()]) {
    const target = join(emptyFolder(), 'target');
    assert.throws(() => extractZipSafely(zip, undefined, target), UnsafeArchiveError);
    // `good.txt` is harmless, yet it must not be there either: one bad entry leaves no target
    // folder at all.
    assert.ok(!existsSync(target));
  }
});
