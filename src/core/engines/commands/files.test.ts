/*
 * Works on real folders made under the temporary directory, so that links and hidden names are put
 * to the file system itself. The tests check which paths filterOutputFiles lets through, that a
 * saved attachment can be named in a message and read back while paths beside its folder are
 * refused, and that an image type needs the complete signature.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, readFileSync, realpathSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { silentLog } from '../../../base/log/log.ts';
import { appendAttachmentsToContent, readAttachment, saveAttachments, sniffImageMime } from './attachments.ts';
import { filterOutputFiles } from './outputFiles.ts';

/**
 * The temporary directory may itself lie behind a link, as on macOS. Expected paths are compared
 * as strings, so the real path is taken at once.
 */
const newFolder = () => realpathSync(mkdtempSync(join(tmpdir(), 'files-')));

test('of the paths in a reply only files of the folder are shown, each once', {
  skip: process.platform === 'win32',
}, () => {
  const outside = newFolder();
  const folder = newFolder();
  for (const path of [join(outside, 'secret'), join(folder, 'a.txt'), join(folder, '.hidden')])
    writeFileSync(path, 'x');
  mkdirSync(join(folder, 'sub'));
  symlinkSync(join(outside, 'secret'), join(folder, 'link'));
  symlinkSync(join(folder, '.hidden'), join(folder, 'shown'));
  const link = join(newFolder(), 'way');
  symlinkSync(folder, link);
  const named = ['a.txt', ` ${join(folder, 'a.txt')} `, 'link', 'shown', '.hidden', 'sub', 'none', '', '../a.txt'];
  const pathsIn = (root: string, base?: string) => filterOutputFiles(named, [root], base).map(({ path }) => path);
  assert.deepEqual(pathsIn(folder, folder), [join(folder, 'a.txt')]);
  assert.deepEqual(pathsIn(folder), [join(folder, 'a.txt')]);
  // Asked through the link, the relative name resolves below the link and the absolute one below
  // the real folder. Duplicates are dropped by path and not by file, so both stay.
  assert.deepEqual(pathsIn(link, link), [join(link, 'a.txt'), join(folder, 'a.txt')]);
});

const png = Buffer.from([137, 80, 78, 71, 13, 10, 26, 10, 1]);

test('attachments lie where the message says, whatever they are called', () => {
  const folder = newFolder();
  const needs = { scope: { accountPath: (...names: string[]) => join(folder, ...names) }, log: silentLog };
  const sent = { clientId: '../up', kind: 'image', name: '../../a.png', mimeType: 'image/png' };
  const saved = saveAttachments(needs, '../s', [
    { ...sent, dataBase64: png.toString('base64') },
    { ...sent, dataBase64: 'A'.repeat(70_000_000 + 64) },
  ]);
  // The second attachment would decode to 52,500,048 bytes. It is left out without an error, and
  // the small one is still saved.
  assert.equal(saved.length, 1);
  const { filePath = '' } = saved[0] ?? {};
  assert.ok(filePath.startsWith(join(folder, 'attachments')));
  assert.deepEqual(readFileSync(filePath), png);
  assert.match(appendAttachmentsToContent('Look', saved), /^Look\n\n.*1 个附件.*\n {2}\[附件 1\] 图片 · .*0\.0 KB/);
  assert.equal(readAttachment(needs, filePath), `data:image/png;base64,${png.toString('base64')}`);
  for (const path of [join(folder, 'sessions.json'), join(folder, 'attachments', '..', 'x')]) {
    assert.throws(() => readAttachment(needs, path), { code: 'FILE_NOT_FOUND' });
  }
});

test('a picture is known by its whole signature', () => {
  const webp = Buffer.from('RIFF1234WEBP');
  const types = [png, png.subarray(0, 7), webp, webp.subarray(0, 11), Buffer.from('GIF89a'), Buffer.from('BM')];
  assert.deepEqual(types.map(sniffImageMime), ['image/png', '', 'image/webp', '', 'image/gif', 'image/bmp']);
});
