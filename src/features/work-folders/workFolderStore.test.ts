/*
 * Tests the store of work folders against a real file in a temporary directory, one for each desk.
 * Most tests go through the store's own methods and then ask it, or a second store over the same
 * file, what it holds. Others write the file by hand first, to see how the store deals with
 * damage, with a place it can't write to, and with the reserved folder of super tasks. Accounts
 * differ only in the directory where the file lies, so switching one changes which list the same
 * store reads.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { silentLog } from '../../base/log/log.ts';
import { SUPER_TASK_FOLDER_ID } from '../../bridge/vocabulary/workFolders.ts';
import { WorkFolderStore } from './workFolderStore.ts';

function newDesk() {
  const home = mkdtempSync(join(tmpdir(), 'folders-'));
  // Each reading of the clock is a second later than the one before: 1000, 2000 and so on. Without
  // this, two quick calls could have the same time, and the order by last use would be left to
  // chance.
  let time = 0;
  let account = 'ann';
  // The account is read on each call, so a store that is already open follows a switch.
  const scope = { accountPath: (...names: string[]) => join(home, account, ...names) };
  // Every call makes a store with an empty memory over the same file, which shows what was really
  // saved.
  const open = () => new WorkFolderStore({ scope, log: silentLog, now: () => ++time * 1000 });
  const folder = (name: string) => {
    mkdirSync(join(home, name), { recursive: true });
    return join(home, name);
  };
  const switchTo = (key: string) => {
    account = key;
  };
  return { store: open(), open, folder, file: () => scope.accountPath('work-folders.json'), switchTo };
}

test('the same directory is one folder, last used first, for this account only', async () => {
  const { store, open, folder, switchTo } = newDesk();
  const { id } = await store.add({ path: folder('offers') });
  await store.add({ path: folder('books'), name: ' Books ' });
  // The second add of this directory makes no new folder: the id stays, the name changes, and the
  // folder moves ahead of Books.
  await store.add({ path: folder('offers'), name: 'Our offers' });
  const names = async (of: WorkFolderStore) => (await of.list()).map(({ name }) => name);
  assert.deepEqual(await names(store), ['Our offers', 'Books']);
  assert.equal((await store.get(id))?.name, 'Our offers');
  assert.deepEqual(await names(open()), ['Our offers', 'Books']);
  switchTo('ben');
  assert.deepEqual(await names(store), []);
});

test('new chats begin in the chosen folder until it leaves the list; its files stay', async () => {
  const { store, folder } = newDesk();
  const path = folder('offers');
  const { id } = await store.add({ path });
  await store.setActive(id);
  // An unknown id is no error and leaves the chosen folder as it was.
  await store.setActive('unknown');
  assert.equal((await store.getActive())?.id, id);
  await store.remove(id);
  assert.equal(await store.getActive(), undefined);
  assert.ok(existsSync(path));
});

test('a chat finds its folder again when somebody deleted it, or else the one of new chats', async () => {
  const { store, folder } = newDesk();
  const path = folder('offers');
  const { id } = await store.add({ path });
  rmSync(path, { recursive: true });
  // Resolving makes the missing directory again, which the next line confirms on disk.
  assert.equal(await store.resolvePath(id), path);
  assert.ok(existsSync(path));
  // No folder is active yet, so there is nothing to fall back on. After setActive the same unknown
  // id leads to the active folder.
  assert.equal(await store.resolvePath('gone'), undefined);
  await store.setActive(id);
  assert.equal(await store.resolvePath('gone'), path);
});

test('a folder moves only to a directory that no other one has', async () => {
  const { store, folder } = newDesk();
  const { id } = await store.add({ path: folder('offers') });
  const books = await store.add({ path: folder('books') });
  const file = join(folder('books'), 'file.txt');
  writeFileSync(file, '');
  // A relative path and a file are no valid directories. The third is the directory of Books with
  // a slash at its end, which must still be recognised as the same.
  for (const [path, refusal] of [
    ['offers', /有效的本地目录/],
    [file, /有效的本地目录/],
    [`${books.path}/`, /已绑定其它工作空间/],
  ] as const) {
    await assert.rejects(store.rebind(id, path), refusal);
  }
  assert.equal((await store.rebind(id, folder('moved'))).path, folder('moved'));
});

test('a damaged list is kept as it is, and the error names it', async () => {
  const { store, folder, file } = newDesk();
  const path = folder('offers');
  await store.add({ path });
  const whole = readFileSync(file(), 'utf8');
  const { open, ...other } = newDesk();
  mkdirSync(join(other.file(), '..'));
  // Cutting off the last four characters leaves JSON that can't be parsed. The add must fail and
  // leave these bytes alone, since writing a new list would lose what could still be rescued.
  writeFileSync(other.file(), whole.slice(0, -4));
  await assert.rejects(other.store.add({ path }), (error: Error) => error.message.includes(other.file()));
  assert.equal(readFileSync(other.file(), 'utf8'), whole.slice(0, -4));
  // This parses well but has an entry that is no folder, and it must be refused just the same.
  writeFileSync(other.file(), '{"version":1,"folders":[null]}');
  await assert.rejects(other.store.add({ path }), { code: 'WORK_FOLDERS_UNREADABLE' });
  // The same store reads the mended file, so its earlier failure wasn't kept and no restart is
  // needed.
  writeFileSync(other.file(), whole);
  assert.equal((await other.store.list()).length, 1);
});

test("what can't be saved isn't remembered", async () => {
  const { store, folder, file } = newDesk();
  mkdirSync(join(file(), '..'));
  // Listing comes before the obstacle, so the store's first read finds no file rather than a
  // directory.
  await store.list();
  // Puts a directory, and one inside it, where the file should be, so that saving fails.
  mkdirSync(join(file(), 'in the way'), { recursive: true });
  await assert.rejects(store.add({ path: folder('offers') }));
  assert.deepEqual(await store.list(), []);
});

test('the folder of super tasks is nobody else’s', async () => {
  const { store, folder, file } = newDesk();
  const path = folder('super');
  mkdirSync(join(file(), '..'));
  // Written by hand, because add refuses this folder.
  const folders = [{ id: SUPER_TASK_FOLDER_ID, name: '', path, createdAt: '', lastUsedAt: '' }];
  writeFileSync(file(), JSON.stringify({ version: 1, folders, activeId: SUPER_TASK_FOLDER_ID }));
  // The file holds the folder and even names it as active, yet neither answer shows it. Only
  // superTaskDirectory gives its path.
  assert.deepEqual([await store.list(), await store.getActive()], [[], undefined]);
  assert.equal(await store.superTaskDirectory(), path);
  // The first is refused for its path alone, the others for the id.
  for (const forbidden of [
    () => store.add({ path }),
    () => store.rename(SUPER_TASK_FOLDER_ID, 'x'),
    () => store.remove(SUPER_TASK_FOLDER_ID),
    () => store.setActive(SUPER_TASK_FOLDER_ID),
  ]) {
    await assert.rejects(forbidden, { code: 'SUPER_TASK_FOLDER' });
  }
});
