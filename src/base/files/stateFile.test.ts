/*
 * Runs StateFile against real files, each test in a temporary folder of its own. An instance keeps
 * its value in memory, so a second one on the same path plays the part of a restart and shows what
 * is really on disk. Several tests change, damage or replace the file underneath a living
 * instance, and the order of reads and writes after that decides the outcome.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { list, text } from '../loose.ts';
import { StateFile } from './stateFile.ts';

const newFile = () => join(mkdtempSync(join(tmpdir(), 'state-')), 'names.json');
const parse = (stored: unknown): readonly string[] => list(stored).map((name) => text(name));

// The warnings about damaged files are expected here.
process.removeAllListeners('warning');

test('a change survives a restart', () => {
  const path = newFile();
  const file = new StateFile(path, parse);
  assert.deepEqual(file.read(), []);
  file.write(['a']);
  assert.deepEqual(file.read(), ['a']);
  assert.deepEqual(new StateFile(path, parse).read(), ['a']);
});

for (const [what, stored, parseIt] of [
  ['cut off', '["a","b', parse],
  ['empty', '', parse],
  [
    'refused by its reader',
    '{"version":99}',
    (value: unknown) => {
      // Undefined has to pass: after setting the file aside, the loader calls the parser again
      // with undefined, and an error there would escape from the write.
      if (value !== undefined) throw new Error('from a newer version');
      return [];
    },
  ],
] as const) {
  test(`a file that is ${what} is set aside before the first write`, () => {
    const path = newFile();
    writeFileSync(path, stored);
    new StateFile(path, parseIt).write(['new']);
    assert.deepEqual(parse(JSON.parse(readFileSync(path, 'utf8'))), ['new']);
    const backup = readdirSync(join(path, '..')).find((name) => /^names\.json\.corrupt-\d+$/.test(name)) ?? '';
    assert.equal(readFileSync(join(path, '..', backup), 'utf8'), stored);
  });
}

test('a file that was saved with a byte order mark counts', () => {
  const path = newFile();
  writeFileSync(path, '\ufeff["a"]');
  assert.deepEqual(new StateFile(path, parse).read(), ['a']);
});

test('a file that cannot be read now is not written over, and is read again later', () => {
  const path = newFile();
  // A folder in its place fails to be read, as a locked file does.
  mkdirSync(path);
  const file = new StateFile(path, parse);
  // This read finds a folder, gives the empty state and marks the file as unreadable.
  assert.deepEqual(file.read(), []);
  rmSync(path, { recursive: true });
  writeFileSync(path, '["old"]');
  // The file is readable by now, but the write remembers the failed read before it and refuses.
  // Its own read then loads "old", so the next write may go ahead.
  assert.throws(() => file.write(['built on nothing']), { code: 'STATE_FILE_UNREADABLE' });
  assert.deepEqual(file.read(), ['old']);
  file.write([...file.read(), 'new']);
  assert.deepEqual(new StateFile(path, parse).read(), ['old', 'new']);
});

test('memory keeps the old state when the new one cannot be written', () => {
  const path = newFile();
  const file = new StateFile(path, parse);
  file.write(['old']);
  rmSync(path);
  // A folder that holds something can't be replaced by a file, so the write throws before memory
  // takes the new value.
  mkdirSync(join(path, 'in the way'), { recursive: true });
  assert.throws(() => file.write(['new']));
  assert.deepEqual(file.read(), ['old']);
});

test('what people change in the file by hand counts, unless it cannot be understood', () => {
  const path = newFile();
  const file = new StateFile(path, parse);
  file.write(['a']);
  writeFileSync(path, '["a","by hand"]');
  // The size is part of the stamp: it grows from 5 to 15 bytes, so the edit is noticed even if the
  // times were equal.
  assert.deepEqual(file.readAgain(), ['a', 'by hand']);
  writeFileSync(path, '["a","by hand","cut o');
  assert.deepEqual(file.readAgain(), ['a', 'by hand']);
  // The last good value was also written back to disk, not just kept in memory.
  assert.deepEqual(new StateFile(path, parse).read(), ['a', 'by hand']);
  rmSync(path);
  // A missing file has an empty stamp, which leads straight to the value in memory.
  assert.deepEqual(file.readAgain(), ['a', 'by hand']);
});
