// Keeps a window open that the user wants to close, until the main process agrees. The browser asks a page of ours before it
// goes, and that page says no.

import type { Session } from '../browser/browser.ts';
import type { Window } from '../index.ts';
import type { PageChannel } from './channel.ts';

export class CloseGuard {
  readonly #channel: PageChannel;
  readonly #devtools: Session['send'];
  #ask: Window['mayClose'];
  #isAsking = false;

  constructor(channel: PageChannel, devtools: Session['send']) {
    this.#channel = channel;
    this.#devtools = devtools;
  }

  get ask(): Window['mayClose'] {
    return this.#ask;
  }

  set ask(ask) {
    const changes = (ask === undefined) !== (this.#ask === undefined);
    this.#ask = ask;
    if (changes) this.#tellPage();
  }

  /** A page has spoken, perhaps a new one. */
  pageSpoke(): void {
    if (this.#ask) this.#tellPage();
  }

  /** The browser wants to know whether the page may go; it shows its own question unless it is answered. */
  async answer(isLoading: boolean, close: () => Promise<void>): Promise<void> {
    const ask = this.#ask;
    const accept = isLoading || !ask;
    await this.#devtools('Page.handleJavaScriptDialog', { accept });
    if (accept || this.#isAsking) return;
    this.#isAsking = true;
    try {
      if (await ask()) await close();
    } finally {
      this.#isAsking = false;
    }
  }

  /** A page can say no only once the user, or we in their name, have done something there. */
  #tellPage(): void {
    this.#channel.call('holdOpen', this.#ask !== undefined).catch(() => {}); // the next page will hear it
  }
}
