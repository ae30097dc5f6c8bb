// Nobody ends running work without meaning to. Closing the window asks whether the work goes on without it; from then on it
// just hides the window, as long as people find the application in the system's tray. Quitting asks too, and first brings
// to disk whatever still waits. Signals and a change of the account don't ask: they quit the host themselves.

import { askUser } from '../../base/dialogs/dialogParent.ts';
import { messageOf } from '../../base/errors/messageOf.ts';
import { userFacingError } from '../../base/errors/userFacing.ts';
import { flushCoalescedWrites, onWriteFailuresChanged, writeFailures } from '../../base/files/coalescedWrite.ts';
import type { Log } from '../../base/log/log.ts';
import { t } from '../../base/texts/translate.ts';
import type { ActivityStatus } from '../../bridge/requests/activity.ts';
import type { Question, Window } from '../../host/index.ts';

const MAX_NAMED = 5;

type GuardedWindow = Pick<Window, 'alive' | 'hide' | 'mayClose'>;

export interface BackgroundWorkNeeds {
  readonly log: Pick<Log, 'warn'>;
  readonly ask?: (question: Question) => Promise<number>;
}

export class BackgroundWork {
  /** Set once people can reach the application without its window. */
  hasTray = false;
  readonly #needs: Required<BackgroundWorkNeeds>;
  /** Whose users know that work goes on without them. */
  readonly #explained = new WeakSet<GuardedWindow>();
  #window: GuardedWindow | undefined;
  #status: ActivityStatus | undefined;
  /** Work that no chat and no task does, by what people call it. */
  readonly #others = new Set<string>();

  constructor({ log, ask = askUser }: BackgroundWorkNeeds) {
    this.#needs = { log, ask };
    onWriteFailuresChanged(() => this.#guard());
  }

  /** To be called with each main window that opens, for example after a crash. */
  readonly installBackgroundCloseGuard = (window: GuardedWindow): void => {
    this.#window = window;
    this.#guard();
  };

  /** To be called with each change of what is running. */
  follow(status: ActivityStatus): void {
    this.#status = status;
    this.#guard();
  }

  /** Such as the reading of papers. */
  note(name: string, isRunning: boolean): void {
    if (isRunning) this.#others.add(name);
    else this.#others.delete(name);
    this.#guard();
  }

  #isAtWork = (): boolean => this.#others.size > 0 || isAtWork(this.#status);
  #names = (): readonly string[] => [...namesOf(this.#status), ...[...this.#others].map((name) => `· ${name}`)];

  /** The window closes freely while nothing is running and nothing would be lost: the application ends with it. */
  #guard(): void {
    const window = this.#window;
    const isNeeded = this.#isAtWork() || writeFailures().length > 0;
    if (window?.alive) window.mayClose = isNeeded ? () => this.#mayClose(window) : undefined;
  }

  readonly #ending = {
    finish: async () => {
      await flushCoalescedWrites();
      const [failure] = writeFailures();
      if (failure) throw failure;
    },
    onError: async (error: unknown) => {
      this.#needs.log.warn('window', '退出前的收尾失败', { error: messageOf(error) });
      const question = t('有内容还没有存到磁盘，现在退出会丢失最近的改动。');
      return (await this.#choose(question, [userFacingError(error)], [t('取消'), t('仍然退出')])) === 1;
    },
  };

  /** For whoever wants to quit by hand. */
  readonly mayQuit = createWorkQuitGuard({
    ...this.#ending,
    active: this.#isAtWork,
    mayStop: async () => {
      const question = t('AI 还在工作，现在退出会停下来。仍要退出吗？');
      return (await this.#choose(question, this.#names(), [t('停止并退出'), t('取消')])) === 0;
    },
  });

  /** For whoever has agreed already. */
  readonly #mayEnd = createWorkQuitGuard({ ...this.#ending, active: () => false, mayStop: async () => true });

  /** Whatever fails here keeps the window open. */
  async #mayClose(window: GuardedWindow): Promise<boolean> {
    try {
      if (!this.#isAtWork()) return await this.#mayEnd();
      const isKnown = this.hasTray && this.#explained.has(window);
      const chosen = isKnown ? 0 : await this.#askAboutClosing(window);
      if (chosen === 0) {
        this.#explained.add(window);
        await window.hide();
      }
      return chosen === 1 && (await this.#mayEnd());
    } catch (error) {
      this.#needs.log.warn('window', '关闭前的确认失败，窗口保持打开', { error: messageOf(error) });
      return false;
    }
  }

  #askAboutClosing(window: GuardedWindow): Promise<number> {
    const question = t('AI 还在工作，关闭窗口后要让它继续吗？');
    const details = [...this.#names(), t('在后台继续时，再次打开应用就能回到这个窗口。')];
    return this.#choose(question, details, [t('继续在后台工作'), t('停止并退出'), t('取消')], window);
  }

  #choose(message: string, details: readonly string[], buttons: readonly string[], parent?: GuardedWindow) {
    return this.#needs.ask({
      kind: 'choose',
      tone: 'question',
      ...(parent && { parent: parent as Window }),
      message,
      detail: details.join('\n'),
      buttons,
    });
  }
}

export interface WorkQuitOptions {
  readonly active: () => boolean;
  /** Asks the user whether what is running may be stopped. */
  readonly mayStop: () => Promise<boolean>;
  /** Winds the work down; fails when something would be lost. */
  readonly finish: () => Promise<unknown>;
  /** Says what went wrong. True quits all the same: what fails each time must not keep anybody in here. */
  readonly onError: (error: unknown) => Promise<boolean>;
}

/** Gives the check before a quit. Whoever asks while one is under way gets its answer. */
export function createWorkQuitGuard({ active, mayStop, finish, onError }: WorkQuitOptions): () => Promise<boolean> {
  let check: Promise<boolean> | undefined;
  const run = async () => {
    try {
      if (active() && !(await mayStop())) return false;
      await finish();
      return true;
    } catch (error) {
      return onError(error).catch(() => false);
    }
  };
  return () => {
    check ??= run().finally(() => {
      check = undefined;
    });
    return check;
  };
}

const isAtWork = (status: ActivityStatus | undefined): boolean =>
  status !== undefined && status.activeCount + status.waitingCount > 0;

const namesOf = (status: ActivityStatus | undefined): readonly string[] =>
  (status?.sessions ?? [])
    .filter(({ phase }) => phase !== 'done' && phase !== 'error')
    .flatMap(({ name }) => (name ? [`· ${name}`] : []))
    .slice(0, MAX_NAMED);
