/*
 * Tries exchangeFolder on real folders under the system's temporary folder, one test for each row
 * of a table. A folder holds one file of its own name, so the listing of place tells which folder
 * ended up there.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, readdirSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { exchangeFolder } from './exchange.mjs';

for (const [what, folders, remains] of [
  ['a finished folder takes the place of the old one', ['place', 'finished'], 'finished'],
  ['a finished folder takes an empty place', ['finished'], 'finished'],
  ['the old one stays when nothing is finished', ['place'], 'place'],
] as const) {
  test(what, () => {
    const root = mkdtempSync(join(tmpdir(), 'exchange-'));
    for (const folder of folders) {
      mkdirSync(join(root, folder));
      writeFileSync(join(root, folder, folder), '');
    }
    const exchange = () => exchangeFolder(join(root, 'finished'), join(root, 'place'));
    if (remains === 'place') assert.throws(exchange, { code: 'ENOENT' });
    else exchange();
    // The root may hold nothing but place: neither finished nor the older folder set aside may be
    // left behind.
    assert.deepEqual([readdirSync(root), readdirSync(join(root, 'place'))], [['place'], [remains]]);
  });
}
