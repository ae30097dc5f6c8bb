// Joins the parts of the host: the browser process with its windows, the server of their pages, and the system. The
// browser starts with the first window and ends with the last one.

import { spawn } from 'node:child_process';
import { setImmediate as nextTurn } from 'node:timers/promises';
import {
  canKeepWindow,
  endKeptBrowser,
  type KeptBrowser,
  type KeptWindow,
  startWithWindow,
  takeKeptBrowser,
} from './browser/handover.ts';
import { rememberNothingTyped } from './browser/profile.ts';
import { lockProfile, type ProfileLock } from './browser/profileLock.ts';
import { WindowOpener } from './browser/windowOpener.ts';
import { type Fail, failWith } from './failure.ts';
import type {
  Content,
  Handler,
  Host,
  HostEvents,
  HostFailure,
  HostOptions,
  Look,
  Off,
  Question,
  Rect,
  Screen,
  System,
  Window,
} from './index.ts';
import { Listeners } from './listeners.ts';
import { OWN_ORIGIN } from './origins.ts';
import { FileDialogs, type FileQuestion } from './system/fileDialog.ts';
import { loginItem } from './system/loginItem.ts';
import type { Notice, ShownNotice } from './system/notice.ts';
import { openAddress, openPath, revealPath } from './system/openers.ts';
import { systemFetch } from './system/proxy.ts';
import { askBySystem } from './system/question.ts';
import { openSecrets, type Secrets } from './system/secrets.ts';
import { openTray } from './system/tray.ts';
import { messageBox } from './window/messageBox.ts';
import type { PageLook } from './window/pageLink.ts';
import { openPageServer, type PageServer } from './window/pageServer.ts';
import { HostWindow, type WindowNeeds } from './window/window.ts';
import { within } from './within.ts';

const SLEEP_CHECK_MS = 5000;
/** A gap this much longer than the check's pace means that the computer slept. */
const SLEEP_GAP_MS = 10_000;
/** What keeps every window from coming up. */
const noWindows: readonly unknown[] = ['BROWSER_NOT_STARTED', 'PAGE_NOT_STARTED'] satisfies HostFailure[];
const usualSize = { width: 1000, height: 700 };
/** A window that hangs keeps the application neither from ending nor from starting again. */
const WINDOWS_PATIENCE_MS = 10_000;

export async function startHost(options: HostOptions): Promise<Host> {
  const fail = failWith(options.explain);
  const log = (error: unknown) => options.log?.('desktop host', error);
  const events = new Listeners<HostEvents>(log);
  const lock = lockProfile(options.profile, process.argv.slice(2), (args) => void events.emit('started-again', args));
  if (!lock) throw fail('ALREADY_RUNNING', options.profile);
  let kept = takeKeptBrowser();
  if (!kept) rememberNothingTyped(options.profile);
  const server = await openPageServer(options.serve, log, kept?.port).catch((error) => {
    if (!kept) throw error;
    // Another program was quicker to take the port, so the window can't show our pages any more.
    endKeptBrowser(kept);
    kept = undefined;
    return openPageServer(options.serve, log);
  });
  // The browser begins before the keyring is read.
  const secrets = nextTurn().then(() => openSecrets(options.keyNameFile, fail));
  return new DesktopHost(options, { fail, log, events, server, lock, secrets, kept });
}

interface Parts {
  readonly fail: Fail;
  readonly log: (error: unknown) => void;
  readonly events: Listeners<HostEvents>;
  readonly server: PageServer;
  readonly lock: ProfileLock;
  readonly secrets: Promise<Secrets>;
  readonly kept: KeptBrowser | undefined;
}

interface Created {
  readonly window: HostWindow;
  /** Settles once the window stands in its place with its page. */
  readonly shown: Promise<unknown>;
}

class DesktopHost implements Host {
  readonly windows = new Set<HostWindow>();
  readonly system: System;
  readonly #options: HostOptions;
  readonly #parts: Parts;
  readonly #handlers = new Map<string, Handler>();
  readonly #opener: WindowOpener;
  readonly #fileDialogs: FileDialogs;
  readonly #sleepCheck: NodeJS.Timeout;
  #screens: readonly Screen[] = [];
  #look: Pick<PageLook, 'dark' | 'languages'> = {
    dark: false,
    languages: [Intl.DateTimeFormat().resolvedOptions().locale],
  };
  /** Windows are created one after the other, so that each arrival is known to be the one asked for. */
  #creating: Promise<unknown> = Promise.resolve();
  #toCreate = 0;
  /** A window that never came up isn't missed. */
  #hadWindows = false;
  #quit: Promise<void> | undefined;

  constructor(options: HostOptions, parts: Parts) {
    this.#options = options;
    this.#parts = parts;
    this.system = this.#systemServices();
    const { browser: program, profile, headless = false } = options;
    const { fail, kept, log, server } = parts;
    this.#fileDialogs = new FileDialogs(fail);
    const start = { program, profile, headless, hosts: server.hosts };
    this.#opener = new WindowOpener({ start, windows: this.windows, kept, fail, log });
    let last = Date.now();
    this.#sleepCheck = setInterval(() => {
      const slept = Date.now() - last > SLEEP_CHECK_MS + SLEEP_GAP_MS;
      last = Date.now();
      if (slept) void parts.events.emit('resume');
    }, SLEEP_CHECK_MS).unref();
  }

  get hasKeptWindow(): boolean {
    return this.#opener.hasKeptWindow;
  }

  async open(page: Content, look: Look = {}): Promise<Window> {
    this.#toCreate += 1;
    const created = this.#creating.then(() => this.#create(page, look));
    this.#creating = created.then(
      () => this.#created(),
      () => this.#created(),
    );
    const { window, shown } = await created;
    try {
      await shown;
      this.#hadWindows = true;
    } catch (error) {
      await window.close();
      throw error;
    }
    return window;
  }

  handle(channel: string, answer: Handler): Off {
    this.#handlers.set(channel, answer);
    return () => {
      if (this.#handlers.get(channel) === answer) this.#handlers.delete(channel);
    };
  }

  async ask(question: Question): Promise<number> {
    const { headless, answer, language } = this.#options;
    const { cancel = question.buttons.length - 1 } = question;
    if (headless) return answer ? answer(question) : cancel;
    return this.#over(question.parent, async () => {
      try {
        const pressed = await messageBox((page, look) => this.open(page, look), question, language?.());
        // People can't have closed a box that went down with the browser.
        if (pressed !== undefined || !(await this.#opener.hasCrashed())) return pressed ?? cancel;
      } catch (error) {
        const { code } = error as { code?: unknown };
        if (!noWindows.includes(code) && !(await this.#opener.hasCrashed())) throw error;
      }
      const pressed = await askBySystem(question);
      if (pressed === undefined) throw this.#parts.fail('DIALOG_UNAVAILABLE', question.message);
      return pressed;
    });
  }

  async pick(question: FileQuestion): Promise<readonly string[]> {
    const { headless, pick } = this.#options;
    if (headless) return pick?.(question) ?? [];
    const { parent } = question;
    try {
      return await this.#over(parent, () => this.#fileDialogs.ask(question));
    } finally {
      // Another program had the dialog, and the system doesn't know whose turn it is now.
      if (parent?.alive) await parent.show();
    }
  }

  /** The window behind a question takes no input until that has been answered. */
  async #over<T>(window: Window | undefined, ask: () => Promise<T>): Promise<T> {
    const parent = [...this.windows].find((one) => one === window);
    await parent?.ignoreInput(true);
    try {
      return await ask();
    } finally {
      if (parent?.alive) await parent.ignoreInput(false);
    }
  }

  async notify(notice: Notice): Promise<ShownNotice | undefined> {
    return this.#livingWindow()?.services.notify(notice);
  }

  on<E extends keyof HostEvents>(event: E, listener: (...args: HostEvents[E]) => unknown): Off {
    return this.#parts.events.on(event, listener);
  }

  quit(relaunchWith?: readonly string[], keep?: Window): Promise<void> {
    // Begun a moment later, so that a listener that calls this again finds it under way.
    this.#quit ??= Promise.resolve().then(() => this.#end(relaunchWith, keep));
    return this.#quit;
  }

  async #end(relaunchWith: readonly string[] | undefined, keep: Window | undefined): Promise<void> {
    const { events, server, lock } = this.#parts;
    lock.stopListening();
    await events.emit('quit');
    this.#opener.stop();
    clearInterval(this.#sleepCheck);
    const kept = await within(WINDOWS_PATIENCE_MS, this.#keptOf(keep), undefined);
    await this.#opener.end();
    server.close();
    // Whoever started the application again meanwhile was told that it runs.
    const missed = lock.release();
    const startWith = relaunchWith ?? missed;
    if (startWith) (this.#options.relaunch ?? startAgain)(startWith, kept);
  }

  async #keptOf(window: Window | undefined): Promise<KeptWindow | undefined> {
    await this.#creating;
    return window?.alive && canKeepWindow ? this.#letGo(window) : undefined;
  }

  /** The next process finds this window alone, as it stands now. Nothing when it had to be given up. */
  async #letGo(keep: Window): Promise<KeptWindow | undefined> {
    try {
      for (const window of this.windows) if (window !== keep) await window.close();
      // The next page begins as in a new window.
      await keep.run('sessionStorage.clear()');
      return await this.#opener.letGo(this.#parts.server.port);
    } catch (error) {
      this.#parts.log(error);
      return undefined;
    }
  }

  async #create(page: Content, look: Look, mayRetry = true): Promise<Created> {
    if (this.#quit) throw this.#parts.fail('WINDOW_CLOSED', OWN_ORIGIN);
    const isKept = this.hasKeptWindow;
    const window = new HostWindow(await this.#opener.open(this.#place(look)), this.#windowNeeds());
    window.on('closed', () => {
      this.windows.delete(window);
      void this.#endWithLastWindow();
    });
    this.windows.add(window);
    const placed = this.#readScreens().then(() =>
      isKept ? window.place({}, {}) : window.place(this.#place(look), look),
    );
    placed.catch(() => {}); // awaited with the page, if one can run at all
    try {
      // A page that loaded earlier could miss its bridge.
      await window.link(look);
    } catch (error) {
      await window.close();
      // Where pages have run before, this one's process died by chance.
      if (mayRetry && this.#hadWindows) return this.#create(page, look, false);
      throw error;
    }
    return { window, shown: Promise.all([placed, window.load(page)]) };
  }

  /** Whatever the caller leaves open: a middling size, and the middle of the main display once that is known. */
  #place({ bounds }: Look): Partial<Rect> {
    const { width, height } = { ...usualSize, ...bounds };
    const area = this.#screens.find(({ primary }) => primary)?.workArea;
    const middle = area && {
      x: Math.round(area.x + Math.max(0, area.width - width) / 2),
      y: Math.round(area.y + Math.max(0, area.height - height) / 2),
    };
    return { width, height, ...middle, ...bounds };
  }

  #created(): void {
    this.#toCreate -= 1;
    void this.#endWithLastWindow();
  }

  async #endWithLastWindow(): Promise<void> {
    const isOver = () => this.windows.size === 0 && this.#toCreate === 0 && !this.#quit;
    if (!isOver()) return;
    const crashed = await this.#opener.end();
    if (crashed === undefined || !this.#hadWindows || !isOver()) return;
    this.#hadWindows = false;
    void this.#parts.events.emit('closed-all', crashed);
  }

  /** One whose page can do something for us. */
  #livingWindow(): HostWindow | undefined {
    return [...this.windows].find(({ alive, crashed }) => alive && !crashed);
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
    const { screenInfos } = (await this.#opener.browser?.send('Emulation.getScreenInfos').catch(this.#parts.log)) ?? {};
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
    return {
      screens: () => this.#screens,
      languages: () => this.#look.languages,
      dark: () => this.#look.dark,
      clipboard: {
        write: async (content) => {
          const window = this.#livingWindow();
          return window ? window.services.writeClipboard(content, window.state.focused) : false;
        },
      },
      secrets: this.#parts.secrets,
      fetch: systemFetch(),
      openAddress: async (address) => (openInstead ?? (headless ? () => false : openAddress))(address),
      openPath: async (path) => !headless && openPath(path),
      revealPath: async (path) => !headless && revealPath(path),
      loginItem: async (item, on) => !headless && loginItem(item, on),
      openTray: openTray(this.#parts.fail),
      keepAwake: () => () => {},
      badge: () => {},
    };
  }
}

function startAgain(args: readonly string[], kept?: KeptWindow): void {
  const [node = process.execPath, main = ''] = process.argv;
  startWithWindow(kept, ['ignore', 'ignore', 'ignore'], (stdio, variables) =>
    spawn(node, [...process.execArgv, main, ...args], {
      detached: true,
      stdio: [...stdio],
      env: { ...process.env, ...variables },
    }),
  ).unref();
}
