/*
 * Checks the palette by what people type and choose, and its requests by way of the registry. Each
 * test has a palette of its own, because the history of chosen commands lives in it and would
 * change the order elsewhere.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openRegistry } from '../../bridge/testing/askAsPage.ts';
import { CommandPalette } from './commandPalette.ts';
import { registerCommandPalette } from './register.ts';

test('people find a place by its name, by what else they call it, and in any language', () => {
  const palette = new CommandPalette();
  // In turn: the name, another word for it, capitals, Arabic, and a piece of the address, which
  // serves as the id.
  for (const query of ['AI 模型', '大模型', 'MODELS', 'النماذج', 'section=ai-mod']) {
    assert.ok(
      palette.search(query).some(({ action }) => action === '/settings?section=ai-models'),
      query,
    );
  }
  assert.ok(palette.search('').length <= 10);
  assert.deepEqual(palette.search('nothing is called so'), []);
});

test('what was chosen before comes first; a command may be replaced', () => {
  const palette = new CommandPalette();
  for (const id of ['one', 'two']) palette.register({ id, label: `Zeppelin ${id}`, action: `/${id}` });
  const found = () => palette.search('zeppelin').map(({ label }) => label);
  assert.deepEqual(found(), ['Zeppelin one', 'Zeppelin two']);
  assert.equal(palette.execute('two'), '/two');
  // An unknown id gives nothing and must not enter the history, as the next check shows.
  assert.equal(palette.execute('three'), undefined);
  assert.deepEqual(found(), ['Zeppelin two', 'Zeppelin one']);
  // The history holds ids, so the replaced command keeps its place in front under its new label.
  palette.register({ id: 'two', label: 'Zeppelin 2', action: '/two' });
  assert.deepEqual(found(), ['Zeppelin 2', 'Zeppelin one']);
});

test('a distribution may come without it', async () => {
  const { registry, ask } = openRegistry({ isModuleEnabled: (name) => name !== 'command-palette' });
  registerCommandPalette(registry, new CommandPalette());
  await assert.rejects(ask('COMMAND_SEARCH', 'x'), { code: 'MODULE_DISABLED' });
});
