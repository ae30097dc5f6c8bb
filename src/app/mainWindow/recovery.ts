// What people see when the page of the main window can't start or fails again and again: a page that needs nothing, and a
// question how to go on. It never offers to delete anything.

import { join } from 'node:path';
import { brandDisplay } from '../../base/brand/current.ts';
import { askUser } from '../../base/dialogs/dialogParent.ts';
import { getLocale, t } from '../../base/texts/translate.ts';
import type { Window } from '../../host/index.ts';
import type { Desktop } from '../desktop.ts';
import { closeSplashWindow, escaped } from '../splash.ts';

const FAMILY_SAFETY_SITE = 'https://family.microsoft.com';
const FAMILY_SETTINGS = 'ms-settings:family-group';

export type RecoveryReason = 'renderer-exit crashed' | 'renderer-exit launch-failed';

export interface Recovery {
  readonly reason: RecoveryReason;
  /** Absent when none came up. */
  readonly window?: Window;
  /** Brings the application's page back. */
  readonly reload: () => Promise<void>;
}

/**
 * Shared by all callers: while one question is open, a further failure returns at once instead of
 * stacking a second dialog.
 */
let isAsking = false;

export async function showRendererRecovery(desktop: Desktop, recovery: Recovery): Promise<void> {
  const { host, log, quitting, installation } = desktop;
  const { reason, window, reload } = recovery;
  if (isAsking || quitting.aborted) return;
  isAsking = true;
  log.error('startup', '页面恢复需要用户操作', { reason });
  closeSplashWindow();
  // Looking at logs or settings solves nothing by itself, so the whole recovery runs again
  // afterwards, with the same reason and window.
  const askAgainAfter = (open: () => Promise<unknown>) => async () => {
    await open();
    await showRendererRecovery(desktop, recovery);
  };
  // Only a launch that failed on Windows gets the family settings button and the text about
  // blocking. A crash there, or a failed launch elsewhere, gets the general text and three
  // buttons.
  const isBlocked = process.platform === 'win32' && reason === 'renderer-exit launch-failed';
  // Labels and actions share one list, because the answer is an index into it. When blocked, index
  // 1 is the family settings and the logs move to 2; otherwise index 1 is the logs.
  const ways: readonly (readonly [label: string, go: () => Promise<void>])[] = [
    [t('重新加载'), reload],
    ...(isBlocked ? [[t('打开家庭设置'), askAgainAfter(() => host.system.openAddress(FAMILY_SETTINGS))] as const] : []),
    [t('打开日志目录'), askAgainAfter(() => host.system.openPath(join(installation.userDataDir, 'logs')))],
    [t('退出应用'), () => host.quit()],
  ];
  let chosen: number;
  try {
    // The question comes even if not even this page can be shown.
    await window?.load({ html: recoveryPage() }).catch(() => {});
    await window?.show();
    chosen = await askUser({
      kind: 'choose',
      parent: window,
      title: t('Quorvane 启动恢复'),
      buttons: ways.map(([label]) => label),
      ...(isBlocked ? blocked() : failed()),
    });
  } finally {
    // Must be released before the chosen action runs: asking again calls this function anew, which
    // would return at once if the flag still stood. It is released too when the dialog fails.
    isAsking = false;
  }
  // The answer may come after quitting began or the window was closed, and is then dropped.
  // Without any window the check yields undefined, not false, so the action still runs.
  if (quitting.aborted || window?.alive === false) return;
  await ways[chosen]?.[1]();
}

const failed = () =>
  ({
    tone: 'error',
    message: t('应用界面未能正常显示'),
    detail: t('可以重新加载；如果再次失败，请将日志提供给支持。无需删除用户数据。'),
  }) as const;

const blocked = () =>
  ({
    tone: 'warning',
    message: t('界面进程被系统拦截，未能启动'),
    detail: t(
      'Windows 拒绝启动 Quorvane 的界面进程，通常是以下原因之一：此账户受 Windows 家长控制（Microsoft 家庭安全）限制，或被安全软件拦截。请让家庭组管理者在 Microsoft Family Safety 应用或 {address} 中允许 Quorvane（可在「设置 → 账户 → 家庭」查看此账户是否受管理），或在安全软件中信任 Quorvane 的安装目录，然后点「重新加载」。无需删除用户数据。',
      { address: FAMILY_SAFETY_SITE },
    ),
  }) as const;

/**
 * Carries its style inline and refers to no other file, so it can show when the built pages don't
 * load. It has no controls of its own; the dialog holds the choices. Texts are escaped, as they
 * land in markup.
 */
function recoveryPage(): string {
  const heading = t('{p0} 界面加载遇到问题', { p0: brandDisplay().windowTitle });
  const text = t('请在提示框中重新加载，或打开日志目录联系支持。');
  const comfort = t('已下载的运行环境和任务数据会保留。');
  return `<!doctype html><html lang="${getLocale()}"><meta charset="utf-8"><title>${escaped(heading)}</title>
<style>
  :root { color-scheme: light dark; font: 15px/1.6 system-ui, sans-serif; }
  body { margin: 0; height: 100vh; display: grid; place-content: center; text-align: center;
    background: light-dark(#fff, #1b1d21); color: light-dark(#1d2129, #e8eaed); }
</style>
<h1 dir="auto">${escaped(heading)}</h1><p dir="auto">${escaped(text)}<br>${escaped(comfort)}</p>`;
}
