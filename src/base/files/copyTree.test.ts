import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import {
  copyFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { copyFileResilient, copyTreeSync } from './copyTree.ts';
import { fsRetryPolicy, isFileLockedError, newRetryBudget, retryOnLock } from './lockRetry.ts';

const emptyFolder = () => mkdtempSync(join(tmpdir(), 'copy-'));

function tree() {
  const folder = emptyFolder();
  const source = join(folder, 'source');
  mkdirSync(join(source, 'sub', 'deep'), { recursive: true });
  writeFileSync(join(source, 'a.txt'), 'a');
  writeFileSync(join(source, 'sub', 'deep', 'b.txt'), 'b');
  symlinkSync('sub', join(source, 'link'));
  return { source, target: join(folder, 'target') };
}

test('a tree is merged into the target, links as links', () => {
  const { source, target } = tree();
  mkdirSync(target);
  writeFileSync(join(target, 'kept.txt'), 'kept');
  copyTreeSync(source, target, { filter: (from) => !from.endsWith('a.txt') });
  assert.deepEqual(readdirSync(target).sort(), ['kept.txt', 'link', 'sub']);
  assert.equal(readFileSync(join(target, 'sub', 'deep', 'b.txt'), 'utf8'), 'b');
  assert.equal(readlinkSync(join(target, 'link')), 'sub');
});

test('existing files are replaced, kept or refused', () => {
  const { source, target } = tree();
  mkdirSync(target);
  const file = join(target, 'a.txt');
  writeFileSync(file, 'old');
  assert.throws(() => copyTreeSync(source, target, { force: false, errorOnExist: true }), { code: 'ERR_FS_CP_EEXIST' });
  copyTreeSync(source, target, { force: false });
  assert.equal(readFileSync(file, 'utf8'), 'old');
  copyTreeSync(source, target);
  assert.equal(readFileSync(file, 'utf8'), 'a');
});

test('a folder is not copied into itself, unless that part is left out', () => {
  const { source } = tree();
  const backup = join(source, 'sub', 'backup');
  assert.throws(() => copyTreeSync(source, backup), { code: 'COPY_INTO_ITSELF' });
  assert.ok(!existsSync(backup));
  copyTreeSync(source, backup, { filter: (from) => from !== backup });
  assert.deepEqual(readdirSync(backup).sort(), ['a.txt', 'link', 'sub']);
});

test('what vanishes during the copy is left out, a missing source is an error', () => {
  const { source, target } = tree();
  const filter = (from: string) => {
    if (from.endsWith('a.txt')) rmSync(from);
    return true;
  };
  copyTreeSync(source, target, { filter });
  assert.deepEqual(readdirSync(target).sort(), ['link', 'sub']);
  assert.throws(() => copyTreeSync(join(source, 'missing'), target), { code: 'ENOENT' });
});

test('lock errors are retried until the shared budget is spent', () => {
  const waits: number[] = [];
  const budget = newRetryBudget({ ...fsRetryPolicy, active: true, sleep: (milliseconds) => waits.push(milliseconds) });
  const locked = () => {
    throw Object.assign(new Error('in use'), { code: 'EBUSY' });
  };
  for (let file = 0; file < 3; file++) assert.throws(() => retryOnLock(locked, { budget }), { code: 'EBUSY' });
  assert.deepEqual(waits.slice(0, 9), [50, 100, 150, 250, 400, 600, 850, 1000, 1000]);
  assert.ok(budget.spentMs <= 4500);
});

// Linux refuses to write into a running program, much as Windows does for any open file.
test('a target in use is replaced, or left as it was and named', { skip: process.platform !== 'linux' }, async () => {
  const folder = emptyFolder();
  const [source, target] = [join(folder, 'new'), join(folder, 'program')];
  const running: ReturnType<typeof spawn>[] = [];
  const runProgram = async () => {
    copyFileSync('/bin/sleep', target);
    const program = spawn(target, ['60'], { stdio: 'ignore' });
    running.push(program);
    await once(program, 'spawn');
  };
  const policy = { ...fsRetryPolicy, active: true, delaysMs: [1], sleep: () => {} };
  try {
    await runProgram();
    writeFileSync(source, 'new');
    copyFileResilient(source, target, folder, newRetryBudget(policy));
    assert.equal(readFileSync(target, 'utf8'), 'new');

    await runProgram();
    const noRetries = newRetryBudget({ ...policy, delaysMs: [] });
    assert.throws(
      () => copyFileResilient(source, target, folder, noRetries),
      (error) => isFileLockedError(error) && error.message.includes('program') && error.code === 'ETXTBSY',
    );

    const sourceVanishes = { ...policy, sleep: () => rmSync(source) };
    assert.throws(() => copyFileResilient(source, target, folder, newRetryBudget(sourceVanishes)), { code: 'ENOENT' });
    assert.deepEqual(readFileSync(target), readFileSync('/bin/sleep'));
    assert.deepEqual(readdirSync(folder), ['program']);
  } finally {
    for (const program of running) program.kill('SIGKILL');
  }
});
