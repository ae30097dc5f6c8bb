// What stands before everything else: the places of this installation, its brand and language, the log, and the desktop
// host with its windows.

import { join } from 'node:path';
import { applyBrandEarly, findRepositoryRoot, getBrand } from '../base/brand/current.ts';
import { openBroadcast } from '../base/broadcast.ts';
import { Logger } from '../base/log/logger.ts';
import type { Installation } from '../base/places/resources.ts';
import { openDictionaries } from '../base/texts/dictionaries.ts';
import { initMainLocale, readSystemLocaleSignals } from '../base/texts/mainLocale.ts';
import { type Host, openHost } from '../host/index.ts';
import { explainHostFailure } from './hostFailures.ts';
import { dataFolder, findInstallation, installedFolder, isPackagedApp, resourcesFolder } from './installation.ts';
import { LogPush } from './logPush.ts';
import { brandImageAddress, serveOwnPage } from './ownPages.ts';
import { quitInOrder } from './quitSweep.ts';
import { openTestChannel } from './testChannel.ts';

export interface Desktop {
  readonly installation: Installation;
  readonly host: Host;
  readonly log: Logger;
  readonly logPush: LogPush;
}

export async function openDesktop(): Promise<Desktop> {
  openDictionaries([join(installedFolder, 'src')]);
  initMainLocale(undefined, readSystemLocaleSignals({}));
  applyBrandEarly({
    isPackaged: isPackagedApp,
    resourcesPath: resourcesFolder,
    env: process.env,
    repoRoot: findRepositoryRoot(import.meta.dirname),
    addressOf: brandImageAddress,
    moveUserData: () => {}, // the folder is chosen below
  });
  const installation = findInstallation(dataFolder(getBrand()?.dataName ?? 'Quorvane'));
  const logPush = new LogPush();
  const log = new Logger({
    logDir: join(installation.userDataDir, 'logs'),
    mirrorToConsole: !isPackagedApp,
    onEntry: logPush.push,
  });
  process.once('exit', () => log.flushSync());

  let starterTold: Promise<void> | undefined;
  const host = await openHost({
    browser: process.env.QUORVANE_BROWSER || '',
    profile: join(installation.userDataDir, 'windows'),
    headless: process.argv.includes('--headless'),
    serve: serveOwnPage,
    explain: explainHostFailure,
    log: (message, detail) => log.warn('window', message, detail),
  });
  return { installation, host, log, logPush };
}
