// The desktop host: gives the main process windows in an installed Chromium-family browser, a channel to their pages,
// and what it needs of the system. Everybody else codes against the types here; nothing of the browser shows through.
// When `quit` has ended, or the process ends in any way, nothing of it is left running.

import type { KeptWindow } from './browser/handover.ts';
import { startHost } from './host.ts';
import type { ClipboardContent } from './system/clipboard.ts';
import type { FileQuestion } from './system/fileDialog.ts';
import type { LoginItem } from './system/loginItem.ts';
import type { Notice, ShownNotice } from './system/notice.ts';
import type { Secrets } from './system/secrets.ts';
import type { Tray, TrayLook } from './system/tray.ts';
import type { MenuItem } from './window/pageMenu.ts';

export { giveToStarter, type KeptWindow, startWithWindow, windowKeptBy } from './browser/handover.ts';
export { MEDIA_SCHEME, OWN_ORIGIN } from './origins.ts';
export type { ClipboardContent } from './system/clipboard.ts';
export type { FileFilter, FileQuestion } from './system/fileDialog.ts';
export type { LoginItem } from './system/loginItem.ts';
export type { Notice, ShownNotice } from './system/notice.ts';
export { askBySystem } from './system/question.ts';
export type { Secrets } from './system/secrets.ts';
export type { Tray, TrayItem, TrayLook } from './system/tray.ts';
export type { MenuItem } from './window/pageMenu.ts';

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
  | 'DIALOG_UNAVAILABLE'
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
  /** Headless: picks files in the user's place. Without it nothing is picked. */
  pick?(question: FileQuestion): readonly string[] | Promise<readonly string[]>;
  /** Language of the texts that the host is handed, such as "ar": its question boxes are read and laid out in it. */
  language?(): string;
  /** File for the name of the key that the system's keyring keeps. Without it there is no protected storage. */
  readonly keyNameFile?: string;
  /** Opens an address in place of the system's programs. Headless hosts open none by themselves. */
  openAddress?(address: string): boolean | Promise<boolean>;
  /**
   * Starts the application again after `quit(arguments)`; by default its own command line, detached. A kept window must
   * reach the next process.
   */
  relaunch?(args: readonly string[], kept?: KeptWindow): void;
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
  /**
   * Shows the system's own dialog for files or a folder; gives the chosen paths, none when the user cancels. One dialog is
   * open at a time, others wait; the same question asked again meanwhile counts as cancelled.
   */
  pick(question: FileQuestion): Promise<readonly string[]>;
  /** Shows a notice on the desktop; undefined when the system hasn't shown it within ten seconds. */
  notify(notice: Notice): Promise<ShownNotice | undefined>;
  readonly system: System;
  on<E extends keyof HostEvents>(event: E, listener: (...args: HostEvents[E]) => unknown): Off;
  /**
   * Closes all windows and ends the browser. With arguments, even none in the list, the application starts again. Where the
   * system allows it, the window to `keep` stays with the page that it shows, and the next process takes it over.
   */
  quit(relaunchWith?: readonly string[], keep?: Window): Promise<void>;
  /** The window of the run before is still there: the next `open` takes it as it stands. */
  readonly hasKeptWindow: boolean;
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
  /** The user followed a link of our page to this address. The page stays; whoever listens may open the address. */
  followed: [address: string];
  /** A script or a frame wanted to take the window to this address, or to open one there. The window keeps its page. */
  blocked: [address: string];
  /** The user asks for a menu, which `menu` can show. The browser's own never appears on our pages. */
  context: [click: ContextClick];
  /** The page's process is gone; `load` or `reload` brings a new one. */
  crashed: [];
  closed: [];
}

/** What lies under the pointer, in the main frame of a page of ours. */
export interface ContextClick {
  readonly x: number;
  readonly y: number;
  readonly link?: { readonly address: string; readonly text: string };
  readonly media?: { readonly kind: 'image' | 'video' | 'audio'; readonly address: string };
  readonly selection: string;
  readonly isEditable: boolean;
  readonly canUndo: boolean;
  readonly canRedo: boolean;
}

export type EditCommand = 'undo' | 'redo' | 'cut' | 'copy' | 'paste' | 'pasteAndMatchStyle' | 'selectAll';

export interface Window {
  readonly id: string;
  /** False once the window has closed. */
  readonly alive: boolean;
  readonly address: string;
  /** As the page has it; follows within a second. */
  readonly title: string;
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
  setFullscreen(on: boolean): Promise<void>;
  on<E extends keyof WindowEvents>(event: E, listener: (...args: WindowEvents[E]) => unknown): Off;
  /** Lasts until the page sets another one. */
  setTitle(title: string): Promise<void>;
  /**
   * Asked when the user wants to close the window, which stays open unless the answer is true. `close` and the host's `quit`
   * don't ask.
   */
  mayClose?: (() => Promise<boolean>) | undefined;
  /** Shows a menu at this point of the page; gives the id of the chosen item, or nothing. */
  menu(items: readonly MenuItem[], at: { readonly x: number; readonly y: number }): Promise<string | undefined>;
  /** Does what the user's editing keys do, where the page has its focus. */
  edit(command: EditCommand): Promise<void>;
  /** What the page has loaded from this address, such as a picture; fails for what it hasn't. */
  resource(address: string): Promise<Buffer>;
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
  /** False when it can't be written, or a page that hangs has to do it. */
  readonly clipboard: { write(content: ClipboardContent): Promise<boolean> };
  /** The system's protected storage. The user may first have to unlock it. */
  readonly secrets: Promise<Secrets>;
  /** Like the global one, over the system's proxy. */
  readonly fetch: typeof fetch;
  /** Hands a web, mail or settings address to the system; false when it can't be opened. */
  openAddress(address: string): Promise<boolean>;
  /** Shows a folder, or a file in the program made for it; false when it can't be opened. */
  openPath(path: string): Promise<boolean>;
  /** Shows a file or folder where it lies; false when that can't be shown. */
  revealPath(path: string): Promise<boolean>;
  /**
   * Has the application start when the user signs in to the computer, or no more; without `on` it changes nothing. Tells how
   * it is now.
   */
  loginItem(item: LoginItem, on?: boolean): Promise<boolean>;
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
