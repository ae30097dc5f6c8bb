/*
 * Drives `createTray` with a fake host whose `openTray` keeps the look and the latest menu, so the
 * tests can click and read without a real tray. The first test follows the menu through clicks and
 * a change of language; the others let the opening fail and look at how it is logged.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { silentLog } from '../base/log/log.ts';
import { registerDictionary, setLocale } from '../base/texts/translate.ts';
import { broadcast } from '../bridge/pushes.ts';
import type { TrayItem, TrayLook } from '../host/index.ts';
import { createTray } from './tray.ts';

const installation = { isPackagedApp: false, resourcesDir: '', userDataDir: '', shellVersion: '1.2.3' };

test('the tray brings back the window, quits, and follows the language', async () => {
  const done: string[] = [];
  let menu: readonly TrayItem[] = [];
  let look: TrayLook | undefined;
  const openTray = async (wanted: TrayLook) => {
    look = wanted;
    return {
      setMenu: (items: readonly TrayItem[]) => {
        // Each refresh replaces the kept menu, so `labels()` reads whatever was set last.
        menu = items;
      },
    };
  };
  const quitByHand = async () => void done.push('quit');
  await createTray({
    desktop: { installation, log: silentLog, host: { system: { openTray } } },
    quitByHand,
    mainWindow: { show: async () => void done.push('show') },
    appConfig: { app: { edition: 'personal' } },
  });
  const labels = () => menu.map((item) => (item === 'separator' ? '-' : item.label)).join('|');
  assert.equal(labels(), '显示主窗口|-|版本 1.2.3|模式: personal|-|退出');
  look?.clicked();
  for (const item of menu) if (item !== 'separator') item.chosen?.();
  // The first `show` comes from the click on the icon, the second from the first menu item, and
  // `quit` from the last. The version and mode lines have no action.
  assert.deepEqual(done, ['show', 'show', 'quit']);

  registerDictionary('en-US', { 退出: 'Quit' });
  setLocale('en-US');
  // `setLocale` alone doesn't rebuild the menu; the tray listens for this push.
  broadcast('LOCALE_CHANGED', 'en-US');
  assert.match(labels(), /\|Quit$/);
});

// A system without a tray is an ordinary case and merely noted, while any other code is worth a
// warning.
for (const [code, level] of [
  ['TRAY_UNAVAILABLE', 'info'],
  ['EACCES', 'warn'],
] as const) {
  test(`the application runs without a tray; ${code} is logged as ${level}`, async () => {
    const lines: string[] = [];
    const log = {
      ...silentLog,
      info: (_source: string, message: string) => void lines.push(`info ${message}`),
      warn: (_source: string, message: string) => void lines.push(`warn ${message}`),
    };
    const openTray = async () => {
      throw Object.assign(new Error('none'), { code });
    };
    // Were the error from `openTray` to escape, this await would reject and fail the test.
    await createTray({
      desktop: { installation, log, host: { system: { openTray } } },
      quitByHand: async () => {},
      mainWindow: { show: async () => {} },
      appConfig: {},
    });
    assert.deepEqual(lines, [`${level} 系统托盘创建失败: none`]);
  });
}
