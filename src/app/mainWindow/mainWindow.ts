// The window that holds the application's pages.
import { brandWindowArguments } from '../../base/brand/current.ts';
import { getLocale } from '../../base/texts/translate.ts';
import { bridgeScript } from '../../bridge/bundle.ts';
import { BOOT_LOCALE_ARG_PREFIX } from '../../bridge/page/launchArguments.ts';
import type { Host, Window } from '../../host/index.ts';
import { closeSplashWindow } from '../splash.ts';

export async function createWindow(host: Host): Promise<Window> {
  const window = await host.open('/index.html', {
    hidden: true,
    bridge: await bridgeScript('mainWindow'),
    args: [...brandWindowArguments(), `${BOOT_LOCALE_ARG_PREFIX}${getLocale()}`],
  });
  await window.show();
  closeSplashWindow();
  return window;
}
