// What people see when the page of the main window fails again and again: a page that needs nothing, and a question how
// to go on. It never offers to delete anything.

import { join } from 'node:path';
import { brandDisplay } from '../../base/brand/current.ts';
import { askUser } from '../../base/dialogs/dialogParent.ts';
import { t } from '../../base/texts/translate.ts';
import type { Window } from '../../host/index.ts';
import type { Desktop } from '../desktop.ts';
import { closeSplashWindow, escaped } from '../splash.ts';

let isAsking = false;

/** `reload` loads the application's page into the window again. */
export async function showRendererRecovery(
  desktop: Desktop,
  window: Window,
  reason: string,
  reload: () => Promise<void>,
): Promise<void> {
  const { host, log, quitting, installation } = desktop;
  if (isAsking || quitting.aborted) return;
  isAsking = true;
  log.error('startup', '页面恢复需要用户操作', { reason });
  closeSplashWindow();
  let chosen: number;
  try {
    await window.load({ html: recoveryPage() });
    await window.show();
    chosen = await askHowToGoOn(window);
  } finally {
    isAsking = false;
  }
  if (quitting.aborted || !window.alive) return;
  const openLogs = async () => {
    await host.system.openPath(join(installation.userDataDir, 'logs'));
    await showRendererRecovery(desktop, window, reason, reload);
  };
  await [reload, openLogs, () => host.quit()][chosen]?.();
}

const askHowToGoOn = (parent: Window) =>
  askUser({
    kind: 'choose',
    tone: 'error',
    parent,
    title: t('Quorvane 启动恢复'),
    message: t('应用界面未能正常显示'),
    detail: t('可以重新加载；如果再次失败，请将日志提供给支持。无需删除用户数据。'),
    buttons: [t('重新加载'), t('打开日志目录'), t('退出应用')],
  });

function recoveryPage(): string {
  const heading = t('{p0} 界面加载遇到问题', { p0: brandDisplay().windowTitle });
  const text = t('请在提示框中重新加载，或打开日志目录联系支持。');
  const comfort = t('已下载的运行环境和任务数据会保留。');
  return `<!doctype html><meta charset="utf-8"><title>${escaped(heading)}</title>
<style>
  :root { color-scheme: light dark; font: 15px/1.6 system-ui, sans-serif; }
  body { margin: 0; height: 100vh; display: grid; place-content: center; text-align: center;
    background: light-dark(#fff, #1b1d21); color: light-dark(#1d2129, #e8eaed); }
</style>
<h1 dir="auto">${escaped(heading)}</h1><p dir="auto">${escaped(text)}<br>${escaped(comfort)}</p>`;
}
