// Joins the parts of the host: the browser process with its windows, the server of their pages, and the system. The
// browser starts with the first window and ends with the last one.

import { spawn } from 'node:child_process';
import { type Browser, type PageTarget, startBrowser } from './browser.ts';
import { type Fail, failWith } from './failure.ts';
import type {
  Content,
  Handler,
  Host,
  HostEvents,
  HostOptions,
  Look,
  Off,
  Question,
  Screen,
  System,
  Window,
} from './index.ts';
import { Listeners } from './listeners.ts';
import { messageBox } from './messageBox.ts';
import { OWN_ORIGIN } from './origins.ts';
import type { PageLook } from './pageLink.ts';
import { openPageServer, type PageServer, START_ADDRESS } from './pageServer.ts';
import { lockProfile } from './profileLock.ts';
import { openAddress } from './systemPrograms.ts';
import { systemFetch } from './systemProxy.ts';
import { HostWindow, type WindowNeeds } from './window.ts';

const SLEEP_CHECK_MS = 5000;
/** A gap this much longer than the check's pace means that the computer slept. */
const SLEEP_GAP_MS = 10_000;
/** What our own pages may do without the browser asking the user. */
const permissions = ['clipboard-write', 'microphone', 'window-management'];

export async function startHost(options: HostOptions): Promise<Host> {
  const fail = failWith(options.explain);
  const log = (error: unknown) => options.log?.('desktop host', error);
  const events = new Listeners<HostEvents>(log);
  const unlock = lockProfile(options.profile, process.argv.slice(2), (args) => void events.emit('started-again', args));
  if (!unlock) throw fail('ALREADY_RUNNING', options.profile);
  const server = await openPageServer(options.serve, log);
  return new DesktopHost(options, { fail, log, events, server, unlock });
}

interface Parts {
  readonly fail: Fail;
  readonly log: (error: unknown) => void;
  readonly events: Listeners<HostEvents>;
  readonly server: PageServer;
  readonly unlock: Off;
}

class DesktopHost implements Host {
  readonly windows = new Set<HostWindow>();
  readonly system: System;
  readonly #options: HostOptions;
  readonly #parts: Parts;
  readonly #handlers = new Map<string, Handler>();
  readonly #sleepCheck: NodeJS.Timeout;
  #browser: Browser | undefined;
  #screens: readonly Screen[] = [];
  #look: Pick<PageLook, 'dark' | 'languages'> = {
    dark: false,
    languages: [Intl.DateTimeFormat().resolvedOptions().locale],
  };
  /** Windows are created one after the other, so that each arrival is known to be the one asked for. */
  #creating: Promise<unknown> = Promise.resolve();
  #toCreate = 0;
  #expected: PromiseWithResolvers<PageTarget | undefined> | undefined;
  #quit: Promise<void> | undefined;

  constructor(options: HostOptions, parts: Parts) {
    this.#options = options;
    this.#parts = parts;
    this.system = this.#systemServices();
    let last = Date.now();
    this.#sleepCheck = setInterval(() => {
      const slept = Date.now() - last > SLEEP_CHECK_MS + SLEEP_GAP_MS;
      last = Date.now();
      if (slept) void parts.events.emit('resume');
    }, SLEEP_CHECK_MS).unref();
  }

  async open(page: Content, look: Look = {}): Promise<Window> {
    this.#toCreate += 1;
    const created = this.#creating.then(() => this.#create(page, look));
    this.#creating = created.then(
      () => this.#created(),
      () => this.#created(),
    );
    const { window, loaded } = await created;
    await loaded;
    return window;
  }

  handle(channel: string, answer: Handler): Off {
    this.#handlers.set(channel, answer);
    return () => {
      if (this.#handlers.get(channel) === answer) this.#handlers.delete(channel);
    };
  }

  async ask(question: Question): Promise<number> {
    const { headless, answer } = this.#options;
    if (headless) return answer ? answer(question) : (question.cancel ?? question.buttons.length - 1);
    const parent = [...this.windows].find((window) => window === question.parent);
    await parent?.ignoreInput(true);
    try {
      return await messageBox((page, look) => this.open(page, look), this.#screens, question);
    } finally {
      if (parent?.alive) await parent.ignoreInput(false);
    }
  }

  on<E extends keyof HostEvents>(event: E, listener: (...args: HostEvents[E]) => unknown): Off {
    return this.#parts.events.on(event, listener);
  }

  quit(relaunchWith?: readonly string[]): Promise<void> {
    this.#quit ??= this.#end(relaunchWith);
    return this.#quit;
  }

  async #end(relaunchWith: readonly string[] | undefined): Promise<void> {
    const { events, server, unlock } = this.#parts;
    await events.emit('quit');
    await this.#creating;
    clearInterval(this.#sleepCheck);
    await this.#browser?.close();
    server.close();
    unlock();
    if (relaunchWith) (this.#options.relaunch ?? startAgain)(relaunchWith);
  }

  async #create(page: Content, look: Look): Promise<{ window: HostWindow; loaded: Promise<void> }> {
    if (this.#quit) throw this.#parts.fail('WINDOW_CLOSED', String(page));
    const window = new HostWindow((await this.#openAnother(look)) ?? (await this.#openFirst()), this.#windowNeeds());
    window.on('closed', () => {
      this.windows.delete(window);
      this.#endWithLastWindow();
    });
    this.windows.add(window);
    await Promise.all([window.prepare(look), this.#readScreens()]);
    return { window, loaded: window.load(page) };
  }

  #created(): void {
    this.#toCreate -= 1;
    this.#endWithLastWindow();
  }

  async #openFirst(page: Promise<Content>): Promise<Arrival> {
    const { server, fail } = this.#parts;
    await this.#browser?.close();
    server.firstPage = page;
    const first = Promise.withResolvers<PageTarget>();
    let isFirst = true;
    const found = (target: PageTarget) => {
      if (!isFirst) return void this.#receive(target);
      isFirst = false;
      first.resolve(target);
    };
    const { browser: program, profile, headless = false } = this.#options;
    const start = { program, profile, headless, address: START_ADDRESS, hosts: server.hosts };
    try {
      this.#browser = await startBrowser(start, found);
    } catch (error) {
      throw fail('BROWSER_NOT_STARTED', (error as Error).message);
    }
    for (const name of permissions) {
      this.#browser
        .send('Browser.setPermission', { permission: { name }, setting: 'granted', origin: OWN_ORIGIN })
        .catch(this.#parts.log);
    }
    return first.promise;
  }

  /** From a living window; undefined when there is none any more. */
  async #openAnother(look: Look): Promise<PageTarget | undefined> {
    const browser = this.#browser;
    if (!browser || this.windows.size === 0) return undefined;
    const expected = Promise.withResolvers<PageTarget | undefined>();
    this.#expected = expected;
    const gone = () => expected.resolve(undefined);
    browser.ended.then(gone);
    const opener = [...this.windows].find(({ alive, crashed }) => alive && !crashed);
    try {
      if (!opener) throw new Error('no page can open a window');
      await opener.openAnother(look);
    } catch {
      // An ordinary browser window is better than none.
      await browser.send('Target.createTarget', { url: START_ADDRESS, newWindow: true }).catch(gone);
    }
    return expected.promise;
  }

  /** A window has come up: the one that we wait for, or one that nobody asked for, which sends no request. */
  async #receive(target: PageTarget): Promise<void> {
    const { session, id, opener } = target;
    try {
      const { address, requestId } = await firstAddress(target);
      if (address === START_ADDRESS && this.#expected) {
        if (requestId) session.send('Fetch.continueRequest', { requestId }).catch(this.#parts.log);
        this.#expected.resolve(target);
        this.#expected = undefined;
        return;
      }
      for (const window of this.windows) if (window.id === opener) window.blocked(address);
      if (requestId) await session.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
      await this.#browser?.send('Target.closeTarget', { targetId: id });
    } catch {
      // It closed by itself.
    }
  }

  #endWithLastWindow(): void {
    const browser = this.#browser;
    if (!browser || this.windows.size > 0 || this.#toCreate > 0 || this.#quit) return;
    void browser.close();
    browser.ended.then((crashed) => {
      if (this.#browser !== browser) return;
      this.#browser = undefined;
      void this.#parts.events.emit('closed-all', crashed);
    });
  }

  #windowNeeds(): WindowNeeds {
    const { fail, log, server } = this.#parts;
    return {
      fail,
      log,
      mediaAddress: server.mediaAddress,
      answer: async (from, channel, args) => {
        const handler = this.#handlers.get(channel);
        if (!handler) throw fail('CHANNEL_NOT_HANDLED', channel);
        return handler(from, ...args);
      },
      looked: (look) => {
        this.#look = look;
      },
      screensChanged: () => void this.#readScreens(),
    };
  }

  async #readScreens(): Promise<void> {
    const { screenInfos } = (await this.#browser?.send('Emulation.getScreenInfos').catch(this.#parts.log)) ?? {};
    if (!screenInfos) return;
    const screens = screenInfos.map((screen) => ({
      id: screen.id,
      bounds: { x: screen.left, y: screen.top, width: screen.width, height: screen.height },
      workArea: { x: screen.availLeft, y: screen.availTop, width: screen.availWidth, height: screen.availHeight },
      scale: screen.devicePixelRatio,
      primary: screen.isPrimary,
    }));
    if (JSON.stringify(screens) === JSON.stringify(this.#screens)) return;
    this.#screens = screens;
    void this.#parts.events.emit('screens', screens);
  }

  #systemServices(): System {
    const { headless, openAddress: openInstead } = this.#options;
    const unavailable = (): never => {
      throw this.#parts.fail('SECRETS_UNAVAILABLE', process.platform);
    };
    return {
      screens: () => this.#screens,
      languages: () => this.#look.languages,
      dark: () => this.#look.dark,
      clipboard: {
        write: async ({ text }) => {
          const window = [...this.windows].find(({ alive, crashed }) => alive && !crashed);
          return window ? window.writeClipboard(text) : false;
        },
      },
      secrets: { available: () => false, seal: unavailable, unseal: unavailable },
      fetch: systemFetch(),
      openAddress: async (address) => (openInstead ?? (headless ? () => false : openAddress))(address),
      keepAwake: () => () => {},
      badge: () => {},
    };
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
  session.on('Page.frameNavigated', ({ frame }) => resolve({ address: frame.url }));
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

function startAgain(args: readonly string[]): void {
  const [node, main = ''] = process.argv;
  spawn(node ?? process.execPath, [...process.execArgv, main, ...args], { detached: true, stdio: 'ignore' }).unref();
}
