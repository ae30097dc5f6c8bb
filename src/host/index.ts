// The desktop host: gives the main process windows in an installed Chromium-family browser, a channel to their pages,
// and what it needs of the system. Everybody else codes against the types here; nothing of the browser shows through.
// When `quit` has ended, or the process ends in any way, nothing of it is left running.

import { startHost } from './host.ts';
import type { Notice } from './notice.ts';
import type { Tray, TrayLook } from './tray.ts';

export type { Notice } from './notice.ts';
export { MEDIA_SCHEME, OWN_ORIGIN } from './origins.ts';
export type { Tray, TrayItem, TrayLook } from './tray.ts';

/** Ends a subscription or whatever else was begun; calling it again does nothing. */
export type Off = () => void;

export interface Rect {
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly height: number;
}

export type HostFailure =
  | 'ALREADY_RUNNING'
  | 'BROWSER_NOT_STARTED'
  | 'CHANNEL_NOT_HANDLED'
  | 'PAGE_NOT_LOADED'
  | 'PAGE_NOT_STARTED'
  | 'SECRETS_UNAVAILABLE'
  | 'TRAY_UNAVAILABLE'
  | 'WINDOW_CLOSED';

export interface HostOptions {
  /** The browser's program file. */
  readonly browser: string;
  /** Folder of the browser profile. One host at a time may use it. */
  readonly profile: string;
  /** Tests: the same code without a display. */
  readonly headless?: boolean;
  /**
   * Answers a page's request for an address that begins with `OWN_ORIGIN` or `MEDIA_SCHEME`. `range` is the request's
   * Range header.
   */
  serve(address: string, range?: string): Response | Promise<Response>;
  /** The sentence that people read for a failure; `subject` is the channel, address or reason. */
  explain?(failure: HostFailure, subject: string): string;
  /** Headless: stands in for the user. Without it the cancel button is pressed. */
  answer?(question: Question): number | Promise<number>;
  /** Opens an address in place of the system's programs. Headless hosts open none by themselves. */
  openAddress?(address: string): boolean | Promise<boolean>;
  /** Starts the application again after `quit(arguments)`; by default its own command line, detached. */
  relaunch?(args: readonly string[]): void;
  log?(message: string, detail?: unknown): void;
}

export interface HostEvents {
  /** The last window closed; `crashed`: the browser went down with it. A later `open` works all the same. */
  'closed-all': [crashed: boolean];
  /** Somebody started the application a second time with these arguments: show the window. */
  'started-again': [args: readonly string[]];
  screens: [screens: readonly Screen[]];
  /** The computer woke from sleep. */
  resume: [];
  /** `quit` was called; promises of listeners are awaited before the windows close. */
  quit: [];
}

// biome-ignore lint/suspicious/noExplicitAny: handlers name the arguments that their channel carries
export type Handler = (from: Window, ...args: any[]) => unknown;

export interface Host {
  readonly windows: ReadonlySet<Window>;
  /**
   * Opens a window on one of our own pages ("/main.html") or on inline HTML; resolves when that has loaded. Fails with
   * PAGE_NOT_STARTED when the system lets no page run.
   */
  open(page: Content, look?: Look): Promise<Window>;
  /** Answers requests and one-way messages of pages on this channel. A later handler replaces an earlier one. */
  handle(channel: string, answer: Handler): Off;
  /** Shows a message box, one of the system's when no window can be shown; gives the index of the button pressed. */
  ask(question: Question): Promise<number>;
  /** Shows a notice on the desktop; false when the system didn't show it. */
  notify(notice: Notice): Promise<boolean>;
  readonly system: System;
  on<E extends keyof HostEvents>(event: E, listener: (...args: HostEvents[E]) => unknown): Off;
  /** Closes all windows and ends the browser. With arguments, even none in the list, the application starts again. */
  quit(relaunchWith?: readonly string[]): Promise<void>;
}

export type Content = string | { readonly html: string };

export interface Look {
  readonly bounds?: Partial<Rect>;
  readonly maximized?: boolean;
  /** Stays out of sight until `show`. */
  readonly hidden?: boolean;
  /**
   * Text of the script that runs before the page's own scripts and finds a `link` (see `Link`) in scope. Without it the
   * page has no way to the main process.
   */
  readonly bridge?: string;
  /** What `link.args` holds. */
  readonly args?: readonly string[];
}

/** What a bridge script finds as `link`. Failures of handlers arrive as errors with message, code and detail. */
export interface Link {
  invoke(channel: string, ...args: unknown[]): Promise<unknown>;
  send(channel: string, ...args: unknown[]): void;
  // biome-ignore lint/suspicious/noExplicitAny: listeners name the arguments that their channel carries
  on(channel: string, callback: (...args: any[]) => void): Off;
  readonly args: readonly string[];
  /** Path of a file that the user dropped or picked; empty for one made in memory. */
  pathOf(file: File): Promise<string>;
}

export interface WindowState {
  readonly bounds: Rect;
  /** The bounds that a maximised or full-screen window goes back to. */
  readonly normal: Rect;
  /** False while hidden or minimised. */
  readonly visible: boolean;
  readonly focused: boolean;
  readonly maximized: boolean;
  readonly fullscreen: boolean;
}

export interface WindowEvents {
  /** Another page, or the same one anew, takes the place of the page before; its scripts run after this. */
  navigated: [];
  /** A page has loaded, also after a reload. */
  loaded: [];
  /** Something in `state` changed. */
  state: [state: WindowState];
  /** The page wanted to leave for this address, or to open a window on it; neither happened. */
  blocked: [address: string];
  /** The page's process is gone; `load` or `reload` brings a new one. */
  crashed: [];
  closed: [];
}

export interface Window {
  readonly id: string;
  /** False once the window has closed. */
  readonly alive: boolean;
  readonly address: string;
  readonly state: WindowState;
  load(page: Content): Promise<void>;
  reload(): Promise<void>;
  /** Runs a script in the page; gives its value, awaited. */
  run<T>(script: string): Promise<T>;
  /** Pushes to the page's listeners; waits for a page that is loading, is dropped without one, never throws. */
  send(channel: string, ...args: unknown[]): void;
  picture(): Promise<Buffer>;
  /** Brings the window to the front, out of hiding too. */
  show(): Promise<void>;
  hide(): Promise<void>;
  setBounds(bounds: Partial<Rect>): Promise<void>;
  maximize(): Promise<void>;
  on<E extends keyof WindowEvents>(event: E, listener: (...args: WindowEvents[E]) => unknown): Off;
  close(): Promise<void>;
}

export interface Question {
  readonly kind: 'choose';
  readonly tone?: 'info' | 'question' | 'warning' | 'error';
  /** The window that waits for the answer. */
  readonly parent?: Window;
  readonly title?: string;
  readonly message: string;
  readonly detail?: string;
  readonly buttons: readonly string[];
  /** Index of the button that Enter presses; the first by default. */
  readonly usual?: number;
  /** Index of the button that Escape and closing the box press; the last by default. */
  readonly cancel?: number;
}

export interface Screen {
  readonly id: string;
  readonly bounds: Rect;
  readonly workArea: Rect;
  readonly scale: number;
  readonly primary: boolean;
}

export interface System {
  /** Known from the first window on; empty before. */
  screens(): readonly Screen[];
  /** Preferred languages, best first. */
  languages(): readonly string[];
  dark(): boolean;
  readonly clipboard: { write(content: { readonly text: string }): Promise<boolean> };
  /** The system's protected storage. This host has none, so callers keep to their own. */
  readonly secrets: { available(): boolean; seal(text: string): Buffer; unseal(sealed: Buffer): string };
  /** Like the global one, over the system's proxy. */
  readonly fetch: typeof fetch;
  /** Hands a web, mail or settings address to the system; false when it can't be opened. */
  openAddress(address: string): Promise<boolean>;
  /** Shows a folder, or a file in the program made for it; false when it can't be opened. */
  openPath(path: string): Promise<boolean>;
  /** Puts an icon of the application into the system's tray. This host has none, so it fails. */
  openTray(look: TrayLook): Promise<Tray>;
  /** Does nothing here: the system may sleep. */
  keepAwake(reason: string): Off;
  /** Does nothing here. */
  badge(count: number): void;
}

export function openHost(options: HostOptions): Promise<Host> {
  return startHost(options);
}
