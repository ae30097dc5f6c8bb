/*
 * Runs the real page script of `isDesktopAway` against a made-up `IdleDetector`, without a
 * browser. The table covers a missing window, each state that counts as away, and a page that
 * fails, which counts as there.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { isDesktopAway } from './desktopAway.ts';

/** A page whose browser says this of the user. */
const pageWhere = (userState: string, screenState: string) => {
  class IdleDetector {
    readonly userState = userState;
    readonly screenState = screenState;
    async start() {}
  }
  // The parameter takes the place of the browser's global of that name. The script is itself a
  // call, so `return` hands back its promise.
  return { run: async (script: string) => new Function('IdleDetector', `return ${script}`)(IdleDetector) };
};

for (const [what, window, isAway] of [
  ['the window is gone', undefined, true],
  ['somebody works here', pageWhere('active', 'unlocked'), false],
  ['nobody has touched it for a while', pageWhere('idle', 'unlocked'), true],
  ['the screen is locked', pageWhere('active', 'locked'), true],
  ['the page hangs', { run: () => Promise.reject(new Error('no answer')) }, false],
] as const) {
  test(`the user is ${isAway ? 'away' : 'there'} when ${what}`, async () =>
    assert.equal(await isDesktopAway(() => window), isAway));
}
