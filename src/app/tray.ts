// The icon in the system's tray, with which people find the application again. Where there is no tray, the application
// runs without one.

import { brandAssetPath, brandDisplay } from '../base/brand/current.ts';
import { messageOf } from '../base/errors/messageOf.ts';
import type { Log } from '../base/log/log.ts';
import { record, text } from '../base/loose.ts';
import { codeVersion } from '../base/places/resources.ts';
import { t } from '../base/texts/translate.ts';
import { onPush } from '../bridge/pushes.ts';
import type { AppConfig } from '../core/accounts/appConfig.ts';
import type { Host, Tray, TrayItem } from '../host/index.ts';
import type { Desktop } from './desktop.ts';
import type { MainWindow } from './mainWindow/mainWindow.ts';

export interface TrayNeeds {
  readonly desktop: Pick<Desktop, 'installation'> & {
    readonly log: Pick<Log, 'info' | 'warn'>;
    readonly host: { readonly system: Pick<Host['system'], 'openTray'> };
  };
  readonly mainWindow: Pick<MainWindow, 'show'>;
  readonly appConfig: AppConfig;
  /** Asks first when something is running. */
  readonly quitByHand: () => Promise<void>;
  /** What the desktop pet adds. */
  readonly petMenu?: () => readonly TrayItem[];
}

/** False where there is no tray. */
export async function createTray(needs: TrayNeeds): Promise<boolean> {
  const { desktop, mainWindow } = needs;
  const { host, log } = desktop;
  try {
    const tray = await host.system.openTray({
      icon: brandAssetPath('logo-256.png'),
      tip: brandDisplay().windowTitle,
      clicked: () => void mainWindow.show(),
    });
    refreshTrayMenu(tray, needs);
    onPush('LOCALE_CHANGED', () => refreshTrayMenu(tray, needs));
    log.info('tray', '系统托盘已创建');
    return true;
  } catch (error) {
    const isUsual = record(error).code === 'TRAY_UNAVAILABLE';
    log[isUsual ? 'info' : 'warn']('tray', `系统托盘创建失败: ${messageOf(error)}`);
    return false;
  }
}

/** In the language of the moment. When it fails, the old menu stays. */
function refreshTrayMenu(tray: Tray, needs: TrayNeeds): void {
  try {
    tray.setMenu(trayMenu(needs));
  } catch (error) {
    needs.desktop.log.warn('tray', `托盘菜单刷新失败: ${messageOf(error)}`);
  }
}

function trayMenu({ desktop, mainWindow, appConfig, petMenu, quitByHand }: TrayNeeds): TrayItem[] {
  const { installation } = desktop;
  const edition = text(record(appConfig.app).edition);
  return [
    { label: t('显示主窗口'), chosen: () => void mainWindow.show() },
    'separator',
    ...(petMenu ? [...petMenu(), 'separator' as const] : []),
    { label: t('版本 {p0}', { p0: codeVersion(installation) }) },
    ...(edition ? [{ label: t('模式: {p0}', { p0: edition }) }] : []),
    'separator',
    { label: t('退出'), chosen: () => void quitByHand() },
  ];
}
