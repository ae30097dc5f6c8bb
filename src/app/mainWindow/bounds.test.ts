/*
 * Runs resolveInitialWindowBounds on a state file written for each case and a single made-up
 * display or none. The table covers the fallback to the usual size, the limits on saved sizes and
 * the loss of a place that can't be seen.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import type { Screen } from '../../host/index.ts';
import { resolveInitialWindowBounds } from './bounds.ts';

const screenOf = ([width, height]: readonly [number, number]): Screen => {
  const area = { x: 0, y: 0, width, height };
  return { id: '1', bounds: area, workArea: area, scale: 1, primary: true };
};
/**
 * From a 1920 by 1080 display: 90% is 1728 by 972, and the width is capped at 1720.
 */
const usual = { width: 1720, height: 972, maximized: false };
const saved = { width: 1000, height: 700, maximized: true };

// On 1000 by 700, 90% falls below the least size, so 1200 by 800 wins even though it is larger
// than the display. A saved x of 1900 fails because it must be below 1920 - 80 = 1840; size and
// maximized survive.
for (const [what, stored, area, expected] of [
  ['nothing saved', '', [1920, 1080], usual],
  ['a damaged file', '{"width":', [1920, 1080], usual],
  ['a saved window too narrow to use', '{"width":900,"height":700}', [1920, 1080], usual],
  ['a small display', '', [1000, 700], { width: 1200, height: 800, maximized: false }],
  ['no display known', '', undefined, { width: 1200, height: 800, maximized: false }],
  ['a saved place', JSON.stringify({ ...saved, x: 40, y: 5 }), [1920, 1080], { ...saved, x: 40, y: 5 }],
  [
    'a saved size beyond all displays',
    '{"width":1e9,"height":1e9,"x":0,"y":0}',
    [1280, 800],
    { width: 1280, height: 800, x: 0, y: 0, maximized: false },
  ],
  ['a place whose display is gone', JSON.stringify({ ...saved, x: 1900, y: 5 }), [1920, 1080], saved],
] as const) {
  test(`opens with ${what}`, () => {
    const file = join(mkdtempSync(join(tmpdir(), 'bounds-')), 'window-state.json');
    writeFileSync(file, stored);
    assert.deepEqual(resolveInitialWindowBounds(file, area ? [screenOf(area)] : []), expected);
  });
}
