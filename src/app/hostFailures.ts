// What people read when the desktop host can't do something.

import { t } from '../base/texts/translate.ts';
import type { HostFailure } from '../host/index.ts';

/**
 * The record type demands a sentence for every HostFailure, so a new code doesn't pass the type
 * check until it has one. The subject is a reason, a channel or an address, depending on the code,
 * and some sentences ignore it. Each calls t when asked, so the language of that moment applies.
 */
const sentences: Readonly<Record<HostFailure, (subject: string) => string>> = {
  ALREADY_RUNNING: () => t('应用已经在运行'),
  BROWSER_NOT_STARTED: (reason) =>
    t(
      '无法启动用来显示窗口的浏览器。请安装或更新 Google Chrome、Microsoft Edge 或 Chromium，再重新打开应用（{reason}）',
      { reason },
    ),
  CHANNEL_NOT_HANDLED: (channel) => t('这项功能现在还不能用（{channel}）', { channel }),
  DIALOG_UNAVAILABLE: (reason) => t('系统无法显示对话框（{reason}）', { reason }),
  PAGE_NOT_LOADED: (address) => t('页面无法加载：{address}', { address }),
  PAGE_NOT_STARTED: () => t('界面进程被系统拦截，未能启动'),
  SECRETS_UNAVAILABLE: () => t('系统没有提供受保护的存储'),
  TRAY_UNAVAILABLE: () => t('这里没有系统托盘，应用不受影响'),
  WINDOW_CLOSED: () => t('窗口已经关闭'),
};

export const explainHostFailure = (failure: HostFailure, subject: string): string => sentences[failure](subject);
