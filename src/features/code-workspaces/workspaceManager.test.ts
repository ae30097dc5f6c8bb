/*
 * Checks the list of projects against real files in a temporary folder. Each test opens a manager
 * there, changes projects and looks at what it returns, tells or keeps. A second manager on the
 * same folder stands for a restart: it shares the file, but nothing held in memory.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, readdirSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { WorkspaceManager } from './workspaceManager.ts';

function openFolder() {
  const folder = mkdtempSync(join(tmpdir(), 'workspaces-'));
  let now = 0;
  // The clock goes up by one at each reading, so no two times are equal and the order of the list
  // is certain.
  const open = () => new WorkspaceManager({ accountPath: (...parts) => join(folder, ...parts) }, () => ++now);
  return { folder, open };
}

test('a project knows what it is made with, and survives a restart with what may change of it', () => {
  const { folder, open } = openFolder();
  for (const name of ['requirements.txt', 'pyproject.toml', 'Dockerfile']) writeFileSync(join(folder, name), '');
  const workspaces = open();
  const told: string[] = [];
  workspaces.on('workspace:updated', ({ name }) => told.push(name));
  const { id, techStack } = workspaces.create({ name: 'Shop', path: folder });
  // Two files point to Python, and the label comes once for each, in the order of the table.
  assert.deepEqual(techStack, ['Python', 'Python', 'Docker']);
  // The cast gets `path` past the type checker; `update` has to drop it at run time.
  workspaces.update(id, { name: 'Store', path: '/elsewhere' } as object);
  assert.deepEqual(told, ['Store']);
  const [kept] = open().list();
  assert.deepEqual([kept?.name, kept?.path, kept?.roleIds], ['Store', folder, ['general_assistant']]);
});

test('the project that was opened last stands first, and is in use until it is deleted', () => {
  const { folder, open } = openFolder();
  const workspaces = open();
  const [first] = ['One', 'Two'].map((name) => workspaces.create({ name, path: folder }));
  const id = first?.id ?? '';
  assert.deepEqual([workspaces.open('nobody'), workspaces.getActive()], [undefined, undefined]);
  workspaces.open(id);
  // The clock gave the projects 1 and 2, the unknown id used up 3, and opening the first gives it
  // 4, so it stands before the second. The new manager has none in use.
  assert.deepEqual([workspaces.list()[0]?.id, workspaces.getActive()?.id, open().getActive()], [id, id, undefined]);
  workspaces.delete(id);
  assert.equal(workspaces.getActive(), undefined);
});

test('a damaged list is set aside', () => {
  const { folder, open } = openFolder();
  mkdirSync(join(folder, 'workspaces'));
  // Cut off in the middle, so it can't be parsed as JSON.
  writeFileSync(join(folder, 'workspaces', 'workspaces.json'), '{"a":');
  assert.deepEqual(open().list(), []);
  assert.equal(
    readdirSync(join(folder, 'workspaces')).some((name) => name.includes('corrupt')),
    true,
  );
});
