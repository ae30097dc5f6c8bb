// Which paths a runtime may bring: only its release record and what lies below "vendor", on every system the same file.

import { posix, win32 } from 'node:path';

export const RELEASE_FILE = 'runtime-release.json';
const MOST_CHARACTERS = 4096;
const ENTRY_TYPES: ReadonlySet<string> = new Set(['File', 'OldFile', 'Directory', 'SymbolicLink', 'Link']);

const NOT_ON_WINDOWS = /[<>"|?*\x00-\x1f]|[. ]$|^(?:con|prn|aux|nul|com[1-9]|lpt[1-9])(?:\.|$)/i;

export const isWindowsKey = (platform: string): boolean => platform.startsWith('win32');

/** For the index of a delta. */
export function safePath(path: unknown, platform: string): path is string {
  if (typeof path !== 'string' || path.length > MOST_CHARACTERS || /[\\:\0]/.test(path)) return false;
  const segments = path.split('/');
  if (segments.some((segment) => ['', '.', '..'].includes(segment))) return false;
  if (isWindowsKey(platform) && segments.some((segment) => NOT_ON_WINDOWS.test(segment))) return false;
  return path === RELEASE_FILE || segments[0] === 'vendor';
}

/** An entry's path as the rest of the code knows it; empty for the top folder. */
export const entryPath = (path: string): string => path.replace(/^\.\//, '').replace(/\/$/, '').replace(/^\.$/, '');

export function validateArchivePath(path: string, type: string, linkpath = ''): boolean {
  if (!ENTRY_TYPES.has(type)) return false;
  const place = entryPath(path);
  if (place === '') return type === 'Directory';
  const segments = place.split('/');
  if (/[\\:\0]/.test(place) || isAbsolute(place) || segments.includes('..')) return false;
  if (segments[0] !== 'vendor' && place !== RELEASE_FILE) return false;
  if (type === 'Link') return leadsToVendor('', linkpath);
  return type !== 'SymbolicLink' || leadsToVendor(posix.dirname(place), linkpath);
}

/** Whether a link's target, seen from this folder, lies where the runtime's files do. */
export function leadsToVendor(folder: string, target: string): boolean {
  if (target === '' || /[\\\0]/.test(target) || isAbsolute(target)) return false;
  const place = posix.join(folder, target).replace(/\/$/, '');
  return place === 'vendor' || place.startsWith('vendor/');
}

const isAbsolute = (path: string) => posix.isAbsolute(path) || win32.isAbsolute(path) || /^[a-z]:/i.test(path);
