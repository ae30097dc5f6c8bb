// Settles, before any other main code runs, how this process starts programs, creates folders and takes errors that
// nobody caught: no console window flashes up on Windows, and no stray error ends the application.

import childProcess from 'node:child_process';
import fs from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { promisify } from 'node:util';
import { installMkdirGuard } from '../base/files/createFolder.ts';

type Launcher = ((...args: unknown[]) => unknown) & { hidesConsole?: true; [promisify.custom]?: Launcher };

const launchers = ['spawn', 'exec', 'execFile', 'fork', 'spawnSync', 'execSync', 'execFileSync'] as const;

const isPlainRecord = (value: unknown): value is object =>
  typeof value === 'object' && value !== null && [Object.prototype, null].includes(Object.getPrototypeOf(value));

/** The arguments of a launcher with the option to hide the console window, unless they settle it themselves. */
export function withHiddenConsole(args: readonly unknown[]): unknown[] {
  const place = args.findLastIndex(isPlainRecord);
  const options = args[place] as { windowsHide?: boolean } | undefined;
  if (options)
    return options.windowsHide === undefined ? args.with(place, { ...options, windowsHide: true }) : [...args];
  const callback = args.findLast((argument) => typeof argument === 'function');
  // What was left out may stand as undefined or null where the options belong.
  const given = args.filter((argument) => argument != null && argument !== callback);
  return [...given, { windowsHide: true }, ...(callback ? [callback] : [])];
}

function hidingConsole(launcher: Launcher): Launcher {
  if (launcher.hidesConsole) return launcher;
  const guarded: Launcher = (...args) => launcher(...withHiddenConsole(args));
  Object.defineProperty(guarded, 'name', { value: launcher.name });
  guarded.hidesConsole = true;
  const answering = launcher[promisify.custom];
  if (answering) guarded[promisify.custom] = hidingConsole(answering);
  return guarded;
}

function hideConsoleWindows(): void {
  const programs = childProcess as unknown as Record<string, Launcher>;
  for (const name of launchers) {
    try {
      programs[name] = hidingConsole(programs[name] as Launcher);
    } catch {} // the launcher stays as it is
  }
  // Named imports see the guarded launchers only from here on.
  syncBuiltinESMExports();
}

/** These come from connections and windows that ended while something was still under way. */
const harmlessCodes = ['ERR_STREAM_WRITE_AFTER_END', 'ERR_STREAM_DESTROYED', 'EPIPE', 'EBADF', 'ECONNRESET'];
const harmlessText = 'Object has been destroyed';

export function isHarmless({ code = '', message }: NodeJS.ErrnoException): boolean {
  return harmlessCodes.includes(code) || message.includes(harmlessText);
}

function surviveUncaughtErrors(): void {
  let streamsBroken = false;
  for (const stream of [process.stdout, process.stderr]) {
    stream.on('error', () => {
      streamsBroken = true;
    });
  }
  process.on('uncaughtException', (thrown: unknown) => {
    const error: NodeJS.ErrnoException = thrown instanceof Error ? thrown : new Error(String(thrown));
    const { code = '', message, stack } = error;
    if (streamsBroken && (code === 'EPIPE' || code === 'EBADF')) return;
    process.stderr.write(`[main] uncaughtException ${code} ${message}\n${stack}\n`);
    if (!isHarmless(error)) globalThis.__QUORVANE_LOADER__?.health.markCrashed();
  });
}

hideConsoleWindows();
installMkdirGuard(fs);
surviveUncaughtErrors();
