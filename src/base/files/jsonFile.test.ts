/*
 * Checks reading JSON state with real files: what comes back, how often it warns and whether the
 * file stays in place. The last test moves several damaged files aside under one frozen time.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { mock, test } from 'node:test';
import { quarantineCorruptFile, readJsonSafe } from './jsonFile.ts';

const newFile = () => join(mkdtempSync(join(tmpdir(), 'json-')), 'state.json');

// "42" parses but is no object, so it warns and stays; the cut-off text can't be parsed, so it is
// moved away.
for (const [stored, given, warnings, stays] of [
  [undefined, { usual: true }, 0, false],
  ['[]', [], 0, true],
  ['{"a":1}', { a: 1 }, 0, true],
  ['\ufeff{"a":1}', { a: 1 }, 0, true],
  ['42', { usual: true }, 1, true],
  ['{"a":', { usual: true }, 1, false],
] as const) {
  test(`reads a file holding ${stored ?? 'nothing, for there is none'}`, () => {
    const path = newFile();
    if (stored !== undefined) writeFileSync(path, stored);
    const texts: string[] = [];
    assert.deepEqual(
      readJsonSafe<object>(path, { usual: true }, (text) => texts.push(text)),
      given,
    );
    assert.equal(texts.length, warnings);
    assert.equal(existsSync(path), stays);
  });
}

test('damaged files of the same millisecond are all kept', () => {
  // With the clock standing still the stamped names collide, which forces the counted endings -1
  // and -2.
  mock.timers.enable({ apis: ['Date'], now: 7 });
  const path = newFile();
  // Each round moves the file away, so the next write creates a new one at the same path.
  const backups = ['first', 'second', 'third'].map((content) => {
    writeFileSync(path, content);
    return quarantineCorruptFile(path, 'damaged') ?? '';
  });
  assert.deepEqual(backups, [`${path}.corrupt-7`, `${path}.corrupt-7-1`, `${path}.corrupt-7-2`]);
  assert.deepEqual(
    backups.map((backup) => readFileSync(backup, 'utf8')),
    ['first', 'second', 'third'],
  );
});
