// Nobody ends running work by closing the window without meaning to: they are asked, and the work can go on without the
// window, which comes back when the application is opened again.

import { askUser } from '../base/dialogs/dialogParent.ts';
import { messageOf } from '../base/errors/messageOf.ts';
import type { Log } from '../base/log/log.ts';
import { t } from '../base/texts/translate.ts';
import type { ActivityStatus } from '../bridge/requests/activity.ts';
import type { Question, Window } from '../host/index.ts';

const MAX_NAMED = 5;

export interface ClosingNeeds {
  readonly log: Pick<Log, 'warn'>;
  readonly ask?: (question: Question) => Promise<number>;
}

/** To be called with each change of what is running; the window closes freely while nothing is. */
export function guardRunningWork(
  window: Pick<Window, 'hide' | 'mayClose'> | undefined,
  status: ActivityStatus,
  { log, ask = askUser }: ClosingNeeds,
): void {
  if (!window) return;
  const isAtWork = status.activeCount + status.waitingCount > 0;
  window.mayClose = isAtWork ? mayClose : undefined;

  /** Whatever fails here keeps the window open. */
  async function mayClose(): Promise<boolean> {
    try {
      const ways = [t('继续在后台工作'), t('停止并退出'), t('取消')];
      const chosen = await ask({
        kind: 'choose',
        tone: 'question',
        parent: window as Window,
        message: t('AI 还在工作，关闭窗口后要让它继续吗？'),
        detail: [...namesOf(status), t('在后台继续时，再次打开应用就能回到这个窗口。')].join('\n'),
        buttons: ways,
      });
      if (chosen === 0) await window?.hide();
      return chosen === 1;
    } catch (error) {
      log.warn('window', '关闭前的确认失败，窗口保持打开', { error: messageOf(error) });
      return false;
    }
  }
}

const namesOf = ({ sessions }: ActivityStatus): readonly string[] =>
  sessions
    .filter(({ phase }) => phase !== 'done' && phase !== 'error')
    .flatMap(({ name }) => (name ? [`· ${name}`] : []))
    .slice(0, MAX_NAMED);
