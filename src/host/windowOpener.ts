// Brings up windows: the first one with a new browser process, later ones from a living window, since only those have
// neither tabs nor address bar. A window that nobody here asked for closes before it has sent a request.

import { setTimeout as wait } from 'node:timers/promises';
import { type Browser, type BrowserOptions, type PageTarget, startBrowser } from './browser.ts';
import type { Fail } from './failure.ts';
import type { Rect } from './index.ts';
import { OWN_ORIGIN } from './origins.ts';
import { START_ADDRESS } from './pageServer.ts';
import type { HostWindow } from './window.ts';

/** What our own pages may do without the browser asking the user. */
const permissions = ['clipboard-write', 'microphone', 'notifications', 'window-management'];
/** A page that hangs opens no window. */
const PATIENCE_MS = 4000;

export interface OpenerNeeds {
  readonly start: Omit<BrowserOptions, 'address' | 'bounds'>;
  readonly windows: ReadonlySet<HostWindow>;
  readonly fail: Fail;
  readonly log: (error: unknown) => void;
}

/** The window that is being opened. */
interface Expected {
  readonly arrived: PromiseWithResolvers<PageTarget | undefined>;
  /** Known when the browser itself makes the window; otherwise that is the one which asks for the start page. */
  readonly id?: Promise<string | undefined>;
}

export class WindowOpener {
  browser: Browser | undefined;
  readonly #needs: OpenerNeeds;
  #expected: Expected | undefined;

  constructor(needs: OpenerNeeds) {
    this.#needs = needs;
  }

  /** Gives a window that shows the empty start page. One at a time: the next to arrive counts as the one asked for. */
  async open(bounds: Partial<Rect>): Promise<PageTarget> {
    return (await this.#openAnother(bounds)) ?? (await this.#openFirst(bounds));
  }

  /** Ends the browser; tells whether it had crashed, or nothing if none was running. */
  async end(): Promise<boolean | undefined> {
    const { browser } = this;
    await browser?.close();
    if (!browser || this.browser !== browser) return undefined;
    this.browser = undefined;
    return browser.ended;
  }

  async #openFirst(bounds: Partial<Rect>): Promise<PageTarget> {
    const { start, fail, log } = this.#needs;
    await this.end();
    try {
      this.browser = await startBrowser(
        { ...start, address: START_ADDRESS, bounds },
        (page) => void this.#receive(page),
      );
    } catch (error) {
      throw fail('BROWSER_NOT_STARTED', (error as Error).message);
    }
    for (const name of permissions) {
      this.browser
        .send('Browser.setPermission', { permission: { name }, setting: 'granted', origin: OWN_ORIGIN })
        .catch(log);
    }
    return this.browser.firstPage;
  }

  /** Undefined when there is no living window any more. */
  async #openAnother(bounds: Partial<Rect>): Promise<PageTarget | undefined> {
    const { browser } = this;
    const { windows } = this.#needs;
    if (!browser || windows.size === 0) return undefined;
    const arrived = Promise.withResolvers<PageTarget | undefined>();
    const gone = () => {
      arrived.resolve(undefined);
      return undefined;
    };
    browser.ended.then(gone);
    this.#expected = { arrived };
    const opener = [...windows].find(({ crashed }) => !crashed);
    const asked = opener?.openAnother(bounds).then(
      () => arrived.promise,
      () => {},
    );
    await Promise.race([arrived.promise, asked, wait(opener ? PATIENCE_MS : 0, undefined, { ref: false })]);
    if (this.#expected?.arrived === arrived) {
      // No page could open it. An ordinary browser window is better than none.
      const create = async () => {
        try {
          return (await browser.send('Target.createTarget', { url: START_ADDRESS, newWindow: true })).targetId;
        } catch {
          return gone();
        }
      };
      this.#expected = { arrived, id: create() };
    }
    return arrived.promise;
  }

  async #receive(target: PageTarget): Promise<void> {
    const { session, id, opener } = target;
    const { windows, fail } = this.#needs;
    const expected = this.#expected;
    const arrive = () => {
      this.#expected = undefined;
      expected?.arrived.resolve(target);
    };
    const letGo = ({ requestId }: FirstAddress) => {
      // By then the window may have been sent elsewhere.
      if (requestId) session.send('Fetch.continueRequest', { requestId }).catch(() => {});
    };
    const first = firstAddress(target);
    first.catch(() => {}); // awaited below unless the browser says that this is the one
    try {
      if (expected?.id && (await expected.id) === id) {
        first.then(letGo, () => {});
        return arrive();
      }
      const { address, requestId } = await first;
      if (requestId && address === START_ADDRESS && expected && !expected.id && expected === this.#expected) {
        letGo({ address, requestId });
        return arrive();
      }
      for (const window of windows) if (window.id === opener) window.blocked(address);
      if (requestId) await session.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
      await this.browser?.send('Target.closeTarget', { targetId: id });
    } catch {
      // It closed by itself, perhaps the one that we wait for.
      expected?.arrived.reject(fail('WINDOW_CLOSED', START_ADDRESS));
    }
  }
}

interface FirstAddress {
  readonly address: string;
  /** Of the request that has not left yet. */
  readonly requestId?: string;
}

/** Lets a new window start and tells where it wants to go. */
function firstAddress({ id, session, onClosed }: PageTarget): Promise<FirstAddress> {
  const { promise, resolve, reject } = Promise.withResolvers<FirstAddress>();
  session.on('Fetch.requestPaused', ({ frameId, request, requestId }) => {
    if (frameId === id) resolve({ address: request.url, requestId });
  });
  session.on('Page.loadEventFired', () => resolve({ address: 'about:blank' }));
  onClosed(() => reject(new Error('closed')));
  const started = [
    session.send('Fetch.enable', { patterns: [{ resourceType: 'Document' }] }),
    session.send('Page.enable'),
    session.send('Runtime.runIfWaitingForDebugger'),
  ];
  // The answers come only after the first request, if at all.
  for (const command of started) command.catch(() => {});
  return promise;
}
