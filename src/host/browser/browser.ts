// Runs one browser process and speaks DevTools with it over a pipe. When the pipe breaks, whatever the reason, the
// browser ends by itself, so it never outlives this process. Nothing else in the application knows the driver.

import { spawn } from 'node:child_process';
import { Socket } from 'node:net';
import { setTimeout as wait } from 'node:timers/promises';
import type { Protocol } from 'puppeteer-core';
import { type CDPSession, CDPSessionEvent } from 'puppeteer-core/internal/api/CDPSession.js';
import { Connection } from 'puppeteer-core/internal/cdp/Connection.js';
import { PipeTransport } from 'puppeteer-core/internal/node/PipeTransport.js';
import type { Rect } from '../index.ts';
import type { KeptBrowser, KeptWindow } from './handover.ts';

const QUIT_PATIENCE_MS = 3000;
/** A browser whose owner was killed holds the profile for up to a second more. */
const START_ATTEMPTS = 15;
const NEXT_ATTEMPT_MS = 200;
/** A browser that shows no window for so long waits for something that nobody can see. */
const START_PATIENCE_MS = 60_000;

const switches = [
  '--remote-debugging-pipe',
  '--no-first-run',
  '--no-default-browser-check',
  '--no-pings',
  '--disable-background-networking',
  '--disable-breakpad',
  '--disable-client-side-phishing-detection',
  '--disable-component-extensions-with-background-pages',
  '--disable-component-update',
  '--disable-default-apps',
  '--disable-extensions',
  '--disable-features=HttpsFirstBalancedModeAutoEnable,HttpsUpgrades,MediaRouter,Translate',
  '--disable-search-engine-choice-screen',
  '--disable-sync',
  '--hide-crash-restore-bubble',
  // The profile holds no secrets, so nobody needs to be asked for a key ring.
  '--password-store=basic',
  '--use-mock-keychain',
];
const headlessSwitches = ['--headless=new', '--disable-gpu', '--mute-audio', '--hide-scrollbars'];
/** The sandbox refuses to work for root; the second switch hides the warning bar about the first. */
const rootSwitches = ['--no-sandbox', '--test-type'];

export interface BrowserOptions {
  readonly program: string;
  readonly profile: string;
  readonly headless: boolean;
  /** Address of the first window, which has neither tabs nor address bar. */
  readonly address: string;
  /** Of the first window; later ones open in the same place and are then moved. */
  readonly bounds: Partial<Rect>;
  /** "MAP name:port address:port" rules. */
  readonly hosts: readonly string[];
}

/** Speaks with one page. */
export type Session = Pick<CDPSession, 'send' | 'on'>;

export type PausedRequest = Protocol.Fetch.RequestPausedEvent;
export type EvaluateRequest = Protocol.Runtime.EvaluateRequest;

export interface PageTarget {
  readonly id: string;
  /** Id of the page that opened it. */
  readonly opener?: string;
  readonly session: Session;
  onClosed(listener: () => void): void;
}

export interface Browser {
  readonly firstPage: PageTarget;
  readonly version: string;
  readonly send: Connection['send'];
  /** Resolves when the process is gone: true if it crashed. */
  readonly ended: Promise<boolean>;
  close(): Promise<void>;
  /** Leaves the browser to the next process. Nothing here reaches it any more. */
  letGo(): Promise<Omit<KeptWindow, 'facts'> & { readonly pid: number }>;
}

/** A browser's process, ours or one that another process of ours has begun. */
interface Running {
  readonly pid: number;
  readonly commands: Socket;
  readonly events: Socket;
  /** True if it crashed. */
  readonly ended: Promise<boolean>;
  readonly complaint: () => string;
  /** It was asked to end. */
  isEnding?: boolean;
  kill(): void;
}

/**
 * `found` hears of every page after the first one before that loads anything; until told to run it stands still. The signal
 * ends a browser that is still starting. A kept browser is tried first.
 */
export async function startBrowser(
  options: BrowserOptions,
  found: (page: PageTarget) => void,
  signal?: AbortSignal,
  kept?: KeptBrowser,
): Promise<Browser> {
  if (!options.program) throw new Error('Chromium, Google Chrome or Microsoft Edge is missing');
  for (let attempt = 1; ; attempt += 1) {
    const process = kept && attempt === 1 ? takeUp(kept) : launch(options);
    const { ended, complaint } = process;
    const connection = connect(process);
    const first = Promise.withResolvers<PageTarget>();
    let receive = (page: PageTarget) => {
      receive = found;
      page.session.send('Runtime.runIfWaitingForDebugger').catch(() => {}); // closed already
      first.resolve(page);
    };
    connection.on('Target.attachedToTarget', ({ sessionId, targetInfo: { targetId: id, openerId: opener } }) => {
      const session = connection.session(sessionId);
      if (!session) return;
      const onClosed = (listener: () => void) => void session.on(CDPSessionEvent.Disconnected, listener);
      receive({ id, opener, session, onClosed });
    });
    connection
      .send('Target.setAutoAttach', {
        autoAttach: true,
        waitForDebuggerOnStart: true,
        flatten: true,
        filter: [{ type: 'page' }],
      })
      .catch(() => {}); // the process has ended, which is seen below
    const version = connection.send('Browser.getVersion').then(({ product }) => product.replace(/^.*\//, ''));
    version.catch(() => {}); // the same
    const firstPage = await endedIfStuck(process, signal, Promise.race([first.promise, ended.then(() => undefined)]));
    if (firstPage) {
      return {
        firstPage,
        version: await version,
        send: connection.send.bind(connection),
        ended,
        close: () => close(connection, process),
        letGo: () => letGo(connection, process),
      };
    }
    if ((await ended) || attempt === START_ATTEMPTS || signal?.aborted) throw new Error(complaint());
    await wait(NEXT_ATTEMPT_MS);
  }
}

/** Before its first page a browser may wait for an answer of the user, and doesn't notice that its owner has gone. */
async function endedIfStuck<T>(browser: Running, signal: AbortSignal | undefined, started: Promise<T>): Promise<T> {
  const end = () => browser.kill();
  const patience = setTimeout(end, START_PATIENCE_MS);
  signal?.addEventListener('abort', end);
  process.once('exit', end);
  if (signal?.aborted) end();
  try {
    return await started;
  } finally {
    clearTimeout(patience);
    signal?.removeEventListener('abort', end);
    process.off('exit', end);
  }
}

function launch({ program, profile, headless, address, bounds, hosts }: BrowserOptions): Running {
  const { x, y, width, height } = bounds;
  const process = spawn(
    program,
    [
      ...switches,
      ...(headless ? headlessSwitches : []),
      ...(globalThis.process.getuid?.() === 0 ? rootSwitches : []),
      `--user-data-dir=${profile}`,
      `--host-resolver-rules=${hosts.join(',')}`,
      `--app=${address}`,
      ...(width && height ? [`--window-size=${width},${height}`] : []),
      ...(x !== undefined && y !== undefined ? [`--window-position=${x},${y}`] : []),
    ],
    {
      stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
      // A group of its own: Ctrl+C in a terminal reaches only this process, which then ends things in order.
      detached: globalThis.process.platform !== 'win32',
      // Else Windows would start it with its first window out of sight.
      windowsHide: false,
    },
  );
  let complaints = '';
  process.stderr?.setEncoding('utf8').on('data', (text: string) => {
    complaints = (complaints + text).slice(-2000);
  });
  process.once('error', ({ message }) => {
    complaints = message;
  });
  const [, , , commands, events] = process.stdio;
  return {
    pid: process.pid ?? 0,
    commands: commands as Socket,
    events: events as Socket,
    ended: new Promise((resolve) => {
      process.once('exit', (code, signal) => resolve(code !== 0 || signal !== null));
      process.once('error', () => resolve(true));
    }),
    complaint: () => complaints.trim() || `${program} ended at once`,
    kill: () => void process.kill('SIGKILL'),
  };
}

function takeUp({ commands, events, pid }: KeptBrowser): Running {
  const fromBrowser = new Socket({ fd: events });
  const process: Running = {
    pid,
    commands: new Socket({ fd: commands }),
    events: fromBrowser,
    // Nobody tells how another one's child has ended.
    ended: new Promise((resolve) => fromBrowser.once('close', () => resolve(!process.isEnding))),
    complaint: () => 'The browser of the run before has ended',
    kill: () => {
      try {
        globalThis.process.kill(pid, 'SIGKILL');
      } catch {} // gone already
    },
  };
  return process;
}

const silent = () => undefined;

function connect({ commands, events }: Running): Connection {
  const transport = new PipeTransport(commands, events, silent);
  return new Connection('', transport, undefined, undefined, undefined, undefined, silent);
}

async function close(connection: Connection, process: Running): Promise<void> {
  process.isEnding = true;
  const patience = setTimeout(() => process.kill(), QUIT_PATIENCE_MS);
  // The answer may be lost in the end that it announces.
  connection.send('Browser.close').catch(() => {});
  await process.ended;
  clearTimeout(patience);
}

async function letGo(connection: Connection, { commands, events, pid }: Running) {
  await connection.send('Target.setAutoAttach', { autoAttach: false, waitForDebuggerOnStart: false, flatten: true });
  events.pause();
  // Only the bare handles can be given to another process.
  const pipes = [commands, events].map((pipe) => (pipe as unknown as { _handle: KeptWindow['pipes'][number] })._handle);
  return { pipes, pid };
}
