/*
 * Checks that accounts get separate folders and that the older files beside them are shown only to
 * the accounts registered as owners. The tests work on real temporary folders, because the
 * decision depends on what lies in the root and on whether the owners file can be read. That
 * decision is stored at the first look that can see the root, so the order of calls within a test
 * matters.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdirSync, mkdtempSync, renameSync, rmdirSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { createAccountWorkDir } from './workFolder.ts';

/**
 * Sixteen hexadecimal digits are the only form that counts as an account key.
 */
const first = 'a'.repeat(16);
const later = 'b'.repeat(16);

function workFolders() {
  const device = mkdtempSync(join(tmpdir(), 'work-'));
  const root = join(device, 'Quorvane');
  mkdirSync(join(root, 'reports'), { recursive: true });
  const ownersFile = join(device, 'accounts', 'documents-legacy-owners.json');
  // Each call gives a new object over the same root and owners file, so one account's decision
  // reaches the next through that file.
  const as = (key: string | undefined, known: string[] = [], isAway = false) =>
    createAccountWorkDir({
      rootDir: () => (isAway ? join(device, 'elsewhere') : root),
      isRootAway: () => isAway,
      activeKey: () => key,
      accountKeys: () => known,
      ownersFile,
    });
  return { root, ownersFile, as };
}

test('each account works in its own folder, and only the first ones see the older files', () => {
  const { root, as } = workFolders();
  assert.equal(as(undefined).workDir(), root);
  // A key of the wrong form counts as no account; joined to the root, this one would lead out of
  // it.
  assert.equal(as('../x').workDir(), root);

  const old = as(first);
  const own = old.workDir();
  assert.equal(own, join(root, first));
  assert.ok(existsSync(own));
  assert.equal(old.legacyPathFor(own, join(own, 'reports')), join(root, 'reports'));
  assert.equal(old.legacyPathFor(own, join(own, 'missing')), undefined);
  // Refused since `dir` lies outside the account's folder; the next one since `root` isn't that
  // folder.
  assert.equal(old.legacyPathFor(own, join(root, 'reports')), undefined);
  assert.equal(old.legacyPathFor(root, join(root, 'reports')), undefined);

  // Being a known account doesn't help `later`: the first `workDir` call stored `first` as the
  // sole owner, and a stored list is not decided anew.
  const newcomer = as(later, [first, later]);
  assert.equal(newcomer.legacyPathFor(newcomer.workDir(), join(root, later, 'reports')), undefined);
  assert.ok(!newcomer.canSeeLegacyRoot());
  assert.ok(newcomer.canSeeLegacyRoot(first));
});

test('who may see the older files is decided only when they can be seen', () => {
  const { root, as } = workFolders();
  const away = as(first, [], true);
  away.workDir();
  assert.ok(!away.canSeeLegacyRoot());
  // With the root gone its files can't be listed, so again nobody is an owner and nothing is
  // stored. That leaves the decision open for the last look, which finds "reports" and registers
  // `first`.
  renameSync(root, `${root}-elsewhere`);
  assert.ok(!as(first).canSeeLegacyRoot());
  renameSync(`${root}-elsewhere`, root);
  assert.ok(as(first).canSeeLegacyRoot());
});

test('while the list of those who may can not be read, nobody else joins it', () => {
  const { ownersFile, as } = workFolders();
  as(first).workDir();
  renameSync(ownersFile, `${ownersFile}.held`);
  // A folder in the file's place makes reading fail. Were that taken for a missing list, a new one
  // would be made with both known accounts on it.
  mkdirSync(ownersFile);
  const newcomer = as(later, [first, later]);
  assert.ok(!newcomer.canSeeLegacyRoot());
  rmdirSync(ownersFile);
  renameSync(`${ownersFile}.held`, ownersFile);
  // The same object finds the stored list again, so the refusal in between was not kept.
  assert.deepEqual([newcomer.canSeeLegacyRoot(), newcomer.canSeeLegacyRoot(first)], [false, true]);
});

test('a folder that held no files of people belongs to nobody', () => {
  const device = mkdtempSync(join(tmpdir(), 'work-'));
  mkdirSync(join(device, first));
  // Neither this file, compared in lower case, nor the account's folder counts as a file of
  // people, so `first` doesn't become an owner although it is active.
  writeFileSync(join(device, 'Thumbs.db'), '');
  const ownersFile = join(device, 'accounts.json');
  const folders = createAccountWorkDir({
    rootDir: () => device,
    activeKey: () => first,
    accountKeys: () => [],
    ownersFile,
  });
  assert.deepEqual(folders.ensureLegacyOwners().owners, []);
});
