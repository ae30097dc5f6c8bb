// Chooses the main code: a downloaded version that was checked, or what came with the installed application, which also runs
// whenever anything is wrong with the other.

import { createPublicKey, type KeyObject } from 'node:crypto';
import { readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import manifest from '../../../package.json' with { type: 'json' };
import { readBuildManifest } from '../../base/buildManifest.ts';
import { record, text } from '../../base/loose.ts';
import { findInstallation, installedFolder, isPackagedApp, resourcesFolder } from '../installation.ts';
import { createUpdater, type Updater } from '../updates/updater.ts';
import { createHealth, type Health, hotSkipList } from './hotHealth.ts';
import { linkPackages } from './hotModules.ts';
import { LAYOUT_VERSION } from './hotVersions.ts';
import { type HotVersion, pickHotCode, type Rejected } from './pickHotCode.ts';

const DATA_FOLDER = 'Quorvane';
const OWN_BRAND = 'quorvane';
const KEY_FILE = 'hot-update-ed25519.pub';

/** What the main code must know about how it was started. */
export interface LoaderRecord {
  readonly layout: number;
  /** Downloaded code must be built for it. Empty: this build takes none. */
  readonly abi: string;
  /** Version of the installed application, and where that lies. */
  readonly shellVersion: string;
  readonly installedFolder: string;
  /** The downloaded version that runs; absent for the code that was installed. */
  readonly active?: HotVersion;
  readonly rejected: readonly Rejected[];
  readonly health: Health;
  /** Absent where updates of the code are off. */
  readonly updater?: Updater;
}

declare global {
  var __QUORVANE_LOADER__: LoaderRecord | undefined;
}

export interface Started {
  readonly loader: LoaderRecord;
  readonly mainCode?: Buffer;
}

export interface Surroundings {
  readonly isPackaged: boolean;
  readonly resources: string;
  readonly env: NodeJS.ProcessEnv;
  readonly args: readonly string[];
  readonly platform: NodeJS.Platform;
  /** Where downloaded code lies. */
  readonly root: () => string;
}

const usual: Surroundings = {
  isPackaged: isPackagedApp,
  resources: resourcesFolder,
  env: process.env,
  args: process.argv,
  platform: process.platform,
  root: () => join(findInstallation(DATA_FOLDER).userDataDir, 'hot-update'),
};

export function boot({ isPackaged, resources, env, args, platform, root }: Surroundings = usual): Started {
  const loader: LoaderRecord = {
    layout: LAYOUT_VERSION,
    abi: '',
    shellVersion: manifest.version,
    installedFolder,
    rejected: [],
    health: createHealth('', undefined),
  };
  if (!isPackaged || env.QUORVANE_DISABLE_HOT_UPDATE === '1') return { loader };
  try {
    const { brand, preset, shellAbi: abi } = readBuildManifest(resources);
    const publicKey = readKey(join(resources, KEY_FILE));
    const isOurs = (text(record(brand).id).trim() || OWN_BRAND) === OWN_BRAND;
    if (!abi || !isOurs || !publicKey) return { loader };
    const shell = { version: manifest.version, abi, preset };
    const folder = root();
    const { active, mainCode, rejected, runningElsewhere } = pickHotCode(folder, shell, publicKey, {
      platform,
      skip: hotSkipList(args),
      shellWritable: platform === 'win32' && isWritable(resources),
    });
    if (active) linkPackages(folder, join(installedFolder, 'node_modules'));
    return {
      loader: {
        ...loader,
        abi,
        ...(active && { active }),
        rejected,
        health: createHealth(folder, runningElsewhere ? undefined : active?.version),
        updater: createUpdater({ root: folder, shell, publicKey, ...(active && { running: active }) }),
      },
      ...(mainCode && { mainCode }),
    };
  } catch (error) {
    console.warn('[hot-update] loader fell back to bundled code', error);
    return { loader };
  }
}

function readKey(path: string): KeyObject | undefined {
  try {
    return createPublicKey(readFileSync(path));
  } catch {
    return undefined;
  }
}

function isWritable(folder: string): boolean {
  const probe = join(folder, `.hot-w-${process.pid}`);
  try {
    writeFileSync(probe, '', { flag: 'wx' });
  } catch {
    return false;
  }
  try {
    rmSync(probe);
  } catch {} // an empty file harms nobody
  return true;
}
