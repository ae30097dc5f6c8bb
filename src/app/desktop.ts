// What stands before everything else: the places of this installation, its brand and language, the log, and the desktop
// host, through which the application shows its windows.

import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { applyBrandEarly, findRepositoryRoot, getBrand } from '../base/brand/current.ts';
import { openBroadcast } from '../base/broadcast.ts';
import { CodedError } from '../base/codedError.ts';
import { messageOf } from '../base/errors/messageOf.ts';
import { createLocalMediaResponse, isLocalMedia } from '../base/localMedia.ts';
import { Logger } from '../base/log/logger.ts';
import type { Installation } from '../base/places/resources.ts';
import { openDictionaries } from '../base/texts/dictionaries.ts';
import { initMainLocale } from '../base/texts/mainLocale.ts';
import { getLocale, t } from '../base/texts/translate.ts';
import { formatterLocale } from '../base/texts/uiLocale.ts';
import { applyCnMirrorEnvRuntime } from '../core/provisioning/mirrors.ts';
import { giveToStarter, type Host, type HostOptions, type KeptWindow, openHost } from '../host/index.ts';
import { readDeviceLocale } from './deviceLocale.ts';
import { explainHostFailure } from './hostFailures.ts';
import { findInstallation, hotFolder, installedFolder, isPackagedApp, resourcesFolder } from './installation.ts';
import { LogPush } from './logPush.ts';
import { brandImageAddress, serveOwnPage } from './ownPages.ts';
import { quitInOrder } from './quitSweep.ts';
import { chosenInTests } from './testChannel.ts';

const DATA_FOLDER = 'Quorvane';

export interface Desktop {
  readonly installation: Installation;
  readonly host: Host;
  readonly log: Logger;
  readonly logPush: LogPush;
  /** Fires when the application begins to quit. */
  readonly quitting: AbortSignal;
}

/**
 * The steps build on each other: texts and brand come first, the brand names the data folder, and
 * that folder holds the device's language, the logs and the windows' profile. A caller gets a
 * Desktop only after the host has opened; a failure to make the folder or to open the host
 * rejects.
 */
export async function openDesktop(): Promise<Desktop> {
  const ownTexts = ['src', 'pages', 'agent'].map((folder) => join(installedFolder, folder));
  openDictionaries(hotFolder ? [...ownTexts, join(hotFolder, 'main')] : ownTexts);
  applyBrandEarly({
    isPackaged: isPackagedApp,
    resourcesPath: resourcesFolder,
    env: process.env,
    repoRoot: findRepositoryRoot(import.meta.dirname),
    addressOf: brandImageAddress,
  });
  // Reads the brand applied above, so this can't move before applyBrandEarly.
  const installation = findInstallation(getBrand()?.dataName ?? DATA_FOLDER);
  const { userDataDir } = installation;
  try {
    // What lies in there is nobody else's business.
    mkdirSync(userDataDir, { recursive: true, mode: 0o700 });
  } catch (error) {
    throw unusable(userDataDir, error);
  }
  // The first window will tell which languages the user prefers.
  initMainLocale(readDeviceLocale(userDataDir).locale, formatterLocale());
  // Has to exist before the logger, which takes its onEntry. That function is handed over without
  // its object and so has to work detached from it.
  const logPush = new LogPush();
  const log = new Logger({
    logDir: join(userDataDir, 'logs'),
    mirrorToConsole: !isPackagedApp,
    onEntry: logPush.onEntry,
  });
  process.on('warning', ({ name, message }) => log.warn('process', message, { name }));
  applyCnMirrorEnvRuntime(log); // the browser is the first child
  const headless = process.argv.includes('--headless');
  // Conditional spreads leave a key out altogether instead of setting it to undefined: keyNameFile
  // is absent in headless runs, and relaunch is absent unless a parent process opened an IPC
  // channel. language is the function itself, so that the host can ask again after a change.
  const options: HostOptions = {
    browser: process.env.QUORVANE_BROWSER ?? '',
    profile: join(userDataDir, 'windows'),
    headless,
    pick: chosenInTests,
    // Tests leave the keyring of whoever runs them alone.
    ...(!headless && { keyNameFile: join(userDataDir, 'keyring-entry') }),
    language: getLocale,
    serve: (address, range) =>
      isLocalMedia(address) ? createLocalMediaResponse(address, range) : serveOwnPage(address),
    explain: explainHostFailure,
    ...(process.send && { relaunch: tellStarter }),
    log: (message, detail) => log.warn('window', message, detail),
  };
  const host = await openHost(options).catch((error) => {
    // A second start keeps its own code; other failures are wrapped with the data folder and the
    // cause.
    throw error.code === 'ALREADY_RUNNING' ? error : unusable(userDataDir, error);
  });
  // Turns the host's quit event into a signal, which also tells latecomers, as it stays aborted.
  const quitting = new AbortController();
  host.on('quit', () => quitting.abort());
  quitInOrder(host, log);
  // Takes a function instead of the present list, so windows opened later can be reached.
  openBroadcast(() => host.windows);
  return { installation, host, log, logPush, quitting: quitting.signal };
}

/** Whoever started the application in the foreground starts it there again. */
function tellStarter(args: readonly string[], kept?: KeptWindow): void {
  // The window goes over first, since the starter may act on the message below as soon as it
  // arrives.
  if (kept) giveToStarter(kept);
  process.send?.({ relaunch: args });
}

/**
 * Builds the error without throwing it, for both failures in openDesktop. The reason appears in
 * the sentence, and the original error stays as the cause.
 */
const unusable = (folder: string, error: unknown) =>
  new CodedError(
    'DATA_FOLDER_UNUSABLE',
    t('应用无法使用它的数据文件夹 {folder}。请检查磁盘空间，以及这个文件夹是否属于你，再重新打开应用。（{reason}）', {
      folder,
      reason: messageOf(error),
    }),
    { cause: error },
  );
