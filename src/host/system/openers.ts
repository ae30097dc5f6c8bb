// Asks the system's own programs to open things. Nothing passes through a shell.

import { spawn } from 'node:child_process';
import { dirname, resolve as resolvePath } from 'node:path';
import { pathToFileURL } from 'node:url';

/** Some openers stay until what they opened is closed. */
const PATIENCE_MS = 2000;
/** Addresses of other kinds could start programs or read files. */
const openable = ['http:', 'https:', 'mailto:', 'ms-settings:', 'x-apple.systempreferences:'];

/** Else Windows would hide what these programs show. */
const inSight = { windowsHide: false } as const;

type Opener = readonly [program: string, ...args: string[]];

const openers: Partial<Record<NodeJS.Platform, Opener>> = {
  win32: ['rundll32', 'url.dll,FileProtocolHandler'],
  darwin: ['open'],
};

const fileManager: Opener = [
  'dbus-send',
  '--session',
  '--print-reply',
  '--dest=org.freedesktop.FileManager1',
  '/org/freedesktop/FileManager1',
  'org.freedesktop.FileManager1.ShowItems',
];

export async function openAddress(address: string): Promise<boolean> {
  const url = URL.parse(address);
  return url !== null && openable.includes(url.protocol) && openWithSystem(url.href);
}

/** Shows a folder, or a file in the program made for it. */
export const openPath = (path: string): Promise<boolean> =>
  // The opener of addresses on Windows knows only the letters of the system's own language.
  openWithSystem(resolvePath(path), process.platform === 'win32' ? ['explorer'] : undefined);

/** Shows a file or folder where it lies, chosen in the system's file manager. */
export async function revealPath(path: string): Promise<boolean> {
  const whole = resolvePath(path);
  if (process.platform === 'win32') return openWithSystem(whole, ['explorer', '/select,']);
  if (process.platform === 'darwin') return openWithSystem(whole, ['open', '-R']);
  const files = `array:string:${pathToFileURL(whole).href.replaceAll(',', '%2C')}`;
  // Not every file manager listens there; then its folder has to do.
  return (await openWithSystem('string:', [...fileManager, files])) || openPath(dirname(whole));
}

async function openWithSystem(
  target: string,
  [program, ...args]: Opener = openers[process.platform] ?? ['xdg-open'],
): Promise<boolean> {
  const { promise, resolve } = Promise.withResolvers<boolean>();
  const opener = spawn(program, [...args, target], { ...inSight, stdio: 'ignore', detached: true });
  opener.once('error', () => resolve(false));
  // Explorer never tells whether it worked.
  opener.once('exit', (code) => resolve(code === 0 || program === 'explorer'));
  opener.unref();
  const patience = setTimeout(() => resolve(true), PATIENCE_MS);
  const opened = await promise;
  clearTimeout(patience);
  return opened;
}
