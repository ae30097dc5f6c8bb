/*
 * Makes real loading errors from broken files in a temporary folder and checks which of them
 * tellsOfDamagedCode takes for damage.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { tellsOfDamagedCode } from './damagedCode.ts';

/**
 * The pattern for missing modules looks for dist/agent or dist/packages in a path, so the folder
 * must end like this.
 */
const folder = join(mkdtempSync(join(tmpdir(), 'damaged-')), 'dist', 'agent');
mkdirSync(folder, { recursive: true });
writeFileSync(join(folder, 'zeros.cjs'), Buffer.alloc(1000));
writeFileSync(join(folder, 'cut-off.cjs'), 'module.exports = {');
// This file loads; its SyntaxError comes from JSON.parse at run time, so the first stack frame
// isn't one of Node's module loader.
writeFileSync(join(folder, 'whole.cjs'), 'JSON.parse("{")');
writeFileSync(join(folder, 'main.cjs'), 'module.exports = (name) => require(name);');
const load: (name: string) => unknown = createRequire(import.meta.url)(join(folder, 'main.cjs'));

for (const [name, isDamaged] of [
  ['../packages/missing.cjs', true],
  ['./zeros.cjs', true],
  ['./cut-off.cjs', true],
  ['./whole.cjs', false],
] as const) {
  test(`code that fails with "${name}" is ${isDamaged ? '' : 'not '}damaged`, () => {
    assert.throws(
      () => load(name),
      ({ stack }: Error) => tellsOfDamagedCode(`${stack}`) === isDamaged,
    );
  });
}

test('a program of the user’s that lacks a module is no damage', () => {
  const said = "Error: Cannot find module 'express'\nRequire stack:\n- /home/ann/shop/server.js\n    at Module._load";
  assert.equal(tellsOfDamagedCode(said), false);
});
