/*
 * Plays the user's part in the commands that open a dialog, with real directories and a real
 * folder store. The desk's pick returns what the test wants chosen, and it can also switch the
 * account or move the folder before it answers, which is how things that happen during an open
 * dialog are brought about. The tests then compare the command's answer with what the store lists
 * and what lies on disk, so that a refusal is also shown to have left no trace.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { test } from 'node:test';
import { silentLog } from '../../base/log/log.ts';
import { type ChoosingNeeds, createFolder, importFiles, pickFolder, rebindFolder } from './choosing.ts';
import { WorkFolderStore } from './workFolderStore.ts';

/** `pick` stands in for the user. */
function newDesk(pick: () => readonly string[] = () => []) {
  const home = mkdtempSync(join(tmpdir(), 'folders-'));
  // Here accountPath ignores the account, so the list is the same file before and after a switch.
  // That lets a test look at the list afterwards and see that nothing was added or moved.
  const scope = { accountPath: (...names: string[]) => join(home, ...names), getActiveAccountKey: () => account };
  let account = 'ann';
  const workFolders = new WorkFolderStore({ scope, log: silentLog });
  const needs = { workFolders, scope, log: silentLog, pick: async () => pick() };
  const write = (path: string, content: string) => {
    // Joining '..' to a file's path gives its directory, so 'one/report.txt' makes 'one' first.
    mkdirSync(join(home, path, '..'), { recursive: true });
    writeFileSync(join(home, path), content);
    return join(home, path);
  };
  const switchAccount = () => {
    account = 'ben';
  };
  return { home, workFolders, needs, write, switchAccount };
}

test('a chosen folder is where new chats begin, unless it is for one chat', async () => {
  const { home, needs, workFolders } = newDesk(() => [home]);
  // The folder is registered, yet none is active afterwards: only an explicit false has this
  // effect, as the call with no options shows.
  assert.partialDeepStrictEqual(await pickFolder(needs, { setActive: false }), { ok: true, folder: { path: home } });
  assert.equal(await workFolders.getActive(), undefined);
  await pickFolder(needs, {});
  assert.equal((await workFolders.getActive())?.path, home);
  assert.deepEqual(await pickFolder({ ...needs, pick: async () => [] }, {}), { ok: false, canceled: true });
});

// Separators and colons become underscores first, then leading dots go. So '../up' turns into
// '.._up' and then '_up', while '...' leaves nothing and falls back to 'workspace'.
for (const [name, directory] of [
  ['Offers 2026', 'Offers 2026'],
  ['a/b:c', 'a_b_c'],
  ['...', 'workspace'],
  ['../up', '_up'],
] as const) {
  test(`a new folder named ${name} is made as ${directory}`, async () => {
    const { home, needs } = newDesk(() => [home]);
    const answer = await createFolder(needs, { name });
    assert.ok(answer.ok);
    // The list shows the name as it was typed; only the directory has the changed one.
    assert.equal(answer.folder.name, name);
    assert.equal(answer.folder.path, join(home, directory));
  });
}

test('files are copied, never over others', async () => {
  // The function may name first and second before they exist, because it runs only when
  // importFiles asks.
  const { needs, workFolders, write, home } = newDesk(() => [first, second, home]);
  const first = write('one/report.txt', 'first');
  const second = write('two/report.txt', 'second');
  const { id, path } = await workFolders.add({ path: join(write('offers/old.txt', ''), '..') });
  // The first report is copied, the second meets it under the same name, and home is a directory.
  // One failure is enough for ok to be false, though a file was imported.
  assert.deepEqual(await importFiles(needs, { id }), {
    ok: false,
    imported: [join(path, 'report.txt')],
    failed: [
      { name: 'report.txt', message: '同名文件已存在，未覆盖' },
      { name: basename(home), message: '请选择文件' },
    ],
  });
  assert.equal(readFileSync(join(path, 'report.txt'), 'utf8'), 'first');
});

for (const [what, ask] of [
  ['an existing folder', (needs, _id) => pickFolder(needs, {})],
  ['a place for a new one', (needs, _id) => createFolder(needs, { name: 'new' })],
  ['another place for one', (needs, id) => rebindFolder(needs, { id })],
] as const satisfies readonly (readonly [string, (needs: ChoosingNeeds, id: string) => Promise<unknown>])[]) {
  test(`${what} counts for nothing when it was chosen before an account switch`, async () => {
    // The switch happens inside pick, after the command noted the account and before it gets the
    // path.
    const { home, needs, workFolders, switchAccount } = newDesk(() => {
      switchAccount();
      return [home];
    });
    const folder = await workFolders.add({ path: join(home, 'offers') });
    assert.deepEqual(await ask(needs, folder.id), { ok: false, message: '账号已切换，请重新选择目录' });
    assert.deepEqual(await workFolders.list(), [folder]);
  });
}

test('files count for nothing when they were chosen for another account, or before the folder moved', async () => {
  const { home, needs, workFolders, write, switchAccount } = newDesk(() => [report]);
  const report = write('report.txt', '');
  const { id } = await workFolders.add({ path: join(write('offers/old.txt', ''), '..') });
  // Gives needs whose dialog lets something happen first and only then answers with the report.
  const whileAsked = (happens: () => unknown) => ({
    ...needs,
    pick: async () => {
      await happens();
      return [report];
    },
  });
  const moved = join(write('moved/old.txt', ''), '..');
  // The first round moves the folder with the account unchanged, so the path check refuses. The
  // second switches the account, which is checked before the path.
  for (const [happens, message] of [
    [() => workFolders.rebind(id, moved), '工作空间目录已变化，请重新添加文件'],
    [switchAccount, '账号已切换，请重新添加文件'],
  ] as const) {
    assert.deepEqual(await importFiles(whileAsked(happens), { id }), { ok: false, message });
  }
  assert.deepEqual(readdirSync(join(home, 'offers')), ['old.txt']);
});
