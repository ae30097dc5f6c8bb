/*
 * Checks a union by the number it returns and by what the second file holds afterwards. Table
 * cases without a `result` expect that file unchanged; the last test expects the error to reach
 * the caller.
 */
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import { contentOf, emptyDevice, writeFiles } from '../testing/homes.ts';
import { unionArrayStore } from './listUnion.ts';

// In the first case id 2 comes twice but is added once, since its identity is known after the
// first.
for (const { what, from, to, added, result = to } of [
  {
    what: 'adds what is new',
    from: [{ id: 1 }, { id: 2 }, { id: 2 }],
    to: [{ id: 1 }],
    added: 1,
    result: [{ id: 1 }, { id: 2 }],
  },
  { what: 'compares whole values without an id', from: ['a', 'b'], to: ['a'], added: 1, result: ['a', 'b'] },
  {
    what: 'creates a missing file',
    from: { v: 1, jobs: [1, 2] },
    to: undefined,
    added: 2,
    result: { v: 1, jobs: [1, 2] },
  },
  {
    what: 'finds the list by its name',
    from: { b: [1], a: [] },
    to: { a: [], b: [] },
    added: 1,
    result: { a: [], b: [1] },
  },
  { what: 'leaves a file without such a list', from: { b: [1] }, to: { a: [] }, added: 0 },
  { what: 'leaves a file that is no JSON', from: [1], to: 'broken', added: 0 },
  { what: 'reads what an editor of Windows has saved', from: '\ufeff[2]', to: '\ufeff[1]', added: 1, result: [1, 2] },
  { what: 'takes nothing from a damaged file', from: 'broken', to: [1], added: 0 },
  { what: 'takes nothing from a missing file', from: undefined, to: [1], added: 0 },
]) {
  test(`a union ${what}`, () => {
    const folder = emptyDevice();
    // Undefined content gives no file at all, which is how a missing one is tested.
    const files = Object.entries({ from, to }).filter(([, content]) => content !== undefined);
    writeFiles(folder, Object.fromEntries(files));
    assert.equal(unionArrayStore(join(folder, 'from'), join(folder, 'to')), added);
    // Text is compared as it stands, because 'broken' can't be parsed; other results are parsed,
    // so indentation doesn't matter.
    const written = contentOf(folder, 'to') ?? '';
    assert.deepEqual(typeof result === 'string' ? written : JSON.parse(written), result);
  });
}

test('a union that can not be written fails', () => {
  const folder = emptyDevice();
  // This makes `to` a folder, and reading it fails with EISDIR; only ENOENT counts as a missing
  // file.
  writeFiles(folder, { from: [1], 'to/in-the-way': '' });
  assert.throws(() => unionArrayStore(join(folder, 'from'), join(folder, 'to')), { code: 'EISDIR' });
});
