/*
 * Writes three configuration files to a temporary folder and checks both the merged result and the
 * origin kept for each value.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { loadConfigTracked } from './layers.ts';

test('later files stand above earlier ones, and each value knows where it came from', () => {
  const configDir = mkdtempSync(join(tmpdir(), 'config-'));
  for (const folder of ['modes', 'dist']) mkdirSync(join(configDir, folder));
  const write = (name: string, content: unknown) => writeFileSync(join(configDir, name), JSON.stringify(content));
  // The escaped dollar signs keep the variables as text in the file. "HOMEX" isn't among the
  // variables given and stays as written.
  write('default.json', { home: `\${HOME}/\${HOMEX}`, brain: { model: 'a', limits: 'none' }, list: [1, 2] });
  write('modes/offline.json', { brain: { limits: { turns: 3, tools: {} } }, list: [3] });
  write('dist/acme.json', { brain: { model: null, limits: { turns: 4 } } });
  const { config, origins } = loadConfigTracked({
    configDir,
    edition: 'offline',
    distName: 'acme',
    pathVars: { HOME: '/ann' },
  });
  const limits = { turns: 4, tools: {} };
  assert.deepEqual(config, { home: `/ann/\${HOMEX}`, brain: { model: null, limits }, list: [3] });
  // The mode's record replaces the text "none", so the origin of "brain.limits" itself is
  // forgotten. The empty "tools" has an entry because nothing below it could carry one.
  assert.deepEqual(Object.fromEntries(origins), {
    home: 'default',
    'brain.model': 'dist',
    'brain.limits.turns': 'dist',
    'brain.limits.tools': 'mode',
    list: 'mode',
  });
  assert.deepEqual(loadConfigTracked({ configDir, edition: 'none' }).config.list, [1, 2]);
});
