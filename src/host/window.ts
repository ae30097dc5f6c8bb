// One window: its page and the main process's end of the channel to it. Only the main process decides which page that is:
// the page itself can load anew, but not leave.

import { randomUUID } from 'node:crypto';
import type { PageTarget, PausedRequest, Session } from './browser.ts';
import type { Fail } from './failure.ts';
import type { Content, Look, Off, Rect, Window, WindowEvents, WindowState } from './index.ts';
import { Listeners } from './listeners.ts';
import { MEDIA_SCHEME, OWN_ORIGIN } from './origins.ts';
import { Outbox } from './outbox.ts';
import { type FromPage, linkSource, type PageLook, type ToPage } from './pageLink.ts';
import { START_ADDRESS } from './pageServer.ts';
import { placementOf, WindowPlace } from './windowPlace.ts';

/** Its document is the text that the window holds. */
const INLINE_ADDRESS = `${OWN_ORIGIN}/@inline`;
/**
 * `Runtime.addBinding` puts a function of this name into the page; calling it with a string raises
 * `Runtime.bindingCalled` here.
 */
const BINDING = 'toMainProcess';

/**
 * What a window needs from its host. `answer` serves both `invoke`, whose result goes back to the
 * page, and `send`, whose result is dropped.
 */
export interface WindowNeeds {
  readonly fail: Fail;
  readonly log: (error: unknown) => void;
  mediaAddress(address: string): string;
  answer(from: Window, channel: string, args: readonly unknown[]): Promise<unknown>;
  looked(look: PageLook): void;
  screensChanged(): void;
}

/**
 * Steers one page through its debugging session. Commands leave through `#send`; what the page
 * says arrives through the binding and ends in `#hear`; messages to the page go through `#outbox`,
 * which calls `receive` on the page's entry object. `link` has to end before a page loads that is
 * to be connected.
 */
export class HostWindow implements Window {
  /**
   * Also the id of the page's main frame, which is how events of inner frames are told apart.
   */
  readonly id: string;
  alive = true;
  crashed = false;
  address = '';
  readonly #session: Session;
  readonly #needs: WindowNeeds;
  readonly #events: Listeners<WindowEvents>;
  /**
   * The hyphens go because the name is used as an identifier in scripts, as in `link3f….receive`.
   */
  readonly #entry = `link${randomUUID().replaceAll('-', '')}`;
  /**
   * Scripts of the page can call the binding too, so a message counts only with this at its front.
   */
  readonly #secret = randomUUID();
  /**
   * The `?.` makes this do nothing in a document that has no entry object.
   */
  readonly #outbox = new Outbox((messages) => {
    const expression = `globalThis.${this.#entry}?.receive(${JSON.stringify(messages)})`;
    return this.#session.send('Runtime.evaluate', { expression });
  });
  readonly #place: WindowPlace;
  /** The first page has spoken. */
  readonly #connected = Promise.withResolvers<void>();
  /** What the window is meant to show, without a fragment. */
  #document = START_ADDRESS;
  /**
   * Kept after the load, since a reload asks for the inline document again.
   */
  #html = '';

  constructor(target: PageTarget, needs: WindowNeeds) {
    this.id = target.id;
    this.#session = target.session;
    this.#needs = needs;
    this.#events = new Listeners(needs.log);
    // `#send` is declared further down, but as a field it is set before this body runs.
    this.#place = new WindowPlace(this.#send, (state) => void this.#events.emit('state', state));
    target.onClosed(() => {
      this.alive = false;
      void this.#events.emit('closed');
    });
    const { session } = target;
    session.on('Fetch.requestPaused', (request) => {
      this.#letThrough(request).catch((error) => this.#complain(error));
    });
    session.on('Runtime.bindingCalled', ({ payload }) => {
      // The text is compared before it is parsed. `["<secret>","send","c",[1]]` reaches `#hear` as
      // `["send","c",[1]]`.
      if (payload.startsWith(`["${this.#secret}",`)) this.#hear(JSON.parse(payload).slice(1));
    });
    session.on('Page.frameNavigated', ({ frame }) => {
      if (frame.parentId) return;
      // The protocol reports the fragment apart from the address, with its `#`.
      this.address = frame.url + (frame.urlFragment ?? '');
      void this.#events.emit('navigated');
    });
    // Changes of the fragment and of the history bring no `frameNavigated`, so the address is kept
    // up here.
    session.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
      if (frameId === this.id) this.address = url;
    });
    session.on('Page.loadEventFired', () => {
      // The start page, and whatever loads before the first navigation, don't count as loaded
      // content.
      if (!['', START_ADDRESS].includes(this.address)) void this.#events.emit('loaded');
    });
    session.on('Runtime.exceptionThrown', ({ exceptionDetails: { exception, text } }) =>
      needs.log(new Error(`${this.address}: ${exception?.description ?? text}`)),
    );
    session.on('Inspector.targetCrashed', () => {
      this.crashed = true;
      this.#outbox.startOver();
      void this.#events.emit('crashed');
    });
  }

  get state(): WindowState {
    return this.#place.state;
  }

  /** Puts a new window where it belongs. */
  place(bounds: Partial<Rect>, look: Look): Promise<void> {
    return this.#place.begin(bounds, look);
  }

  /** Connects every page that loads once this has ended. */
  async link({ bridge = '', args = [] }: Look): Promise<void> {
    const facts = { binding: BINDING, entry: this.#entry, secret: this.#secret, origin: OWN_ORIGIN, args };
    // Never resolves; it can only make the race below fail.
    const blocked = Promise.withResolvers<never>();
    const off = this.on('crashed', () => blocked.reject(this.#needs.fail('PAGE_NOT_STARTED', START_ADDRESS)));
    const linked = Promise.all([
      this.#send('Page.enable'),
      this.#send('Inspector.enable'),
      this.#send('Runtime.enable'),
      this.#send('Runtime.addBinding', { name: BINDING }),
      this.#send('Page.addScriptToEvaluateOnNewDocument', { source: linkSource(facts, bridge) }),
      this.#send('Fetch.enable', { patterns: [{ resourceType: 'Document' }, { urlPattern: `${MEDIA_SCHEME}*` }] }),
    ]);
    // Nothing answers any more once the process of the page is gone.
    await Promise.race([linked, blocked.promise]).finally(off);
  }

  /** Resolves with the next end of a load, good or bad. */
  async #loaded(): Promise<void> {
    const { promise, resolve } = Promise.withResolvers<keyof WindowEvents>();
    // The first event decides, as a promise settles once. Afterwards all three listeners are
    // removed, so that waiting leaves none behind.
    const ends = (['loaded', 'crashed', 'closed'] as const).map((event) => this.on(event, () => resolve(event)));
    const end = await promise;
    for (const off of ends) off();
    if (end === 'closed') throw this.#needs.fail('WINDOW_CLOSED', this.address);
    if (end === 'crashed') throw this.#needs.fail('PAGE_NOT_LOADED', this.address);
  }

  async load(page: Content): Promise<void> {
    // Throws for a foreign origin before anything has changed.
    const url = this.#addressOf(page);
    // Listening starts before the navigation, or a quick load could end unheard.
    const loaded = this.#loaded();
    loaded.catch(() => {}); // awaited below unless the navigation fails first
    this.crashed = false;
    // Set before navigating, because `#letThrough` stops a main frame's request for any other
    // address. Requests carry no fragment, so `/x.html#top` is kept as `/x.html`.
    [this.#document = ''] = url.split('#', 1);
    const { errorText, loaderId } = await this.#send('Page.navigate', { url });
    if (errorText) throw this.#needs.fail('PAGE_NOT_LOADED', `${url} (${errorText})`);
    // No load event follows in that case, so waiting for one would hang.
    if (!loaderId) return; // only the fragment changed
    await loaded;
    // The user has keys that go back to the page before.
    await this.#send('Page.resetNavigationHistory');
  }

  async reload(): Promise<void> {
    // A crashed page has no process to reload it, so its content is loaded afresh. Inline content
    // has to be passed as HTML, for its address alone would leave `load` without the text.
    if (this.crashed) return this.load(this.address === INLINE_ADDRESS ? { html: this.#html } : this.address);
    const loaded = this.#loaded();
    await Promise.all([loaded, this.#send('Page.reload')]);
  }

  /**
   * Gives the script's value, waiting first if it is a promise: both `2` and `Promise.resolve(2)`
   * give 2. The value crosses as JSON, so handles to page objects don't come back.
   */
  async run<T>(script: string): Promise<T> {
    const { result, exceptionDetails } = await this.#send('Runtime.evaluate', {
      expression: script,
      awaitPromise: true,
      returnByValue: true,
      userGesture: true,
    });
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
    return result.value as T;
  }

  /**
   * Trailing undefined arguments are cut off: `1, undefined` goes as `[1]`, and undefined alone as
   * `[]`, since `findLastIndex` then gives -1. Arguments that JSON can't hold, such as cycles, are
   * logged instead of thrown.
   */
  send(channel: string, ...args: unknown[]): void {
    try {
      // JSON would turn undefined into null.
      this.#tell({ channel, args: args.slice(0, args.findLastIndex((one) => one !== undefined) + 1) });
    } catch (error) {
      this.#needs.log(error);
    }
  }

  async picture(): Promise<Buffer> {
    const { data } = await this.#send('Page.captureScreenshot');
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

  on<E extends keyof WindowEvents>(event: E, listener: (...args: WindowEvents[E]) => unknown): Off {
    return this.#events.on(event, listener);
  }

  async close(): Promise<void> {
    if (!this.alive) return;
    // Waits for the event and not for the command's answer, and listens before sending so that the
    // event can't be missed.
    const closed = new Promise<void>((resolve) => this.on('closed', resolve));
    this.#session.send('Target.closeTarget', { targetId: this.id }).catch(() => {}); // the window may go before it answers
    await closed;
  }

  /** Opens another window from this one, the only way to one without tabs and address bar. */
  async openAnother(bounds: Partial<Rect>): Promise<void> {
    // `openWindow` belongs to the entry object, which exists once the link script has run in a
    // page.
    await this.#connected.promise;
    const features = ['popup', 'noopener', ...Object.entries(placementOf(bounds)).map((pair) => pair.join('='))];
    const expression = `${this.#entry}.openWindow(${JSON.stringify(START_ADDRESS)}, ${JSON.stringify(features.join())})`;
    // Without a user gesture the browser may block the popup.
    const { exceptionDetails } = await this.#send('Runtime.evaluate', { expression, userGesture: true });
    if (exceptionDetails) throw new Error(exceptionDetails.text);
  }

  async writeClipboard(text: string): Promise<boolean> {
    // Browsers refuse clipboard writes from a document without focus, so an unfocused window
    // pretends to have it meanwhile. The state is read once, so that switching on and off always
    // go together. Gives false when the write is refused.
    const { focused } = this.state;
    const emulateFocus = (enabled: boolean) => this.#send('Emulation.setFocusEmulationEnabled', { enabled });
    if (!focused) await emulateFocus(true);
    try {
      return await this.run<boolean>(
        `navigator.clipboard.writeText(${JSON.stringify(text)}).then(() => true, () => false)`,
      );
    } finally {
      if (!focused) await emulateFocus(false);
    }
  }

  /** While a message box waits for its answer, the window behind it takes no input. */
  async ignoreInput(ignore: boolean): Promise<void> {
    await this.#send('Input.setIgnoreInputEvents', { ignore });
  }

  blocked(address: string): void {
    void this.#events.emit('blocked', address);
  }

  /** Decides about a request for a document or local media before it leaves. */
  async #letThrough({ requestId, request: { url }, frameId }: PausedRequest): Promise<void> {
    // `body` has to be base64, as the protocol demands.
    const answer = (responseCode: number, name: string, value: string, body = '') =>
      this.#send('Fetch.fulfillRequest', { requestId, responseCode, responseHeaders: [{ name, value }], body });
    if (url.startsWith(MEDIA_SCHEME)) {
      // Comes first, because media may be asked for by any frame and never equals `#document`.
      await answer(307, 'Location', this.#needs.mediaAddress(url));
    } else if (frameId === this.id && url !== this.#document) {
      // The window itself tries to go elsewhere. Aborting leaves the present page in place; inner
      // frames aren't held to `#document`.
      this.blocked(url);
      await this.#send('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
    } else if (url === INLINE_ADDRESS) {
      await answer(200, 'Content-Type', 'text/html; charset=utf-8', Buffer.from(this.#html).toString('base64'));
    } else {
      await this.#send('Fetch.continueRequest', { requestId });
    }
  }

  /**
   * Also stores inline HTML for `#letThrough` to serve. Relative addresses are resolved first, so
   * `//other.example/x` is seen as foreign and refused.
   */
  #addressOf(page: Content): string {
    if (typeof page !== 'string') {
      this.#html = page.html;
      return INLINE_ADDRESS;
    }
    const url = new URL(page, OWN_ORIGIN);
    if (url.origin !== OWN_ORIGIN) throw this.#needs.fail('PAGE_NOT_LOADED', page);
    return url.href;
  }

  /**
   * An arrow function, so that `WindowPlace` can call it without losing `this`. After the window
   * has closed, a failure of any command becomes `WINDOW_CLOSED`.
   */
  readonly #send: Session['send'] = async (method, ...params) => {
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

  #tell(message: ToPage): void {
    this.#outbox.add(JSON.stringify(message));
  }

  #hear(message: FromPage): void {
    switch (message[0]) {
      case 'invoke': {
        const [, id, channel, args] = message;
        void this.#reply(id, () => this.#needs.answer(this, channel, args));
        break;
      }
      case 'send':
        // The page expects no reply, so a failure can only be logged.
        this.#needs.answer(this, message[1], message[2]).catch(this.#needs.log);
        break;
      case 'path':
        // The same number names the file in the page and the reply to it.
        void this.#reply(message[1], () => this.#pathOf(message[1]));
        break;
      case 'look':
        // Later looks resolve it again, which has no effect.
        this.#connected.resolve();
        this.#needs.looked(message[1]);
        this.#place.measure(message[1]).catch((error) => this.#complain(error));
        break;
      case 'screens':
        this.#needs.screensChanged();
        break;
      case 'leave':
        this.blocked(message[1]);
    }
  }

  /**
   * Sends back the value or the error under the page's number. A value that JSON can't hold fails
   * inside the `try` and so still gets an error reply. Anything may be thrown: the string `x`
   * gives the message `x`, and null gives `null`.
   */
  async #reply(id: number, answer: () => Promise<unknown>): Promise<void> {
    try {
      this.#tell({ id, value: await answer() });
    } catch (error) {
      const { message = String(error), code, detail } = (error ?? {}) as Partial<Error & Record<string, unknown>>;
      this.#tell({ id, error: { message, code, detail: plain(detail) } });
    }
  }

  async #pathOf(id: number): Promise<string> {
    // Without `returnByValue` the file comes back as a handle, which `DOM.getFileInfo` needs. A
    // result without one gives an empty path.
    const { result } = await this.#send('Runtime.evaluate', { expression: `${this.#entry}.file(${id})` });
    const { objectId } = result;
    if (!objectId) return '';
    try {
      return (await this.#send('DOM.getFileInfo', { objectId })).path;
    } finally {
      // Held any longer, a pasted picture would stay in memory.
      await this.#send('Runtime.releaseObject', { objectId });
    }
  }
}

/** A copy that can cross to the page, or nothing. */
function plain(value: unknown): unknown {
  try {
    // For undefined, `stringify` gives undefined, which `parse` rejects, so it ends in the `catch`
    // just as cycles do.
    return JSON.parse(JSON.stringify(value));
  } catch {
    return undefined;
  }
}
