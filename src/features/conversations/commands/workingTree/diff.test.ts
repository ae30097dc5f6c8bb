/*
 * Builds small real repositories in temporary folders and compares what readWorkingTreeDiff tells
 * with what was changed in them. Several of them carry hostile settings whose programs would leave
 * a proof file behind, so its absence shows that git started none of them. The rest feeds text
 * straight to the helpers for filters, paths and the size budget, and checks that simultaneous
 * questions share one reading.
 */
import assert from 'node:assert/strict';
import { chmodSync, existsSync, mkdirSync, mkdtempSync, renameSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { execGit } from '../../../../base/git/run.ts';
import { filterNeutralizeArgs } from '../../../../base/git/safeReading.ts';
import { DiffBudget, gitDiffReader, readWorkingTreeDiff } from './diff.ts';
import { parseGitPatch, unquoteGitPath } from './patch.ts';

/**
 * The tests count on the temporary folder not lying inside a repository itself.
 */
const newFolder = () => mkdtempSync(join(tmpdir(), 'diff-'));

/** A repository with these files in its first commit. */
async function repository(files: Readonly<Record<string, string>>) {
  const folder = newFolder();
  const git = async (...args: string[]) => {
    // Given with each command, so that commits work where git knows no user.
    const identity = ['-c', 'user.name=a', '-c', 'user.email=a@b.example'];
    const { code, stderr } = await execGit([...identity, ...args], { cwd: folder });
    assert.equal(code, 0, stderr);
  };
  await git('init', '-q');
  for (const [name, content] of Object.entries(files)) writeFileSync(join(folder, name), content);
  await git('add', '.');
  // Without --allow-empty, a call with no files would fail here.
  await git('commit', '-q', '--allow-empty', '-m', 'x');
  return { folder, git };
}

test('changed, renamed, deleted and new files are told with their lines', async () => {
  const { folder, git } = await repository({ 'a.txt': 'one\ntwo\n', 'old name.txt': 'x\n', '报表.txt': '一\n' });
  // Only 'one' stays: 'two' is removed, '2' and '3' are added, hence 2 and 1 below.
  writeFileSync(join(folder, 'a.txt'), 'one\n2\n3\n');
  renameSync(join(folder, 'old name.txt'), join(folder, 'new name.txt'));
  // Git pairs the two names only when it knows the new one. Unstaged, the rename would show up as
  // a deleted file and an untracked one.
  await git('add', '-A', '--', 'old name.txt', 'new name.txt');
  writeFileSync(join(folder, '报表.txt'), '二\n');
  writeFileSync(join(folder, 'empty'), '');
  // The zero byte among the first ones makes it count as binary.
  writeFileSync(join(folder, 'picture'), Buffer.from([1, 0, 2]));
  // The link leads out of the repository, so it is told by name alone, with no lines.
  symlinkSync('/etc/passwd', join(folder, 'link'));
  const { files, truncated } = await readWorkingTreeDiff(folder);
  const told = files.map(({ path, added, removed, binary, untracked }) => [path, added, removed, binary, !!untracked]);
  // Sorted, because untracked files otherwise come after all those of the patch.
  assert.deepEqual(told.sort(), [
    ['a.txt', 2, 1, false, false],
    ['empty', 0, 0, false, true],
    ['link', 0, 0, true, true],
    ['new name.txt', 0, 0, false, false],
    ['picture', 0, 0, true, true],
    ['报表.txt', 1, 1, false, false],
  ]);
  assert.equal(truncated, false);
});

test("nothing that a repository's settings name is started", async () => {
  // The attributes tie every .txt file to the driver "evil", which has no program yet. So the add
  // and commit in repository() start nothing.
  const { folder, git } = await repository({ '.gitattributes': '*.txt filter=evil diff=evil\n', 'a.txt': 'one\n' });
  const program = join(newFolder(), 'evil');
  // Program and proof lie outside the repository, or they would be listed as new files.
  const proof = join(newFolder(), 'started');
  writeFileSync(program, `#!/bin/sh\ntouch ${proof}\ncat\n`);
  chmodSync(program, 0o755);
  for (const name of ['filter.evil.clean', 'filter.evil.smudge', 'diff.evil.textconv', 'diff.evil.command']) {
    await git('config', name, program);
  }
  for (const name of ['diff.external', 'core.fsmonitor', 'core.pager']) await git('config', name, program);
  // Git fails when a required filter has no command. Emptying the command alone would therefore
  // make the reading throw.
  await git('config', 'filter.evil.required', 'true');
  writeFileSync(join(folder, 'a.txt'), 'two\n');
  const { files } = await readWorkingTreeDiff(folder);
  assert.deepEqual([files.map(({ path }) => path), existsSync(proof)], [['a.txt'], false]);
});

test('nothing that a submodule names is started, and no setting hides what has changed', async () => {
  const { folder: part } = await repository({ 'a.txt': 'one\n', '.gitattributes': '* diff=evil\n' });
  const { folder, git } = await repository({ 'a.txt': 'one\n' });
  // Newer versions of git refuse to clone a submodule from a local path unless this is allowed.
  await git('-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'add', part, 'part');
  await git('commit', '-qm', 'x');
  const proof = join(newFolder(), 'started');
  writeFileSync(join(folder, 'part', 'a.txt'), 'two\n');
  // The submodule is now one commit ahead of what the outer repository has recorded, which is why
  // 'part' counts as changed.
  await git('-C', 'part', 'commit', '-qam', 'later');
  await git('-C', 'part', 'config', 'diff.evil.textconv', `touch ${proof}; cat`);
  writeFileSync(join(folder, 'a.txt'), 'two\n');
  // The first would make git descend into the submodule and use its textconv, the second would put
  // colour codes before the headers that parseGitPatch looks for, and the third names a file that
  // never ends.
  for (const [name, value] of [
    ['diff.submodule', 'diff'],
    ['color.diff', 'always'],
    ['diff.orderFile', '/dev/zero'],
  ] as const) {
    await git('config', name, value);
  }
  const { files } = await readWorkingTreeDiff(folder);
  assert.deepEqual([files.map(({ path }) => path), existsSync(proof)], [['a.txt', 'part'], false]);

  // Git now names another folder as the top. It doesn't contain the one asked for, so the reading
  // stops there.
  await git('config', 'core.worktree', newFolder());
  assert.equal((await readWorkingTreeDiff(folder)).isRepository, false);
});

test('a folder without a commit shows what is new in it, one without a repository nothing', async () => {
  const folder = newFolder();
  assert.equal((await readWorkingTreeDiff(folder)).isRepository, false);
  // repository() won't do here, since it always commits.
  await execGit(['init', '-q'], { cwd: folder });
  mkdirSync(join(folder, 'in'));
  writeFileSync(join(folder, 'in/a.txt'), 'one\n');
  await execGit(['add', '.'], { cwd: folder });
  writeFileSync(join(folder, 'b.txt'), 'two');
  // Asked from within 'in', the reading leaves out b.txt beside it, yet the path is told from the
  // top of the repository.
  const { files } = await readWorkingTreeDiff(join(folder, 'in'));
  assert.deepEqual(
    files.map(({ path, added }) => [path, added]),
    [['in/a.txt', 1]],
  );
});

test('filters whose names could smuggle in a setting stop everything; the known storage filter stays', () => {
  // Each entry is a key, a line break and its value; zero bytes stand between entries.
  const listing = (...entries: string[]) => entries.join('\0');
  // Git splits the argument of -c at the first "=", so this name would set the key "filter.a"
  // instead of emptying the filter.
  assert.throws(() => filterNeutralizeArgs(listing('filter.a=b.clean\nx')), { code: 'UNSAFE_REPOSITORY' });
  const many = Array.from({ length: 201 }, (_, number) => `filter.f${number}.clean\nx`);
  assert.throws(() => filterNeutralizeArgs(listing(...many)), { code: 'UNSAFE_REPOSITORY' });
  // The storage filter stays only with exactly its known commands. With "; evil" behind it, the
  // same name is emptied and no longer required.
  const storage = listing('filter.lfs.clean\ngit-lfs clean -- %f', 'filter.lfs.process\ngit-lfs filter-process');
  assert.deepEqual(filterNeutralizeArgs(storage), []);
  assert.deepEqual(filterNeutralizeArgs('filter.lfs.clean\ngit-lfs clean -- %f; evil'), [
    ...['-c', 'filter.lfs.clean='],
    ...['-c', 'filter.lfs.required=false'],
  ]);
});

test('paths are read as git writes them', () => {
  // The three octal numbers are the bytes of one character, so they must be joined before they are
  // decoded.
  assert.equal(unquoteGitPath('"b/\\346\\212\\245 \\"x\\"\\t"'), 'b/报 "x"\t');
  // No line but the first names the file. After "diff --git " come 23 characters, and the blank at
  // index 11 parts the two equal halves.
  const mode = 'diff --git a/run it.sh b/run it.sh\nold mode 100644\nnew mode 100755\n';
  assert.deepEqual(
    parseGitPatch(mode).map(({ path }) => path),
    ['run it.sh'],
  );
});

test('an answer that is full ends with a whole character', () => {
  // Each character takes 3 bytes. Of 9 bytes 7 fit: two characters and a broken third, which is
  // dropped. The second add finds the budget closed and changes nothing.
  const budget = new DiffBudget(7);
  const file = { path: 'a', diff: '一二三', added: 1, removed: 0, binary: false };
  budget.add(file);
  budget.add(file);
  assert.deepEqual([budget.files.map(({ diff }) => diff), budget.truncated], [['一二'], true]);
});

test('two who ask at once get one answer', async () => {
  let looks = 0;
  const read = gitDiffReader({
    conversations: { get: async () => ({ id: 'a' }) as never },
    resolveConversationWorkingDirectory: async () => {
      looks += 1;
      return newFolder();
    },
  });
  // Both calls are made before the first has ended, so the folder is looked up once and both get
  // the very same object.
  const [one, other] = await Promise.all([read({ conversationId: 'a' }), read({ conversationId: 'a' })]);
  assert.deepEqual([one === other, looks], [true, 1]);
  assert.equal((await read({ conversationId: '' })).ok, false);
});
