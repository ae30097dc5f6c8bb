/*
 * Runs the copying of runtime files on real temporary folders, and checks how failures turn into
 * the reasons that people are told. The first two tests build a fresh runtime and a damaged one in
 * use, let the copy or the whole restore run between them, and judge by the result given back or
 * by what then lies on disk. The two tables at the end need no files: each row becomes a test of
 * its own that feeds one failure to a mapping function.
 */
import assert from 'node:assert/strict';
import {
  chmodSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  readlinkSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { silentLog } from '../../base/log/log.ts';
import { RuntimeFailure } from '../provisioning/runtime/failures.ts';
import { finalReason, restoreFailureReason } from './reasons.ts';
import { copyMissingRuntimeFiles, restoreRuntime } from './restore.ts';

/**
 * Keys are paths relative to the new folder. The parent is made before each file, so 'a/missing'
 * needs no entry for 'a'.
 */
function folderWith(files: Readonly<Record<string, string>>): string {
  const folder = mkdtempSync(join(tmpdir(), 'runtime-'));
  for (const [path, content] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, path)), { recursive: true });
    writeFileSync(join(folder, path), content);
  }
  return folder;
}

test('whatever is missing or damaged comes back, and nothing of this installation alone is overwritten', async () => {
  // Six of these are copied, counting the links added below: missing, longer, same-size, folder,
  // program and link. 'same' is equal, 'taken' is occupied, and the last three names are skipped
  // by the walk.
  const fresh = folderWith({
    same: 'same',
    'a/missing': 'new',
    'a/longer': 'longer',
    'a/same-size': 'new',
    'a/folder': 'new',
    'a/program': 'program',
    'verification.json': 'new',
    '.verification-1.tmp': '',
    'a/__pycache__/x': '',
  });
  symlinkSync('missing', join(fresh, 'a', 'link'));
  symlinkSync('missing', join(fresh, 'a', 'taken'));
  // 'old' and 'new' have the same length, so only the digest tells them apart. 'a/folder/x' makes
  // a folder where the fresh runtime has a file.
  const current = folderWith({
    same: 'same',
    'a/longer': 'long',
    'a/same-size': 'old',
    'a/folder/x': 'in the place of a file',
    'a/taken': 'mine',
    'a/program': 'program',
    'verification.json': 'old',
  });
  // The content is equal on both sides, so the mode alone has to cause this copy.
  chmodSync(join(fresh, 'a', 'program'), 0o755);
  const { signal } = new AbortController();
  assert.deepEqual(await copyMissingRuntimeFiles(fresh, current, signal), { copied: 6, failed: [] });
  const paths = ['a/missing', 'a/longer', 'a/same-size', 'a/folder', 'a/taken', 'verification.json'];
  const holds = paths.map((path) => readFileSync(join(current, path), 'utf8'));
  assert.deepEqual(holds, ['new', 'longer', 'new', 'new', 'mine', 'old']);
  assert.equal(statSync(join(current, 'a', 'program')).mode & 0o777, 0o755);
  // The link's text is taken over as it is, so it stays relative to its own folder.
  assert.equal(readlinkSync(join(current, 'a', 'link')), 'missing');
  const left = ['.verification-1.tmp', 'a/__pycache__'].filter((path) =>
    lstatSync(join(current, path), { throwIfNoEntry: false }),
  );
  assert.deepEqual(left, []);
});

test('what can’t be put into its place waits for the next start, and the rest is there', async () => {
  // 'a/b' can't be created below a file. That failure is collected, the walk goes on to 'c', and
  // one failed path is enough to ask for a restart although refreshEngine gives true.
  const fresh = folderWith({ 'a/b': 'x', c: 'x' });
  const current = folderWith({ a: 'a file where a folder has to be' });
  const restored = restoreRuntime(
    {
      installer: () => ({ canReinstall: () => true, reinstallForRepair: async () => fresh }),
      runtimeInUse: () => current,
      refreshEngine: () => true,
      log: silentLog,
    },
    () => {},
    new AbortController().signal,
  );
  assert.deepEqual(await restored, { restartRequired: true });
});

// The first row says "no space left" and is still told as network, because the kind of a
// RuntimeFailure is settled before the text is searched. The last row matches no pattern and falls
// through to damaged.
for (const [error, reason] of [
  [new Error('x', { cause: new RuntimeFailure('integrity', 'no space left') }), 'network'],
  [Object.assign(new Error('write'), { code: 'ENOSPC' }), 'disk'],
  [new Error('EBUSY: resource busy'), 'permission'],
  [new Error('The CDN answered HTTP 404'), 'network'],
  [new Error('unexpected end of archive'), 'damaged'],
] as const) {
  test(`a restore that fails with "${error.message}" is a matter of: ${reason}`, () => {
    assert.equal(restoreFailureReason(error), reason);
  });
}

// Damaged files outweigh a block but not a lack of permission, and a probe error can override the
// cause: a crash with EFTYPE counts as blocked.
for (const [cause, files, probeError, reason] of [
  ['blocked', 'damaged', '', 'damaged'],
  ['crash', 'intact', 'spawn EFTYPE', 'blocked'],
  ['crash', 'intact', 'not enough space', 'disk'],
  ['permission', 'damaged', '', 'permission'],
  ['conflict', 'intact', 'exit code 1', 'persistent'],
] as const) {
  test(`when nothing helped: ${cause}, ${files} files, "${probeError}" is told as ${reason}`, () => {
    assert.equal(finalReason(cause, files, probeError), reason);
  });
}
