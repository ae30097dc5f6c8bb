/*
 * Checks saved prompts against real files, each test in a temporary folder of its own. Every call
 * of `open` builds a new store over the same folder, so what one instance wrote has to be read
 * back by the next.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { PromptFavorites } from './favorites.ts';

function openFavorites() {
  const folder = mkdtempSync(join(tmpdir(), 'favorites-'));
  const scope = { accountPath: (...parts: string[]) => join(folder, ...parts) };
  return { open: () => new PromptFavorites(scope), file: join(folder, 'prompt-favorites.json') };
}

// Each step opens the store anew, which stands for the restart.
test('a saved prompt is cut to size, counted when used, and survives a restart', () => {
  const { open } = openFavorites();
  const { item } = open().add({ name: ` ${'n'.repeat(90)}`, prompt: 'p'.repeat(5000), category: ' ', kind: 'song' });
  assert.deepEqual([item.name.length, item.prompt.length, item.category, item.kind], [80, 4000, '日常', 'prompt']);
  assert.match(item.id, /^fav_[\da-z]+_[\da-z]{4}$/);
  open().markUsed(item.id);
  assert.equal(open().all().favorites[0]?.useCount, 1);
  assert.deepEqual(open().remove(item.id).favorites, []);
});

// An unknown id must not even create the file. Then 101 prompts, "0" to "100", are added, and "0"
// drops out.
test('the oldest of too many goes; an unknown one changes nothing', () => {
  const { open, file } = openFavorites();
  const favorites = open();
  assert.deepEqual([favorites.remove('x'), favorites.markUsed('x')], [{ favorites: [] }, { favorites: [] }]);
  assert.equal(existsSync(file), false);
  for (let at = 0; at <= 100; at++) favorites.add({ name: `${at}`, prompt: 'p' });
  const names = favorites.all().favorites.map(({ name }) => name);
  assert.deepEqual([names.length, names[0], names.at(-1)], [100, '100', '1']);
});
