// The page's end of the channel to the main process. `connectPage` runs in every document of a window before any other
// script. It is sent as text, so it uses nothing from outside itself. Frames and foreign pages get nothing.

import type { Link, Off } from '../index.ts';
import { keepManners, type Manners } from './pageManners.ts';

export interface LinkFacts {
  /** Global function through which text reaches the main process; gone before other scripts run. */
  readonly binding: string;
  /** Global through which the main process reaches this end. */
  readonly entry: string;
  /** Marks our own messages: whoever else got hold of the binding doesn't know it. */
  readonly secret: string;
  readonly origin: string;
  readonly args: readonly string[];
}

/** What the main process finds under the name `entry`. */
export interface LinkEntry {
  /** A JSON list of messages. */
  receive(text: string): void;
  file(id: number): File | undefined;
  openWindow(address: string, features: string): void;
  /** Whether the main process is asked before the page closes. */
  holdOpen(hold: boolean): void;
  /** Resolves with whether the system showed it; its end is told as "notice". */
  notify(id: number, title: string, options: NotificationOptions): Promise<boolean>;
  closeNotice(id: number): void;
}

export type FromPage =
  | readonly ['invoke', id: number, channel: string, args: readonly unknown[]]
  | readonly ['send', channel: string, args: readonly unknown[]]
  | readonly ['path', id: number]
  | readonly ['look', look: PageLook]
  | readonly ['screens']
  | readonly ['notice', id: number, event: 'clicked' | 'closed']
  | Manners;

export interface PageLook {
  readonly title: string;
  readonly focused: boolean;
  readonly visible: boolean;
  readonly dark: boolean;
  readonly languages: readonly string[];
}

export type ToPage =
  | { readonly channel: string; readonly args: readonly unknown[] }
  | { readonly id: number; readonly value?: unknown }
  | { readonly id: number; readonly error: { message: string; code?: unknown; detail?: unknown } };

export const linkSource = (facts: LinkFacts, bridge: string) =>
  `(${connectPage})(${JSON.stringify(facts)}, ${keepManners}, (link) => {${bridge}\n});`;

function connectPage(facts: LinkFacts, manners: typeof keepManners, bridge: (link: Link) => void): void {
  const globals = globalThis as unknown as Record<string, unknown>;
  const call = globals[facts.binding] as (text: string) => void;
  delete globals[facts.binding];
  // The origin alone would do for a "blob:" document too, whose text may come from anywhere.
  if (window !== window.top || !location.href.startsWith(`${facts.origin}/`)) return;

  const tell = (...message: FromPage) => call(JSON.stringify([facts.secret, ...message]));
  /** Without the undefined ones at the end, which JSON would turn into null. */
  const sent = (args: readonly unknown[]) => args.slice(0, args.findLastIndex((one) => one !== undefined) + 1);

  const waiting = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>();
  // An answer meant for an earlier document of this window must find nobody here.
  let lastId = Math.random();
  const ask = (message: (id: number) => FromPage) =>
    new Promise<unknown>((resolve, reject) => {
      lastId += 1;
      tell(...message(lastId));
      waiting.set(lastId, { resolve, reject });
    });

  const listeners = new Map<string, Set<(...args: unknown[]) => void>>();
  const on = (channel: string, callback: (...args: unknown[]) => void): Off => {
    const heard = (...args: unknown[]) => callback(...args);
    const all = listeners.get(channel) ?? new Set();
    listeners.set(channel, all.add(heard));
    return () => all.delete(heard);
  };
  const deliver = (channel: string, args: readonly unknown[]) => {
    for (const listener of [...(listeners.get(channel) ?? [])]) {
      try {
        listener(...args);
      } catch (error) {
        reportError(error);
      }
    }
  };
  // The page's own scripts subscribe while it loads, so pushes wait for them.
  let early: (() => void)[] | undefined = [];
  document.addEventListener('DOMContentLoaded', () => {
    const held = early ?? [];
    early = undefined;
    for (const push of held) push();
  });

  const take = (message: ToPage) => {
    if ('channel' in message) {
      const push = () => deliver(message.channel, message.args);
      if (early) early.push(push);
      else push();
      return;
    }
    const caller = waiting.get(message.id);
    waiting.delete(message.id);
    if ('error' in message) caller?.reject(Object.assign(new Error(message.error.message), message.error));
    else caller?.resolve(message.value);
  };

  const files = new Map<number, File>();
  const openWindow = window.open.bind(window);
  let isHeldOpen = false;
  const notices = new Map<number, Notification>();
  const entry: LinkEntry = {
    receive: (text) => {
      for (const message of JSON.parse(text) as ToPage[]) take(message);
    },
    file: (id) => {
      const file = files.get(id);
      files.delete(id);
      return file;
    },
    openWindow: (address, features) => void openWindow(address, '_blank', features),
    holdOpen: (hold) => {
      isHeldOpen = hold;
    },
    notify: (id, title, options) =>
      new Promise((resolve) => {
        const notice = new Notification(title, options);
        notices.set(id, notice);
        notice.onshow = () => resolve(true);
        notice.onerror = () => resolve(false);
        notice.onclick = () => tell('notice', id, 'clicked');
        notice.onclose = () => {
          notices.delete(id);
          tell('notice', id, 'closed');
        };
      }),
    closeNotice: (id) => notices.get(id)?.close(),
  };
  Object.defineProperty(globalThis, facts.entry, { value: Object.freeze(entry) });
  window.addEventListener('beforeunload', (event) => {
    if (isHeldOpen) event.preventDefault();
  });
  manners(tell);

  // Moving a window raises no event, so its place is looked at now and then.
  const dark = matchMedia('(prefers-color-scheme: dark)');
  let lastSeen = '';
  const look = () => {
    const seen: PageLook = {
      title: document.title,
      focused: document.hasFocus(),
      visible: document.visibilityState === 'visible',
      dark: dark.matches,
      languages: navigator.languages,
    };
    const place = [screenX, screenY, outerWidth, outerHeight, document.fullscreenElement !== null];
    const now = JSON.stringify([seen, place]);
    if (now === lastSeen) return;
    lastSeen = now;
    tell('look', seen);
  };
  for (const event of ['focus', 'blur', 'resize', 'languagechange']) window.addEventListener(event, look);
  for (const event of ['visibilitychange', 'DOMContentLoaded']) document.addEventListener(event, look);
  dark.addEventListener('change', look);
  setInterval(look, 1000);
  look();
  type Details = EventTarget;
  const { getScreenDetails } = window as { getScreenDetails?: () => Promise<Details> };
  getScreenDetails?.call(window).then(
    (details) => {
      for (const event of ['screenschange', 'currentscreenchange'])
        details.addEventListener(event, () => tell('screens'));
    },
    () => {}, // without the permission changes of displays stay unnoticed until the next window
  );

  bridge({
    invoke: (channel, ...args) => ask((id) => ['invoke', id, channel, sent(args)]),
    send: (channel, ...args) => tell('send', channel, sent(args)),
    on,
    args: Object.freeze(facts.args),
    pathOf: async (file) => {
      const path = await ask((id) => {
        files.set(id, file);
        return ['path', id];
      });
      return String(path);
    },
  });
}
