// Brings up windows: the first one with a new browser process, later ones from a living window, since only those have
// neither tabs nor address bar. Each begins on an address that nobody can guess; a window that begins anywhere else was
// asked for by a page, so it closes before it has sent a request or shown anything.

import { randomUUID } from 'node:crypto';
import { setTimeout as wait } from 'node:timers/promises';
import type { Fail } from '../failure.ts';
import type { Rect } from '../index.ts';
import { OWN_ORIGIN } from '../origins.ts';
import { START_ADDRESS } from '../window/pageServer.ts';
import type { HostWindow } from '../window/window.ts';
import { within } from '../within.ts';
import { type Browser, type BrowserOptions, type PageTarget, startBrowser } from './browser.ts';
import type { KeptBrowser, KeptWindow } from './handover.ts';
import { beginAnew, dropForeignLock, isNewer, lastVersionIn } from './profile.ts';

/** What our own pages may do without the browser asking the user. */
const permissions = ['clipboard-write', 'idle-detection', 'microphone', 'notifications', 'window-management'];
/** A page that hangs opens no window. */
const PAGE_PATIENCE_MS = 4000;
const PATIENCE_MS = 30_000;
/** Windows are gone a moment before their browser. */
const EXIT_PATIENCE_MS = 300;
/** So long may a window that nobody here asked for keep to itself where it wants to go. */
const LONGEST_SECRET_MS = 1000;

export interface OpenerNeeds {
  readonly start: Omit<BrowserOptions, 'address' | 'bounds'>;
  readonly windows: ReadonlySet<HostWindow>;
  /** With a window of the run before. */
  readonly kept?: KeptBrowser | undefined;
  readonly fail: Fail;
  readonly log: (error: unknown) => void;
}

/** The window that is being opened. */
interface Expected {
  readonly address: string;
  readonly arrived: PromiseWithResolvers<PageTarget | undefined>;
}

const newStartAddress = () => START_ADDRESS + randomUUID();

export class WindowOpener {
  browser: Browser | undefined;
  /** Also after its end. */
  #latest: Browser | undefined;
  readonly #needs: OpenerNeeds;
  readonly #over = new AbortController();
  #expected: Expected | undefined;
  #kept: KeptBrowser | undefined;

  constructor(needs: OpenerNeeds) {
    this.#needs = needs;
    this.#kept = needs.kept;
  }

  /** The next window is there already, in its place. */
  get hasKeptWindow(): boolean {
    return this.#kept !== undefined;
  }

  /** Leaves the browser to the next process; `port` is where it looks for our pages. */
  async letGo(port: number): Promise<KeptWindow | undefined> {
    const { browser } = this;
    this.browser = undefined;
    if (!browser) return undefined;
    const { pipes, pid } = await browser.letGo();
    return { pipes, facts: [pid, port] };
  }

  /** Gives a window that shows the empty start page. One at a time. */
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

  /** Whether the browser went down just now. */
  async hasCrashed(): Promise<boolean> {
    return this.#latest ? within(EXIT_PATIENCE_MS, this.#latest.ended, false) : false;
  }

  /** From now on no browser starts, and one that is still starting ends. */
  stop(): void {
    this.#over.abort();
  }

  async #openFirst(bounds: Partial<Rect>): Promise<PageTarget> {
    const { fail, log } = this.#needs;
    await this.end();
    try {
      this.#latest = await this.#start(bounds);
      this.browser = this.#latest;
    } catch (error) {
      throw fail('BROWSER_NOT_STARTED', (error as Error).message);
    }
    const { send } = this.browser;
    // Even a frame could put files into the user's folder.
    send('Browser.setDownloadBehavior', { behavior: 'deny' }).catch(log);
    for (const name of permissions) {
      send('Browser.setPermission', { permission: { name }, setting: 'granted', origin: OWN_ORIGIN }).catch(log);
    }
    return this.browser.firstPage;
  }

  async #start(bounds: Partial<Rect>): Promise<Browser> {
    const { start } = this.#needs;
    const options = { ...start, address: newStartAddress(), bounds };
    const kept = this.#kept;
    this.#kept = undefined;
    const launch = (before?: KeptBrowser) =>
      startBrowser(options, (page) => void this.#receive(page), this.#over.signal, before);
    if (kept) return launch(kept);
    dropForeignLock(start.profile);
    const lastVersion = lastVersionIn(start.profile);
    const browser = await launch();
    if (!isNewer(lastVersion, browser.version)) return browser;
    await browser.close();
    beginAnew(start.profile);
    return launch();
  }

  /** Undefined when there is no living window any more. */
  async #openAnother(bounds: Partial<Rect>): Promise<PageTarget | undefined> {
    const { browser } = this;
    const { windows, fail } = this.#needs;
    if (!browser || windows.size === 0) return undefined;
    const gone = browser.ended.then(() => 'gone' as const);
    const opener = [...windows].find(({ crashed }) => !crashed);
    const fromPage = opener && this.#ask((address) => opener.openAnother(address, bounds), PAGE_PATIENCE_MS);
    // Where no page can open it, an ordinary browser window is better than none.
    const byBrowser = (url: string) => browser.send('Target.createTarget', { url, newWindow: true }).catch(() => gone);
    const window =
      (await Promise.race([fromPage, gone])) ?? (await Promise.race([this.#ask(byBrowser, PATIENCE_MS), gone]));
    if (!window) throw fail('WINDOW_CLOSED', START_ADDRESS);
    return window === 'gone' ? undefined : window;
  }

  /** Undefined when the window doesn't come. */
  async #ask(open: (address: string) => Promise<unknown>, patienceMs: number): Promise<PageTarget | undefined> {
    const expected: Expected = { address: newStartAddress(), arrived: Promise.withResolvers() };
    this.#expected = expected;
    const { promise, resolve } = expected.arrived;
    const patience = setTimeout(() => resolve(undefined), patienceMs).unref();
    open(expected.address).catch(() => resolve(undefined));
    try {
      return await promise;
    } finally {
      clearTimeout(patience);
      if (this.#expected === expected) this.#expected = undefined;
    }
  }

  async #receive(target: PageTarget): Promise<void> {
    const { session, id, opener } = target;
    const asked = this.#expected?.arrived.promise;
    try {
      const { address, requestId } = await firstAddress(target, asked);
      const expected = this.#expected;
      if (address === expected?.address) {
        // By then the window may have been sent elsewhere.
        if (requestId) session.send('Fetch.continueRequest', { requestId }).catch(() => {});
        return expected.arrived.resolve(target);
      }
      for (const window of this.#needs.windows) if (window.id === opener) window.blocked(address);
      if (requestId) await session.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
      await this.browser?.send('Target.closeTarget', { targetId: id });
    } catch {
      // It closed by itself.
    }
  }
}

interface FirstAddress {
  readonly address: string;
  /** Of the request that has not left yet. */
  readonly requestId?: string;
}

/** Lets a new window start and tells where it wants to go. As long as somebody waits for a window, it may be that one. */
async function firstAddress({ id, session, onClosed }: PageTarget, asked?: Promise<unknown>): Promise<FirstAddress> {
  const { promise, resolve, reject } = Promise.withResolvers<FirstAddress>();
  session.on('Fetch.requestPaused', ({ frameId, request, requestId }) => {
    if (frameId === id) resolve({ address: request.url, requestId });
  });
  // Some addresses need no request.
  session.on('Page.frameNavigated', ({ frame }) => {
    if (frame.id === id) resolve({ address: frame.url });
  });
  session.on('Page.loadEventFired', () => {
    // The request had left before we could hear of it.
    session.send('Target.getTargetInfo').then(({ targetInfo }) => resolve({ address: targetInfo.url }), reject);
  });
  onClosed(() => reject(new Error('closed')));
  const started = [
    session.send('Fetch.enable', { patterns: [{ resourceType: 'Document' }] }),
    session.send('Page.enable'),
    session.send('Runtime.runIfWaitingForDebugger'),
  ];
  // The answers come only after the first request, if at all.
  for (const command of started) command.catch(() => {});
  void Promise.all([asked, wait(LONGEST_SECRET_MS, undefined, { ref: false })]).then(() =>
    resolve({ address: 'about:blank' }),
  );
  return promise;
}
