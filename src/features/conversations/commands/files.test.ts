/*
 * Calls saveAttachment and openFile on real temporary folders, with the system's open and reveal
 * calls replaced by recorders. The first test reads a saved picture back from disk, then sends an
 * empty and an oversized payload. The second compares what the recorders were asked with what was
 * refused.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { openFile, saveAttachment } from './files.ts';

const emptyFolder = () => mkdtempSync(join(tmpdir(), 'files-'));

test('a pasted picture is kept in the account under a name that leads nowhere else', async () => {
  const home = emptyFolder();
  const scope = { accountPath: (...names: string[]) => join(home, ...names) };
  const picture = { dataBase64: Buffer.from('pixels').toString('base64'), name: '../../a.png', mimeType: 'image/png' };
  const { filePath, kind, sizeBytes } = await saveAttachment({ scope }, picture);
  assert.deepEqual([kind, sizeBytes, readFileSync(filePath, 'utf8')], ['image', 6, 'pixels']);
  assert.ok(filePath.startsWith(join(home, 'attachments', '_input')));
  await assert.rejects(saveAttachment({ scope }, { ...picture, dataBase64: '' }), { code: 'INVALID_PAYLOAD' });
  // 70 million base64 characters stand for 52.5 million bytes, just above 50 MB even when a
  // megabyte counts as 1,048,576 bytes.
  await assert.rejects(saveAttachment({ scope }, { ...picture, dataBase64: 'A'.repeat(70_000_000) }), {
    code: 'TOO_LARGE',
  });
});

test("files are found from the chat's folder; programs are shown where they lie, but never started", async () => {
  const folder = emptyFolder();
  for (const name of ['report.md', 'setup.sh']) writeFileSync(join(folder, name), '');
  const asked: string[] = [];
  // push returns the new length, which is at least 1, so each recorded call also reports success.
  const take = (what: string) => async (path: string) => asked.push(`${what} ${path}`) > 0;
  const needs = {
    system: { openPath: take('open'), revealPath: take('reveal') },
    resolveConversationWorkingDirectory: async () => folder,
  };
  await openFile(needs, { conversationId: 'c', path: 'report.md' });
  await openFile(needs, { conversationId: 'c', path: join(folder, 'setup.sh'), reveal: true });
  assert.deepEqual(asked, [`open ${join(folder, 'report.md')}`, `reveal ${join(folder, 'setup.sh')}`]);
  await assert.rejects(openFile(needs, { conversationId: 'c', path: 'setup.sh' }), { code: 'NOT_OPENED' });
  await assert.rejects(openFile(needs, { conversationId: 'c', path: 'gone.md' }), { code: 'FILE_NOT_FOUND' });
  // Still two: neither refused request reached the system.
  assert.equal(asked.length, 2);
});
