// Where this installation lies and where it keeps its data.

import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import type { Installation } from '../base/places/resources.ts';

/** The folder with the application's own code and files. Downloaded code lies elsewhere. */
export const installedFolder = globalThis.__QUORVANE_LOADER__?.installedFolder ?? dirname(dirname(import.meta.dirname));
/** Where the downloaded code that runs lies, with its pages and texts. */
export const hotFolder = globalThis.__QUORVANE_LOADER__?.active?.dir;
export const resourcesFolder = join(installedFolder, 'resources');
/** Only a development run has the tools beside it. */
export const isPackagedApp = !existsSync(join(installedFolder, 'tools'));

export function findInstallation(dataFolderName: string): Installation {
  const { shellVersion = '', active } = globalThis.__QUORVANE_LOADER__ ?? {};
  return {
    isPackagedApp,
    resourcesDir: resourcesFolder,
    userDataDir: process.env.QUORVANE_USER_DATA_DIR || join(applicationData(process), dataFolderName),
    shellVersion,
    ...(active && { hotVersion: active.version, hotManifestsDir: join(active.dir, 'manifests') }),
  };
}

/** The folder in which the system keeps the data of the user's applications. */
function applicationData({ platform, env }: Pick<NodeJS.Process, 'platform' | 'env'>): string {
  if (!isPackagedApp) return join(installedFolder, '.quorvane');
  if (platform === 'win32') return env.APPDATA || join(homedir(), 'AppData', 'Roaming');
  if (platform === 'darwin') return join(homedir(), 'Library', 'Application Support');
  return env.XDG_CONFIG_HOME || join(homedir(), '.config');
}
