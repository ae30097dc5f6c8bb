/*
 * Checks which menus each platform gets, as a label with its number of entries, and sends the
 * close command through the registered handler to a fake window.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { silentLog } from '../base/log/log.ts';
import { openRegistry } from '../bridge/testing/askAsPage.ts';
import type { Window } from '../host/index.ts';
import { appMenuTemplate, registerAppMenu } from './appMenu.ts';

/**
 * Separators count too: seven editing commands and one separator make '编辑 8'.
 */
const labels = (platform: NodeJS.Platform, devTools: boolean) =>
  appMenuTemplate({ platform, appName: 'Quorvane', devTools }).map(({ label, items }) => `${label} ${items.length}`);

test('a Mac has the application’s own menu, developers have theirs', () => {
  assert.deepEqual(labels('linux', false), ['编辑 8', '视图 5', '窗口 2']);
  assert.deepEqual(labels('darwin', true), ['Quorvane 9', '编辑 8', '视图 5', '窗口 6', '开发 3']);
});

for (const [agrees, isClosed] of [
  [true, true],
  [false, false],
] as const) {
  test(`closing the window from the menu asks whoever guards it, who ${agrees ? 'agrees' : 'refuses'}`, async () => {
    const { registry, ask } = openRegistry();
    registerAppMenu(registry, async () => {}, silentLog);
    let hasClosed = false;
    const window = {
      alive: true,
      menu: async () => 'close',
      mayClose: async () => agrees,
      close: async () => {
        hasClosed = true;
      },
    };
    await ask('APP_MENU_SHOW', { x: 1, y: 2 }, window as unknown as Window);
    // The handler answers before the choice is carried out, so this turn of the event loop lets
    // the pending promises finish before hasClosed is read.
    await new Promise(setImmediate);
    assert.equal(hasClosed, isClosed);
  });
}
