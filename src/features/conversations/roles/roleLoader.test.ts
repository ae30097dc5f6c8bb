/*
 * Checks the loader on real folders: which files become employees and under which id, when the
 * cache is used, and how changes on disk reach those who look employees up. Tests that need it run
 * `followRoles` as the application does, and wait for the loader's own events instead of a fixed
 * time. The last test reads the shipped employees themselves.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { cpSync, mkdirSync, mkdtempSync, renameSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { onRendererEvent } from '../../../base/broadcast.ts';
import { silentLog } from '../../../base/log/log.ts';
import { openDictionaries } from '../../../base/texts/dictionaries.ts';
import { SOLUTION_DICT_LOCALES, tIn } from '../../../base/texts/translate.ts';
import { BUILTIN_ROLES, type RoleSource } from './catalogue.ts';
import { generalAssistant } from './generalAssistant.ts';
import { followRoles, rolePublisher } from './reloadRoles.ts';
import { resolveRoleById } from './resolveRole.ts';
import { RoleLoader } from './roleLoader.ts';

const sourceRoot = join(import.meta.dirname, '..', '..', '..');
/**
 * The shipped files lie beside the source folder, not inside it.
 */
const shipped = { path: join(sourceRoot, '..', 'resources', 'roles', 'bundled'), source: 'bundled' } as const;

function newFolder(files: Readonly<Record<string, string>> = {}): string {
  const folder = mkdtempSync(join(tmpdir(), 'roles-'));
  for (const [name, content] of Object.entries(files)) put(folder, name, content);
  return folder;
}

/**
 * Makes the folders on the way, so a name such as `sales/a.md` is enough.
 */
function put(folder: string, name: string, content: string): void {
  mkdirSync(dirname(join(folder, name)), { recursive: true });
  writeFileSync(join(folder, name), content);
}

/**
 * Always the same version, so that loaders sharing a cache path accept each other's cache.
 */
const open = (folders: readonly { readonly path: string; readonly source: RoleSource }[], cachePath?: string) =>
  new RoleLoader({ directories: folders, ...(cachePath && { cachePath }), watchCustom: true, version: '1' });

// The id is the department and the file name, without repeating a department the name begins with:
// `sales/sales-lead.md` stays `sales-lead`. In `general` the name stands alone. A department in
// the header goes before the folder, so `x/y.md` with `finance` is `finance-y`.
for (const [file, header, source, id, department] of [
  ['sales/lead-finder.md', 'name: A', 'custom', 'sales-lead-finder', 'sales'],
  ['sales/sales-lead.md', 'name: A', 'custom', 'sales-lead', 'sales'],
  ['writer.md', 'name: A', 'custom', 'writer', 'general'],
  ['x/y.md', 'department: finance', 'custom', 'finance-y', 'finance'],
  ['x/y.md', 'department: finance', 'community', undefined, undefined],
  ['integrations/y.md', 'name: A', 'community', undefined, undefined],
  ['x/README.md', 'name: A', 'bundled', undefined, undefined],
  ['.hidden/y.md', 'name: A', 'custom', undefined, undefined],
  ['sales/._lead.md', 'name: A', 'custom', undefined, undefined],
  ['~$lead.md', 'name: A', 'custom', undefined, undefined],
  ['__MACOSX/lead.md', 'name: A', 'custom', undefined, undefined],
] as const) {
  test(`${source} file ${file} with "${header}" is ${id ?? 'no employee'}`, () => {
    const path = newFolder({ [file]: `---\n${header}\n---\nDo.` });
    const [role] = open([{ path, source }]).loadAll();
    assert.deepEqual([role?.id, role?.department], [id, department]);
  });
}

test('an employee written with the editor of Windows keeps the header', () => {
  const path = newFolder({ 'writer.md': '\ufeff---\r\nname: 文案\r\n---\r\nDo.\r\n' });
  assert.deepEqual(
    open([{ path, source: 'custom' }])
      .loadAll()
      .map(({ name }) => name),
    ['文案'],
  );
});

test('a file that did not change is not read again, until the application is another one', () => {
  const path = newFolder({ 'a.md': 'first' });
  const cachePath = join(newFolder(), 'cache.json');
  const folders = [{ path, source: 'custom' }] as const;
  open(folders, cachePath).loadAll();
  const file = join(path, 'a.md');
  const time = new Date(1_700_000_000_000);
  // The time is fixed and the file loaded once more, so that the cache holds exactly this time.
  // The later write gets the same one and looks unchanged.
  utimesSync(file, time, time);
  open(folders, cachePath).loadAll();
  writeFileSync(file, 'second');
  utimesSync(file, time, time);
  const prompt = (loader: RoleLoader) => loader.loadAll()[0]?.systemPrompt;
  // `second` is longer than `first`, so this also shows that a different size alone doesn't cause
  // a new read.
  assert.equal(prompt(open(folders, cachePath)), 'first');
  assert.equal(prompt(new RoleLoader({ directories: folders, cachePath, watchCustom: false, version: '2' })), 'second');
});

test('employees come and go with their files, and the shipped ones return when theirs is no longer replaced', async () => {
  const bundled = newFolder({ 'writer.md': '---\nname: Shipped\n---\n' });
  // Both files carry ids that exist already: one replaces a shipped employee, the other the
  // general assistant.
  const custom = newFolder({ 'writer.md': '---\nname: Own\n---\n', 'general_assistant.md': 'Mine.' });
  const loader = open([
    { path: bundled, source: 'bundled' },
    { path: custom, source: 'custom' },
  ]);
  const engines = new Map<string, string | undefined>();
  const setRoleEngineMapping = (mapping: Iterable<readonly [string, string | undefined]>) => {
    for (const [id, engine] of mapping) engines.set(id, engine);
  };
  const end = followRoles(loader, rolePublisher({ setRoleEngineMapping }));
  const named = (roleId: string) => resolveRoleById({ roleLoader: loader, log: silentLog }, roleId);
  assert.equal(named('writer').name, 'Own');
  assert.equal(named('general_assistant').systemPrompt, 'Mine.');

  const told: string[] = [];
  const unhear = onRendererEvent((channel) => told.push(channel));
  // Listening starts before the file is written, or the event could be missed. The publisher
  // subscribed earlier, in `followRoles`, so it has run by the time the wait is over.
  const updated = once(loader, 'role:updated');
  put(custom, 'new.md', '---\nname: New\nengine: other\n---\n');
  await updated;
  unhear();
  // Exactly one push to the windows for one new file.
  assert.deepEqual(told, ['expert:changed']);
  assert.equal(named('new').name, 'New');
  assert.equal(engines.get('new'), 'other');

  for (const name of ['writer.md', 'general_assistant.md', 'new.md']) {
    // One at a time: each removal is waited for before the next, so that each must bring its own
    // event.
    const removed = once(loader, 'role:removed');
    rmSync(join(custom, name));
    await removed;
  }
  end();
  // The end of watching doesn't take back what was published, so the last state can still be
  // checked.
  assert.equal(named('writer').name, 'Shipped');
  assert.equal(BUILTIN_ROLES[0]?.source, 'bundled');
  assert.equal(named('new').id, 'general_assistant');
});

test('a folder of employees is taken over in one go, and leaves with them', async () => {
  const [custom, elsewhere] = [newFolder(), newFolder({ 'a.md': 'A', 'b.md': 'B' })];
  const loader = open([{ path: custom, source: 'custom' }]);
  let loads = 0;
  // The first load happens in here, before `loadAll` is replaced below, and so isn't counted.
  const end = followRoles(loader, () => {});
  const { loadAll } = loader;
  loader.loadAll = () => {
    loads += 1;
    // Taken off its object, the method needs the loader handed back as `this`.
    return loadAll.call(loader);
  };
  const updated = once(loader, 'role:updated');
  cpSync(elsewhere, join(custom, 'sales'), { recursive: true });
  await updated;
  // Two files, yet a single load: the changes are gathered before the loader acts.
  assert.deepEqual([loads, loader.getAll().length], [1, 2]);
  const removed = once(loader, 'role:removed');
  renameSync(join(custom, 'sales'), join(elsewhere, 'sales'));
  await removed;
  end();
  assert.equal(loader.getAll().length, 0);
});

test('a folder that can’t be made or watched keeps nobody from the other employees', () => {
  // A plain file named `custom` blocks the path where the second folder should be, so it can be
  // neither made nor watched.
  const bundled = newFolder({ 'writer.md': '---\nname: Shipped\n---\n', custom: 'a file in its place' });
  const loader = open([
    { path: bundled, source: 'bundled' },
    { path: join(bundled, 'custom'), source: 'custom' },
  ]);
  // Starts and ends at once; neither may throw.
  followRoles(loader, () => {})();
  assert.equal(loader.getAll().length, 1);
});

test('every shipped employee is complete and known in every language', () => {
  openDictionaries([sourceRoot]);
  const employees = [generalAssistant, ...open([shipped]).loadAll()];
  // Without a lower bound, an empty or misplaced folder would pass, as the loop would have almost
  // nothing to check.
  assert.ok(employees.length >= 9);
  for (const { id, name, description, department, icon, systemPrompt } of employees) {
    assert.ok(name && description && icon && systemPrompt, id);
    for (const text of [name, description, department]) {
      // A translation equal to its key counts as missing, so these texts must differ from the key
      // in every listed language.
      for (const locale of SOLUTION_DICT_LOCALES) assert.notEqual(tIn(locale, text), text, `${id}, ${locale}: ${text}`);
    }
  }
});
