// The main window: holds the application's pages and is there whenever somebody asks for it. At most one exists.

import { join } from 'node:path';
import { brandWindowArguments } from '../../base/brand/current.ts';
import { record } from '../../base/loose.ts';
import { getLocale } from '../../base/texts/translate.ts';
import { bridgeScript } from '../../bridge/bundle.ts';
import { BOOT_LOCALE_ARG_PREFIX } from '../../bridge/page/launchArguments.ts';
import { send } from '../../bridge/pushes.ts';
import type { Look, Window } from '../../host/index.ts';
import { installContextMenu } from '../contextMenu/contextMenu.ts';
import type { Desktop } from '../desktop.ts';
import { hotFolder } from '../installation.ts';
import { closeSplashWindow } from '../splash.ts';
import { persistWindowBounds, resolveInitialWindowBounds } from './bounds.ts';
import { openLinksOutside } from './ownAddress.ts';
import { schedulePairingPendingSnapshots } from './pairingRequests.ts';
import { showRendererRecovery } from './recovery.ts';

const PAGE = '/index.html';
/** A window that fails once comes back by itself; one that fails again within this time doesn't. */
const FAILURES_APART_MS = 60_000;

export interface MainWindowOptions {
  /** Called with each new window. */
  readonly opened?: (window: Window) => void;
  /** The chats that ask to be joined with the application. */
  readonly pendingPairings?: () => readonly unknown[];
}

export class MainWindow {
  readonly #desktop: Desktop;
  readonly #options: MainWindowOptions;
  readonly #readyAt = performance.now();
  #window: Window | undefined;
  #opening: Promise<void> | undefined;
  #page = PAGE;
  #failedAt = Number.NEGATIVE_INFINITY;

  constructor(desktop: Desktop, options: MainWindowOptions = {}) {
    this.#desktop = desktop;
    this.#options = options;
  }

  /** The living window. */
  readonly current = (): Window | undefined => (this.#window?.alive ? this.#window : undefined);

  /** Brings the window to the front and opens it first when there is none. */
  async show(): Promise<void> {
    const window = this.current();
    if (window) return window.show();
    this.#opening ??= this.#open().finally(() => {
      this.#opening = undefined;
    });
    return this.#opening;
  }

  /** Shows another page of ours in the application's place; without one, the application again. */
  async showPage(page = PAGE): Promise<void> {
    const isOther = page !== this.#page;
    this.#page = page;
    if (isOther) await this.current()?.load(page);
    await this.show();
  }

  /** Brings it to the front, at this place if one is named. */
  async navigate(address = ''): Promise<void> {
    await this.show();
    if (address) send(this.current(), 'NOTIFICATION_NAVIGATE', address);
  }

  async #open(): Promise<void> {
    const { host, log, installation } = this.#desktop;
    const stateFile = join(installation.userDataDir, 'window-state.json');
    const { maximized, ...bounds } = resolveInitialWindowBounds(stateFile, host.system.screens());
    const look: Look = {
      bounds,
      maximized,
      hidden: true,
      bridge: await bridgeScript(
        'mainWindow',
        installation.isPackagedApp,
        hotFolder && join(hotFolder, 'main', 'bridge'),
      ),
      args: [...brandWindowArguments(), `${BOOT_LOCALE_ARG_PREFIX}${getLocale()}`],
    };
    const window = await host.open(this.#page, look).catch(unlessBlocked);
    if (!window) {
      const reload = () => this.#open();
      return showRendererRecovery(this.#desktop, { reason: 'renderer-exit launch-failed', reload });
    }
    this.#window = window;
    persistWindowBounds(window, stateFile);
    openLinksOutside(window, host, log);
    installContextMenu(window, { system: host.system, log });
    tellAboutFullscreen(window);
    const { opened, pendingPairings } = this.#options;
    opened?.(window);
    if (pendingPairings) schedulePairingPendingSnapshots(window, pendingPairings);
    window.on('crashed', () => this.#recover(window));
    await window.show();
    log.info('startup', '主窗口已显示', { ms: Math.round(performance.now() - this.#readyAt) });
    closeSplashWindow();
  }

  /** The browser went down with all windows. */
  async comeBack(): Promise<void> {
    if (!this.#failsAgain()) return this.show();
    await showRendererRecovery(this.#desktop, { reason: 'renderer-exit crashed', reload: () => this.show() });
  }

  async #recover(window: Window): Promise<void> {
    const reload = () => window.load(this.#page);
    if (!this.#failsAgain()) await reload();
    else await showRendererRecovery(this.#desktop, { reason: 'renderer-exit crashed', window, reload });
  }

  /** Whether the last failure was a moment ago. */
  #failsAgain(): boolean {
    const failedAt = this.#failedAt;
    this.#failedAt = performance.now();
    return this.#failedAt - failedAt < FAILURES_APART_MS;
  }
}

/** Nothing when the system lets no page run, which people may be able to change. */
function unlessBlocked(error: unknown): undefined {
  if (record(error).code !== 'PAGE_NOT_STARTED') throw error;
}

/** The page's own controls follow it. */
function tellAboutFullscreen(window: Window): void {
  let { fullscreen } = window.state;
  window.on('state', (state) => {
    if (state.fullscreen === fullscreen) return;
    ({ fullscreen } = state);
    send(window, 'WINDOW_FULLSCREEN_CHANGED', fullscreen);
  });
}
