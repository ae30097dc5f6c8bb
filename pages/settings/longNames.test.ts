/*
 * Puts very long names into lists of the settings and checks that nothing sticks out of a window
 * 420 pixels wide.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { open, page } from '../../tests/previewPage.ts';

for (const [section, name] of [
  ['team', '.entries strong'],
  ['system-permissions', '.entries strong'],
  ['speech-models', '.entries bdi'],
  ['resources', '.entries b'],
] as const) {
  test(`names without a blank leave everything in the narrow window: ${section}`, async () => {
    await page.setViewport({ width: 420, height: 700 });
    await open(`locale=en-US#/settings?section=${section}`);
    await page.waitForSelector(`main ${name}`);
    const outside = await page.evaluate((names) => {
      // Eight times 14 letters and dots make 112 characters without a blank to break at.
      for (const one of document.querySelectorAll(`main ${names}`)) one.textContent = 'ann.from.sales'.repeat(8);
      // The markup is returned because elements can't leave the page, and a failure then shows
      // which ones stick out.
      return [...document.querySelectorAll('main li *')]
        .filter((one) => one.getBoundingClientRect().right > innerWidth)
        .map((one) => one.outerHTML);
    }, name);
    assert.deepEqual(outside, []);
  });
}
