/*
 * Moves paths from one computer's folders to another's and compares the whole result, so that
 * changes beside the path show too. The first cases and the one on nested folders call the
 * function from `movePlaces` on strings; the last sends a real file through `movePlacesInLines`.
 * Where `movePlaces` may give nothing, `String` takes its place and returns the text unchanged.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { movePlaces, movePlacesInLines } from './movedPlaces.ts';

const WINDOWS = String.raw`C:\Users\Ann Lee\AppData\Roaming\Quorvane`;
const MAC = '/Users/ann/Library/Application Support/Quorvane';
const OTHER_WINDOWS = String.raw`D:\数据`;

// Each row holds the old folder, the new one, a text and what becomes of it. A folder named by a
// root alone, or a new one with quotes in it, moves nothing.
for (const [from, to, path, moved] of [
  [WINDOWS, MAC, String.raw`${WINDOWS}\accounts\k\a b.json`, `${MAC}/accounts/k/a b.json`],
  [WINDOWS, OTHER_WINDOWS, String.raw`${WINDOWS}\accounts\k`, String.raw`${OTHER_WINDOWS}\accounts\k`],
  [MAC, WINDOWS, `${MAC}/accounts/k`, 'C:/Users/Ann Lee/AppData/Roaming/Quorvane/accounts/k'],
  [MAC, '/home/ann/.quorvane', MAC, '/home/ann/.quorvane'],
  [MAC, '/home/ann/.quorvane', `${MAC}.old/a`, `${MAC}.old/a`],
  [MAC, '/home/"ann"', `${MAC}/a`, `${MAC}/a`],
  [`${MAC}/`, '/home/ann/', `${MAC}/a`, '/home/ann/a'],
  ['/', MAC, 'https://a.example/ and / and /a', 'https://a.example/ and / and /a'],
  [WINDOWS, MAC, String.raw`copy ${WINDOWS}\a b.txt ${WINDOWS}\c\d.txt`, `copy ${MAC}/a b.txt ${MAC}/c/d.txt`],
] as const) {
  test(`${path} becomes ${moved}, also in JSON within JSON`, () => {
    // In `more` each backslash of a path stands four times, in `file` twice. The line break before
    // the path is written as `\n`, whose letter must not count as part of a name.
    const told = (file: string) => ({ file, said: `Wrote:\n${file}\nDone.`, more: JSON.stringify({ file }) });
    const move = movePlaces({ data: from, home: '' }, { data: to, home: '' }) ?? String;
    assert.deepEqual(JSON.parse(move(JSON.stringify(told(path)), 'workspaces.json')), told(moved));
  });
}

test('each folder moves once, also where old and new ones lie in one another', () => {
  // `/home/ann` is both `work` and `home`; `work` comes first in the pattern and wins. The new
  // paths contain `/home/ann` again, which a second pass would move once more.
  const there = { data: '/home/ann/.quorvane', work: '/home/ann', home: '/home/ann' };
  const here = { data: '/home/ann/snap/data', work: '/home/ann/snap/Documents', home: '/home/ann/snap' };
  const move = movePlaces(there, here);
  const moved = '["/home/ann/snap/data/a","/home/ann/snap/Documents/b"]';
  assert.equal(move?.('["/home/ann/.quorvane/a","/home/ann/b"]', 'work-folders.json'), moved);
});

test('a long file moves whole, but for lines that were damaged before', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'moved-places-'));
  const path = join(folder, 'a.jsonl');
  // A line has 20 bytes, the whole 2.5 MiB. The first piece of 1 MiB ends 16 bytes into a line,
  // within the second Chinese character.
  const linesIn = (place: string) => `"${place}/报价"\n`.repeat(2 ** 17);
  // The long run of x keeps the damage out of the piece with the last good lines. The old place
  // after it shares the damaged piece and so must stay.
  const damaged = Buffer.concat([
    Buffer.from('x'.repeat(2 ** 20)),
    Buffer.from([0xe6, 0x8a]),
    Buffer.from('\n"/old/place"\n'),
  ]);
  writeFileSync(path, Buffer.concat([Buffer.from(linesIn('/old/place')), damaged]));
  const move = movePlaces({ data: '/old/place', home: '' }, { data: '/new', home: '' });
  await movePlacesInLines(path, 'transcripts/a.jsonl', move ?? String);
  const after = readFileSync(path);
  assert.ok(after.subarray(0, -damaged.length).equals(Buffer.from(linesIn('/new'))));
  assert.ok(after.subarray(-damaged.length).equals(damaged));
  assert.deepEqual(readdirSync(folder), ['a.jsonl']);
});
