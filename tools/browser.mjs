// Finds an installed Chromium-family browser: the one named by QUORVANE_BROWSER, else by the usual names and places.

import { existsSync } from 'node:fs';
import { delimiter, join } from 'node:path';

/**
 * Tried in each folder of PATH before the next folder, so with /a and /b, any of these in /a wins
 * over chromium in /b.
 */
const names = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable', 'microsoft-edge'];
const windowsPlaces = [
  'Google/Chrome/Application/chrome.exe',
  'Microsoft/Edge/Application/msedge.exe',
  'Chromium/Application/chrome.exe',
];
const macPlaces = ['Chromium', 'Google Chrome', 'Microsoft Edge'];

export function findBrowser(environment = process.env, platform = process.platform) {
  const places = {
    // A variable that isn't set is dropped first, since join throws on undefined.
    win32: () =>
      ['PROGRAMFILES', 'PROGRAMFILES(X86)', 'LOCALAPPDATA']
        .filter((variable) => environment[variable])
        .flatMap((variable) => windowsPlaces.map((place) => join(environment[variable], place))),
    darwin: () => macPlaces.map((name) => `/Applications/${name}.app/Contents/MacOS/${name}`),
  };
  const onPath = (environment.PATH ?? '').split(delimiter).flatMap((folder) => names.map((name) => join(folder, name)));
  // The first path that exists wins, else the result is undefined. A platform without an entry,
  // such as linux, goes on to PATH, as does a QUORVANE_BROWSER that names no existing file.
  return [environment.QUORVANE_BROWSER, ...(places[platform]?.() ?? []), ...onPath].find(
    (path) => path && existsSync(path),
  );
}
