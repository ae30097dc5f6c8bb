/*
 * Puts the atomic writers to work on real files: child processes are killed while writing, flushes
 * are counted through replaced functions, and renames are made to fail. The synchronous and the
 * asynchronous writer have separate code for flushing and cleaning up, so several tests send one
 * path through both. Tests that touch the disk get a fresh folder, so a listing of it shows any
 * temporary file left behind.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import fs, { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { open } from 'node:fs/promises';
import { syncBuiltinESMExports } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { test } from 'node:test';
import { renameWithRetry, writeFileAtomic, writeFileAtomicSync } from './atomicWrite.ts';

const emptyFolder = () => mkdtempSync(join(tmpdir(), 'atomic-'));

const FILES = 16;
/**
 * Digit and length both change with the version (version 12 has 6200 twos), so a cut or mixed file
 * can't match. The child script receives this function as source text, so it must not use anything
 * from outside itself.
 */
const contentOf = (version: number) =>
  JSON.stringify({ version, filler: String(version % 10).repeat(5000 + version * 100) });

/** Writes one version after the other of many files at once, and says after each that it is done. */
const writer = `
  import { writeSync } from 'node:fs';
  import { writeFileAtomic, writeFileAtomicSync } from '${new URL('./atomicWrite.ts', import.meta.url)}';
  const contentOf = ${contentOf};
  for (let file = 0; file < ${FILES}; file++) void keepWriting(file);
  async function keepWriting(file) {
    const path = process.argv[1] + '/' + file;
    for (let version = 1; ; version++) {
      await writeFileAtomic(path, contentOf(version));
      version++;
      writeFileAtomicSync(path, contentOf(version));
      writeSync(1, file + ' ' + version + '\\n');
    }
  }`;

async function killWhileWriting(): Promise<void> {
  const folder = emptyFolder();
  const child = spawn(process.execPath, ['--input-type=module', '-e', writer, folder], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  const done = new Map<string, number>();
  // Between 16 and 176 lines pass before the kill: a random 0.5 gives 96, and the 97th line brings
  // it below zero. Each line stands for two writes, one of each kind.
  let writesLeft = FILES + Math.random() * 10 * FILES;
  for await (const line of createInterface(child.stdout)) {
    const [file = '', version] = line.split(' ');
    done.set(file, Number(version));
    writesLeft -= 1;
    // Every file needs a reported version to compare with. Lines still in the pipe are read after
    // the kill, since the loop runs until the output ends.
    if (writesLeft < 0 && done.size === FILES) child.kill('SIGKILL');
  }
  for (const [file, version] of done) {
    const content = readFileSync(join(folder, file), 'utf8');
    const found = Number(JSON.parse(content).version);
    assert.equal(content, contentOf(found));
    // The child may have got further than its last line: after reporting 4 it can have put 5 or 6
    // in place.
    assert.ok(found >= version, `version ${version} was written, ${found} is there`);
  }
}

test('a process killed at any moment leaves whole files, none older than its last write', async () => {
  // 320 files are caught at 20 random moments.
  for (let round = 0; round < 5; round++) await Promise.all(Array.from({ length: 4 }, killWhileWriting));
});

test('file and folder are forced to disk, unless somebody asks for speed', async (context) => {
  const path = join(emptyFolder(), 'a');
  let flushes = 0;
  const count = () => void flushes++;
  const handle = await open(path, 'w');
  // The class of file handles isn't exported by Node, so its prototype is taken from an open one.
  const handles: { sync(): Promise<void> } = Object.getPrototypeOf(handle);
  await handle.close();
  context.mock.method(handles, 'sync', async () => count());
  context.mock.method(fs, 'fsyncSync', count);
  // Named imports of built-in modules keep the old function until this call; without it the
  // synchronous writer would go on using the real `fsyncSync`. The same holds for the restoring
  // below.
  syncBuiltinESMExports();
  writeFileAtomicSync(path, 'x');
  await writeFileAtomic(path, 'x');
  // Two writers flush file and folder once each, which makes 4; on Windows the folder is skipped,
  // which leaves 2.
  assert.equal(flushes, process.platform === 'win32' ? 2 : 4);
  writeFileAtomicSync(path, 'x', { fsync: false });
  await writeFileAtomic(path, 'x', { fsync: false });
  assert.equal(flushes, process.platform === 'win32' ? 2 : 4);
  context.mock.restoreAll();
  syncBuiltinESMExports();
});

test('a write that fails leaves the old file and nothing else', async () => {
  const folder = emptyFolder();
  const path = join(folder, 'taken');
  // A file can't be renamed over a folder, so the temporary file is written in full and only the
  // last step fails.
  mkdirSync(join(path, 'by a folder'), { recursive: true });
  assert.throws(() => writeFileAtomicSync(path, 'new'));
  await assert.rejects(writeFileAtomic(path, 'new'));
  assert.deepEqual(readdirSync(folder), ['taken']);
});

test('a name as long as the system allows can be written', async () => {
  // 84 characters of 3 bytes and the ending make 254 bytes. With `.tmp` added that would be 258,
  // too long for a name, so the temporary one is built from a hash.
  const path = join(emptyFolder(), `${'报'.repeat(84)}.a`);
  writeFileAtomicSync(path, 'old');
  await writeFileAtomic(path, 'new');
  assert.equal(readFileSync(path, 'utf8'), 'new');
});

test('a superseded write is dropped in silence', async () => {
  const folder = emptyFolder();
  const path = join(folder, 'state.json');
  writeFileSync(path, 'newer');
  // The refusal is thrown inside the rename and isn't a transient code, so it is neither retried
  // nor passed on.
  await writeFileAtomic(path, 'older', {}, () => false);
  assert.equal(readFileSync(path, 'utf8'), 'newer');
  assert.deepEqual(readdirSync(folder), ['state.json']);
});

test('files are for their owner only, in folders that are made as needed', {
  skip: process.platform === 'win32',
}, () => {
  const path = join(emptyFolder(), 'new', 'folder', 'state.json');
  writeFileAtomicSync(path, 'secret');
  assert.equal(statSync(path).mode & 0o777, 0o600);
  // The mode comes with the new file that replaces the old one, so the earlier 0600 doesn't stick.
  writeFileAtomicSync(path, 'shared', 0o644);
  assert.equal(statSync(path).mode & 0o777, 0o644);
  assert.ok(!existsSync(`${path}.tmp`));
});

// Only a transient code is worth another attempt: EBUSY uses up all three, with waits of 10 and 20
// ms, while ENOSPC is thrown at once.
for (const [code, attempts] of [
  ['EBUSY', 3],
  ['ENOSPC', 1],
] as const) {
  test(`a rename that fails with ${code} is tried ${attempts} times`, async () => {
    let tried = 0;
    const rename = () => {
      tried += 1;
      throw Object.assign(new Error(code), { code });
    };
    await assert.rejects(renameWithRetry('from', 'to', { attempts: 3, rename }), { code });
    assert.equal(tried, attempts);
  });
}
