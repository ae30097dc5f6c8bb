// Asks the system's own programs to open things. Nothing passes through a shell.

import { spawn } from 'node:child_process';

/** Some openers stay until what they opened is closed. */
const PATIENCE_MS = 2000;
/** Addresses of other kinds could start programs or read files. */
const openable = ['http:', 'https:', 'mailto:', 'ms-settings:', 'x-apple.systempreferences:'];

const openers: Partial<Record<NodeJS.Platform, readonly [string, ...string[]]>> = {
  win32: ['rundll32', 'url.dll,FileProtocolHandler'],
  darwin: ['open'],
};

export async function openAddress(address: string): Promise<boolean> {
  const url = URL.parse(address);
  if (!url || !openable.includes(url.protocol)) return false;
  const [program, ...args] = openers[process.platform] ?? ['xdg-open'];
  const { promise, resolve } = Promise.withResolvers<boolean>();
  const opener = spawn(program, [...args, url.href], { stdio: 'ignore', detached: true });
  opener.once('error', () => resolve(false));
  opener.once('exit', (code) => resolve(code === 0));
  opener.unref();
  const patience = setTimeout(() => resolve(true), PATIENCE_MS);
  const opened = await promise;
  clearTimeout(patience);
  return opened;
}
