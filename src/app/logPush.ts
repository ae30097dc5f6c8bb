// Pushes the application log to the main window, line by line, while a page listens to it.

import type { LogEntry } from '../base/log/log.ts';
import type { Registrar } from '../bridge/handlers.ts';
import { send } from '../bridge/pushes.ts';
import type { Window } from '../host/index.ts';

type Page = Pick<Window, 'on'>;

export class LogPush {
  /** How often each window's page has subscribed. */
  readonly #counts = new Map<Page, number>();
  readonly #watched = new WeakSet<Page>();
  #mainWindow: () => Pick<Window, 'send'> | undefined = () => undefined;
  #isPushing = false;

  /** From here on pages can subscribe. */
  open(registrar: Registrar, mainWindow: () => Pick<Window, 'send'> | undefined): void {
    this.#mainWindow = mainWindow;
    registrar.handle('LOGS_SET_SUBSCRIBED', (on, page): undefined => {
      this.setLogSubscribed(page, on === true);
    });
  }

  /** The logger's hook. A line that is logged by the push itself isn't pushed. */
  readonly onEntry = (entry: LogEntry): void => {
    if (this.#isPushing || !this.hasLogSubscribers()) return;
    this.#isPushing = true;
    try {
      send(this.#mainWindow(), 'LOGS_PUSH', entry);
    } finally {
      this.#isPushing = false;
    }
  };

  hasLogSubscribers(): boolean {
    return this.#counts.size > 0;
  }

  setLogSubscribed(page: Page, on: boolean): void {
    const count = (this.#counts.get(page) ?? 0) + (on ? 1 : -1);
    if (count <= 0) this.#counts.delete(page);
    else this.#counts.set(page, count);
    if (on) this.#forgetWithPage(page);
  }

  /** A page that is left or closed doesn't unsubscribe. */
  #forgetWithPage(page: Page): void {
    if (this.#watched.has(page)) return;
    this.#watched.add(page);
    for (const end of ['navigated', 'closed'] as const) page.on(end, () => this.#counts.delete(page));
  }
}
