/*
 * Switches a login item on and off in a temporary configuration folder and checks the entry
 * written for Linux desktops.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { loginItem } from './loginItem.ts';

test('the application starts with the user’s session until told otherwise', {
  skip: process.platform !== 'linux',
}, async () => {
  const folder = mkdtempSync(join(tmpdir(), 'login-'));
  process.env.XDG_CONFIG_HOME = folder;
  const item = { name: 'Blue Bird', command: ['/opt/a b/app', '--cost=$5', '50%', 'c\\d'] } as const;
  assert.equal(await loginItem(item), false);
  assert.equal(await loginItem(item, true), true);
  const entry = readFileSync(join(folder, 'autostart', 'Blue-Bird.desktop'), 'utf8');
  // The dollar's backslash is doubled to two; the backslash in "c\d" is escaped, then doubled,
  // making four. The percent sign is doubled, too.
  assert.match(entry, /^Exec="\/opt\/a b\/app" "--cost=\\\\\$5" "50%%" "c\\\\\\\\d"$/m);
  assert.equal(await loginItem(item, false), false);
  assert.equal(await loginItem(item), false);
});
