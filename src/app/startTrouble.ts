// Whatever goes wrong at start, people get a window: the main window after 25 seconds at the latest, or else a box that
// says what happened.

import { CodedError } from '../base/codedError.ts';
import { askUser } from '../base/dialogs/dialogParent.ts';
import { messageOf } from '../base/errors/messageOf.ts';
import { userFacingError } from '../base/errors/userFacing.ts';
import { t } from '../base/texts/translate.ts';
import type { Desktop } from './desktop.ts';
import type { MainWindow } from './mainWindow/mainWindow.ts';
import { closeSplashWindow } from './splash.ts';

const PATIENCE_MS = 25_000;
const MAX_STACK_LENGTH = 2000;

export interface StartWatch {
  /** The start-up chain has shown the main window. */
  succeeded(): Promise<void>;
  /** The start-up chain ended with this error. */
  failed(error: unknown): Promise<void>;
}

export function watchStart(
  { host, log, quitting }: Desktop,
  mainWindow: MainWindow,
  patienceMs = PATIENCE_MS,
): StartWatch {
  let bootstrapError: unknown;
  let cameEarly = false;

  async function showAnyway(): Promise<void> {
    if (quitting.aborted || mainWindow.current()?.state.visible) return;
    log.error('startup', '主窗口 25s 内未显示，强制结束开屏动画（初始化可能失败，见上文日志）');
    closeSplashWindow();
    try {
      // One whose page still loads is better than none.
      await Promise.allSettled([...host.windows].map((window) => window.show()));
      cameEarly = true;
      await mainWindow.show();
    } catch (error) {
      const advice = t('初始化未完成（可能是引擎/运行时解析失败）。请重启应用；若反复出现请把日志发给支持。');
      await tell(t('Quorvane 启动异常'), withReason(advice, bootstrapError ?? error));
    }
  }

  async function failed(error: unknown): Promise<void> {
    if (quitting.aborted) return;
    globalThis.__QUORVANE_LOADER__?.health.markCrashed();
    if (error instanceof CodedError && error.code === 'BUILD_MANIFEST_INVALID') {
      return tell(t('Quorvane 启动异常'), error.message);
    }
    bootstrapError = error;
    log.error('startup', '启动链抛错，进入降级显示（仍创建主窗口；详情即为 win 启动卡死真因）', {
      error: messageOf(error),
      stack: error instanceof Error ? error.stack?.slice(0, MAX_STACK_LENGTH) : undefined,
    });
    try {
      // Not the page that said what was being installed.
      await mainWindow.showPage().finally(() => clearTimeout(patience));
    } catch (second) {
      log.error('startup', '降级 createWindow 也失败', { error: messageOf(second) });
      closeSplashWindow();
      const advice = t('请退出后重新打开；若仍失败，请联系支持检查显卡驱动或安装文件。用户数据无需删除。');
      await tell(t('Quorvane 无法创建窗口'), withReason(advice, second));
    }
  }

  /** Where not even a box can be shown, the terminal is the last place. */
  async function tell(title: string, message: string): Promise<void> {
    try {
      await askUser({ kind: 'choose', tone: 'error', title, message: title, detail: message, buttons: [t('知道了')] });
    } catch {
      process.stderr.write(`${title}: ${message}\n`);
    }
    if (mainWindow.current()) return;
    // Nobody could end an application without a window.
    process.exitCode = 1;
    await host.quit();
  }

  const patience = setTimeout(showAnyway, patienceMs).unref();

  async function succeeded(): Promise<void> {
    clearTimeout(patience);
    // Its page asked for things that weren't there yet.
    if (cameEarly) await mainWindow.current()?.reload();
  }

  return { succeeded, failed };
}

const withReason = (advice: string, error: unknown) =>
  `${advice}\n\n${t('错误详情：{realErr}', { realErr: userFacingError(error) })}`;
