// Where this installation lies and where it keeps its data.

import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import type { Installation } from '../base/places/resources.ts';

export const projectRoot = dirname(dirname(import.meta.dirname));
/** Only a development run has the tools beside it. */
const isPackagedApp = !existsSync(join(projectRoot, 'tools'));

/** The folder that the system keeps for the data of this user's applications. */
function applicationData({ platform, env }: Pick<NodeJS.Process, 'platform' | 'env'> = process): string {
  if (!isPackagedApp) return join(projectRoot, '.quorvane');
  if (platform === 'win32') return env.APPDATA ?? join(homedir(), 'AppData', 'Roaming');
  if (platform === 'darwin') return join(homedir(), 'Library', 'Application Support');
  return env.XDG_CONFIG_HOME ?? join(homedir(), '.config');
}

export const dataFolder = (name: string): string => process.env.QUORVANE_USER_DATA_DIR || join(applicationData(), name);

export function findInstallation(userDataDir: string): Installation {
  const loader = globalThis.__QUORVANE_LOADER__;
  return {
    isPackagedApp,
    resourcesDir: join(projectRoot, 'resources'),
    userDataDir,
    shellVersion: loader?.shellVersion ?? '',
    ...(loader?.active && { hotVersion: loader.active.version }),
  };
}
