import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { renameWithRetry, writeFileAtomic, writeFileAtomicSync } from './atomicWrite.ts';

const emptyFolder = () => mkdtempSync(join(tmpdir(), 'atomic-'));

/** Writes one version after the other and says after each that it is done. */
const writer = `
  import { writeSync } from 'node:fs';
  import { writeFileAtomic, writeFileAtomicSync } from '${new URL('./atomicWrite.ts', import.meta.url)}';
  const [path, kind] = process.argv.slice(1);
  for (let version = 1; ; version++) {
    const text = JSON.stringify({ version, filler: String(version % 10).repeat(20_000 + version * 100) });
    if (kind === 'blocking') writeFileAtomicSync(path, text); else await writeFileAtomic(path, text);
    writeSync(1, version + '\\n');
  }`;

async function killWhileWriting(kind: string): Promise<void> {
  const path = join(emptyFolder(), 'state.json');
  const child = spawn(process.execPath, ['--input-type=module', '-e', writer, path, kind], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  const lastVersion = 1 + Math.floor(Math.random() * 20);
  let done = 0;
  child.stdout.setEncoding('utf8').on('data', (lines: string) => {
    done = Number(lines.trimEnd().split('\n').at(-1));
    if (done >= lastVersion) child.kill('SIGKILL');
  });
  await once(child, 'close');
  const { version, filler } = JSON.parse(readFileSync(path, 'utf8'));
  assert.equal(filler, String(version % 10).repeat(20_000 + version * 100));
  assert.ok(version >= done, `version ${done} was written, ${version} is there`);
}

for (const kind of ['blocking', 'background']) {
  test(`a ${kind} writer killed at any moment leaves a whole file, never older than its last write`, async () => {
    const kills = Array.from({ length: 120 }, (_, index) => index);
    const worker = async () => {
      while (kills.pop() !== undefined) await killWhileWriting(kind);
    };
    await Promise.all(Array.from({ length: 6 }, worker));
  });
}

test('a write that fails leaves the old file and nothing else', async () => {
  const folder = emptyFolder();
  const path = join(folder, 'taken');
  mkdirSync(join(path, 'by a folder'), { recursive: true });
  assert.throws(() => writeFileAtomicSync(path, 'new'));
  await assert.rejects(writeFileAtomic(path, 'new'));
  assert.deepEqual(readdirSync(folder), ['taken']);
});

test('a superseded write is dropped in silence', async () => {
  const folder = emptyFolder();
  const path = join(folder, 'state.json');
  writeFileSync(path, 'newer');
  await writeFileAtomic(path, 'older', {}, () => false);
  assert.equal(readFileSync(path, 'utf8'), 'newer');
  assert.deepEqual(readdirSync(folder), ['state.json']);
});

test('files are for their owner only, in folders that are made as needed', { skip: process.platform === 'win32' }, () => {
  const path = join(emptyFolder(), 'new', 'folder', 'state.json');
  writeFileAtomicSync(path, 'secret');
  assert.equal(statSync(path).mode & 0o777, 0o600);
  writeFileAtomicSync(path, 'shared', 0o644);
  assert.equal(statSync(path).mode & 0o777, 0o644);
  assert.ok(!existsSync(`${path}.tmp`));
});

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
