/*
 * Takes pictures of three workflow pages at set sizes; it asserts nothing, and fails only when a
 * step throws.
 */
import { test } from 'node:test';
import { open, page } from '../../tests/previewPage.ts';

test('shots', async () => {
  for (const [name, q, w, h] of [
    ['c', 'locale=ar#/workflows', 900, 900],
    ['b', 'locale=en-US#/workflows?workflow=invoices', 900, 1000],
    ['e', 'locale=en-US#/dynamic-workflows', 1100, 600],
  ] as const) {
    await page.setViewport({ width: w, height: h });
    await open(q);
    // Fixed pauses, not a condition, decide how far the page has got when the picture is taken.
    await new Promise((r) => setTimeout(r, 1500));
    if (name === 'b') {
      await page.click('[name=start-workflow]');
      await new Promise((r) => setTimeout(r, 900));
    }
    await page.screenshot({ path: `/tmp/shot-${name}.png` });
  }
});
