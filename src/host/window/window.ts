// One window: its page and the main process's end of the channel to it. Only the main process decides which page that is:
// the page itself can load anew, but not leave.

import type { PageTarget, PausedRequest, Session } from '../browser/browser.ts';
import type { Fail } from '../failure.ts';
import type { Content, EditCommand, Look, Off, Rect, Window, WindowEvents, WindowState } from '../index.ts';
import { Listeners } from '../listeners.ts';
import { MEDIA_SCHEME, OWN_ORIGIN } from '../origins.ts';
import { PageChannel, type Remark } from './channel.ts';
import { CloseGuard } from './closeGuard.ts';
import type { PageLook } from './pageLink.ts';
import type { MenuItem } from './pageMenu.ts';
import { START_ADDRESS } from './pageServer.ts';
import { PageServices } from './pageServices.ts';
import { placementOf, WindowPlace } from './windowPlace.ts';

/** Its document is the text that the window holds. */
const INLINE_ADDRESS = `${OWN_ORIGIN}/@inline`;
/** The browser's own page for a load that failed. */
const ERROR_ADDRESS = 'chrome-error:';

export interface WindowNeeds {
  readonly fail: Fail;
  readonly log: (error: unknown) => void;
  mediaAddress(address: string): string;
  answer(from: Window, channel: string, args: readonly unknown[]): Promise<unknown>;
  looked(look: PageLook): void;
  screensChanged(): void;
}

export class HostWindow implements Window {
  readonly id: string;
  alive = true;
  crashed = false;
  address = '';
  readonly #session: Session;
  readonly services: PageServices;
  readonly #needs: WindowNeeds;
  readonly #events: Listeners<WindowEvents>;
  readonly #channel: PageChannel;
  readonly #closeGuard: CloseGuard;
  readonly #place: WindowPlace;
  /** The first page has spoken. */
  readonly #connected = Promise.withResolvers<void>();
  /** What the window is meant to show, without a fragment. */
  #document = START_ADDRESS;
  #html = '';
  /** Whether the document in the window is one that the main process loaded. */
  #isOurs = false;
  /** How many loads that the main process asked for are under way. */
  #loads = 0;
  #title = '';

  constructor(target: PageTarget, needs: WindowNeeds) {
    this.id = target.id;
    this.#session = target.session;
    this.#needs = needs;
    this.#events = new Listeners(needs.log);
    this.#channel = new PageChannel(target.session, {
      send: this.devtools,
      log: needs.log,
      answer: (channel, args) => needs.answer(this, channel, args),
      hear: (remark) => this.#hear(remark),
    });
    this.services = new PageServices(this.#channel, this.devtools, target.id);
    this.#closeGuard = new CloseGuard(this.#channel, this.devtools);
    this.#place = new WindowPlace(this.devtools, (state) => void this.#events.emit('state', state));
    target.onClosed(() => {
      this.alive = false;
      this.#channel.closed(needs.fail('WINDOW_CLOSED', this.address));
      void this.#events.emit('closed');
    });
    const { session } = target;
    session.on('Fetch.requestPaused', (request) => {
      this.#letThrough(request).catch((error) => this.#complain(error));
    });
    session.on('Page.frameNavigated', ({ frame }) => {
      if (frame.parentId) return;
      this.#channel.left();
      const address = frame.url + (frame.urlFragment ?? '');
      this.#isOurs = isOurs(address);
      if (!this.#isOurs) return this.#takeBack(address);
      this.address = address;
      void this.#events.emit('navigated');
    });
    session.on('Page.javascriptDialogOpening', ({ type }) => {
      if (type !== 'beforeunload') return;
      this.#closeGuard.answer(this.#loads > 0, () => this.close()).catch((error) => this.#complain(error));
    });
    session.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
      if (frameId === this.id) this.address = url;
    });
    session.on('Page.loadEventFired', () => {
      if (this.#isOurs && !this.address.startsWith(START_ADDRESS)) void this.#events.emit('loaded');
    });
    session.on('Runtime.exceptionThrown', ({ exceptionDetails: { exception, text } }) =>
      needs.log(new Error(`${this.address}: ${exception?.description ?? text}`)),
    );
    session.on('Inspector.targetCrashed', () => {
      this.crashed = true;
      this.#channel.crashed();
      void this.#events.emit('crashed');
    });
  }

  get state(): WindowState {
    return this.#place.state;
  }

  get mayClose(): Window['mayClose'] {
    return this.#closeGuard.ask;
  }

  set mayClose(ask) {
    this.#closeGuard.ask = ask;
  }

  /** Puts a new window where it belongs. */
  place(bounds: Partial<Rect>, look: Look): Promise<void> {
    return this.#place.begin(bounds, look);
  }

  /** Connects every page that loads once this has ended. */
  async link(look: Look): Promise<void> {
    const blocked = Promise.withResolvers<never>();
    const off = this.on('crashed', () => blocked.reject(this.#needs.fail('PAGE_NOT_STARTED', START_ADDRESS)));
    const linked = Promise.all([
      this.devtools('Page.enable'),
      this.devtools('Inspector.enable'),
      this.#channel.open(look),
      this.devtools('Fetch.enable', { patterns: [{ resourceType: 'Document' }, { urlPattern: `${MEDIA_SCHEME}*` }] }),
    ]);
    // Nothing answers any more once the process of the page is gone.
    await Promise.race([linked, blocked.promise]).finally(off);
  }

  /** Resolves with the next end of a load, good or bad. */
  async #loaded(): Promise<void> {
    const { promise, resolve } = Promise.withResolvers<keyof WindowEvents>();
    const ends = (['loaded', 'crashed', 'closed'] as const).map((event) => this.on(event, () => resolve(event)));
    const end = await promise;
    for (const off of ends) off();
    if (end === 'closed') throw this.#needs.fail('WINDOW_CLOSED', this.address);
    if (end === 'crashed') throw this.#needs.fail('PAGE_NOT_LOADED', this.address);
  }

  async load(page: Content): Promise<void> {
    const url = this.#addressOf(page);
    this.crashed = false;
    [this.#document = ''] = url.split('#', 1);
    await this.#whileLoading(async (loaded) => {
      const { errorText, loaderId } = await this.devtools('Page.navigate', { url });
      if (errorText) throw this.#needs.fail('PAGE_NOT_LOADED', `${url} (${errorText})`);
      if (!loaderId) return; // only the fragment changed
      await loaded;
      // The user has keys that go back to the page before.
      await this.devtools('Page.resetNavigationHistory');
    });
  }

  async reload(): Promise<void> {
    if (this.crashed) return this.#loadAgain();
    await this.#whileLoading((loaded) => Promise.all([loaded, this.devtools('Page.reload')]));
  }

  #loadAgain(): Promise<void> {
    return this.load(this.address === INLINE_ADDRESS ? { html: this.#html } : this.address);
  }

  async #whileLoading(load: (loaded: Promise<void>) => Promise<unknown>): Promise<void> {
    const loaded = this.#loaded();
    loaded.catch(() => {}); // awaited unless the navigation fails first
    this.#loads += 1;
    try {
      await load(loaded);
    } finally {
      this.#loads -= 1;
    }
  }

  /** A frame has brought its own document here. It learns nothing, and ours comes back. */
  #takeBack(address: string): void {
    this.blocked(address);
    if (this.address && !this.address.startsWith(START_ADDRESS)) {
      this.#loadAgain().catch((error) => this.#complain(error));
    }
  }

  run<T>(script: string): Promise<T> {
    return this.#channel.run(script);
  }

  send(channel: string, ...args: unknown[]): void {
    try {
      // JSON would turn undefined into null.
      this.#channel.tell({ channel, args: args.slice(0, args.findLastIndex((one) => one !== undefined) + 1) });
    } catch (error) {
      this.#needs.log(error);
    }
  }

  get title(): string {
    return this.#title;
  }

  async setTitle(title: string): Promise<void> {
    this.#title = title;
    await this.run(`void (document.title = ${JSON.stringify(title)})`);
  }

  async picture(): Promise<Buffer> {
    const { data } = await this.devtools('Page.captureScreenshot');
    return Buffer.from(data, 'base64');
  }

  show(): Promise<void> {
    return this.#place.show();
  }

  hide(): Promise<void> {
    return this.#place.hide();
  }

  setBounds(bounds: Partial<Rect>): Promise<void> {
    return this.#place.setBounds(bounds);
  }

  maximize(): Promise<void> {
    return this.#place.maximize();
  }

  setFullscreen(on: boolean): Promise<void> {
    return this.#place.setFullscreen(on);
  }

  on<E extends keyof WindowEvents>(event: E, listener: (...args: WindowEvents[E]) => unknown): Off {
    return this.#events.on(event, listener);
  }

  async close(): Promise<void> {
    if (!this.alive) return;
    const closed = new Promise<void>((resolve) => this.on('closed', resolve));
    this.#session.send('Target.closeTarget', { targetId: this.id }).catch(() => {}); // the window may go before it answers
    await closed;
  }

  /** Opens another window from this one, the only way to one without tabs and address bar. */
  async openAnother(address: string, bounds: Partial<Rect>): Promise<void> {
    await this.#connected.promise;
    const features = ['popup', 'noopener', ...Object.entries(placementOf(bounds)).map((pair) => pair.join('='))];
    await this.#channel.call('openWindow', address, features.join());
  }

  menu(items: readonly MenuItem[], at: { readonly x: number; readonly y: number }): Promise<string | undefined> {
    return this.services.menu(items, at);
  }

  edit(command: EditCommand): Promise<void> {
    return this.services.edit(command);
  }

  resource(address: string): Promise<Buffer> {
    return this.services.resource(address);
  }

  /** While a message box waits for its answer, the window behind it takes no input. */
  async ignoreInput(ignore: boolean): Promise<void> {
    await this.devtools('Input.setIgnoreInputEvents', { ignore });
  }

  blocked(address: string): void {
    void this.#events.emit('blocked', address);
  }

  /** Decides about a request for a document or local media before it leaves. */
  async #letThrough({ requestId, request: { url }, frameId }: PausedRequest): Promise<void> {
    const answer = (responseCode: number, name: string, value: string, body = '') =>
      this.devtools('Fetch.fulfillRequest', { requestId, responseCode, responseHeaders: [{ name, value }], body });
    if (url.startsWith(MEDIA_SCHEME)) {
      await answer(307, 'Location', this.#needs.mediaAddress(url));
    } else if (frameId === this.id && url !== this.#document) {
      this.blocked(url);
      await this.devtools('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
    } else if (url === INLINE_ADDRESS) {
      await answer(200, 'Content-Type', 'text/html; charset=utf-8', Buffer.from(this.#html).toString('base64'));
    } else {
      await this.devtools('Fetch.continueRequest', { requestId });
    }
  }

  #addressOf(page: Content): string {
    if (typeof page !== 'string') {
      this.#html = page.html;
      return INLINE_ADDRESS;
    }
    const url = new URL(page, OWN_ORIGIN);
    if (url.origin !== OWN_ORIGIN) throw this.#needs.fail('PAGE_NOT_LOADED', page);
    return url.href;
  }

  /** Speaks DevTools with the page. */
  readonly devtools: Session['send'] = async (method, ...params) => {
    try {
      return await this.#session.send(method, ...params);
    } catch (error) {
      throw this.alive ? error : this.#needs.fail('WINDOW_CLOSED', this.address);
    }
  };

  /** What goes wrong with a window that is gone interests nobody. */
  #complain(error: unknown): void {
    if (this.alive) this.#needs.log(error);
  }

  #hear(remark: Remark): void {
    switch (remark[0]) {
      case 'look':
        this.#title = remark[1].title;
        this.#connected.resolve();
        this.#needs.looked(remark[1]);
        this.#place.measure(remark[1]).catch((error) => this.#complain(error));
        this.#closeGuard.pageSpoke();
        break;
      case 'screens':
        this.#needs.screensChanged();
        break;
      case 'leave':
        void this.#events.emit(remark[2] ? 'followed' : 'blocked', remark[1]);
        break;
      case 'reload':
        this.reload().catch((error) => this.#complain(error));
        break;
      case 'context':
        void this.#events.emit('context', remark[1]);
        break;
      case 'notice':
        this.services.noticed(remark[1], remark[2]);
    }
  }
}

const isOurs = (address: string) => address.startsWith(`${OWN_ORIGIN}/`) || address.startsWith(ERROR_ADDRESS);
