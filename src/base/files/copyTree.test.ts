import assert from 'node:assert/strict';
import {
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
import { whileSystemRefuses } from '../testing/refusingSystem.ts';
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

test('a link is no way around that', () => {
  const { source } = tree();
  const link = join(source, '..', 'way');
  symlinkSync(source, link, 'junction');
  assert.throws(() => copyTreeSync(source, join(link, 'backup')), { code: 'COPY_INTO_ITSELF' });
  assert.throws(() => copyTreeSync(join(link, 'sub'), join(source, 'sub', 'backup')), { code: 'COPY_INTO_ITSELF' });
  assert.deepEqual(readdirSync(source).sort(), ['a.txt', 'link', 'sub']);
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

function oldAndNew() {
  const folder = emptyFolder();
  const [source, target] = [join(folder, 'new'), join(folder, 'ledger.db')];
  writeFileSync(source, 'new');
  writeFileSync(target, 'old');
  const policy = { ...fsRetryPolicy, active: true, delaysMs: [1], sleep: () => {} };
  return { folder, source, target, copy: () => copyFileResilient(source, target, folder, newRetryBudget(policy)) };
}

test('a full disk costs nobody the old file', () => {
  const { folder, target, copy } = oldAndNew();
  whileSystemRefuses({ call: 'copyFileSync', code: 'ENOSPC' }, () => assert.throws(copy, { code: 'ENOSPC' }));
  assert.equal(readFileSync(target, 'utf8'), 'old');
  assert.deepEqual(readdirSync(folder).sort(), ['ledger.db', 'new']);
});

const inUse = (when: (from: string, to: string) => boolean) => ({ call: 'renameSync', code: 'EBUSY', when }) as const;

test('a target in use makes room for the new file, or stays as it was and is named', () => {
  const { folder, target, copy } = oldAndNew();
  // A file in use can be renamed but not replaced.
  whileSystemRefuses(
    inUse((_from, to) => to === target && existsSync(target)),
    copy,
  );
  assert.equal(readFileSync(target, 'utf8'), 'new');

  writeFileSync(target, 'old');
  whileSystemRefuses(
    inUse((from, to) => [from, to].includes(target)),
    () => assert.throws(copy, (error) => isFileLockedError(error) && error.message.includes('ledger.db')),
  );
  assert.equal(readFileSync(target, 'utf8'), 'old');
  assert.deepEqual(readdirSync(folder).sort(), ['ledger.db', 'new']);
});

test('the old file comes back under its name, or people learn where it lies', () => {
  const { folder, target, copy } = oldAndNew();
  const isComingBack = (from: string) => from.includes('.qv-old-');
  let refusals = 0;
  whileSystemRefuses(
    inUse((from, to) => to === target && (!isComingBack(from) || ++refusals === 1)),
    () => assert.throws(copy, isFileLockedError),
  );
  assert.equal(readFileSync(target, 'utf8'), 'old');

  whileSystemRefuses(
    inUse((_from, to) => to === target),
    () => {
      assert.throws(copy, ({ code, message }) => {
        const aside = readdirSync(folder).find(isComingBack) ?? '';
        assert.equal(readFileSync(join(folder, aside), 'utf8'), 'old');
        return code === 'FILE_LEFT_ASIDE' && message.includes(aside);
      });
    },
  );
});
