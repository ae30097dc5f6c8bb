// New versions of the application, for its windows.

import { brandDownloadUrl, getBrand } from '../../base/brand/current.ts';
import { readBuildManifest } from '../../base/buildManifest.ts';
import { messageOf } from '../../base/errors/messageOf.ts';
import { text } from '../../base/loose.ts';
import { codeVersion } from '../../base/places/resources.ts';
import { onAppWillQuit } from '../../base/quitCleanups.ts';
import { relaunch } from '../../base/relaunch.ts';
import { broadcast } from '../../bridge/pushes.ts';
import { mainSiteUrl } from '../../core/accounts/cloudAddresses.ts';
import { useNewerPages } from '../ownPages.ts';
import { AppUpdates } from '../updates/appUpdates.ts';
import { packageUpdatesFor } from '../updates/package/forSystem.ts';
import { hotFeedUrl } from '../updates/updater.ts';
import { argumentsOfNewStart } from './runtimeBoot.ts';
import type { RuntimeNeeds } from './runtimeNeeds.ts';

/** Nothing where the application was started without its loader. */
export function openUpdates({
  backgroundWork,
  desktop,
  handlers,
  mainWindow,
  settings,
}: Pick<RuntimeNeeds, 'backgroundWork' | 'desktop' | 'handlers' | 'mainWindow' | 'settings'>): AppUpdates | undefined {
  const loader = globalThis.__QUORVANE_LOADER__;
  if (!loader) return undefined;
  // Worked out once at opening and used for the hot feed and, unless the brand has its own feed,
  // for packages. Another address in the settings counts from the next start.
  const mainSite = mainSiteUrl(text(settings.appConfig.auth?.api?.baseUrl));
  const updates = new AppUpdates({
    loader,
    feedUrl: hotFeedUrl(mainSite),
    downloadUrl: brandDownloadUrl(),
    log: desktop.log,
    onChange: (status) => broadcast('APP_UPDATE_STATUS_CHANGED', status),
    mayQuit: backgroundWork.mayQuit,
    quit: () => desktop.host.quit(),
    packages: packagesOf(desktop, loader.shellVersion, mainSite),
    // Tells whether the page has really drawn something, not just whether a window exists. No
    // window, a script that fails and an `#app` without children all give false; only a true
    // answer from the page passes the strict comparison.
    hasPage: async () => {
      // Not awaited yet: the promise is kept so that the next line can turn its failure into
      // false.
      const shown = mainWindow.current()?.run("document.querySelector('#app')?.childElementCount > 0");
      return (await shown?.catch(() => false)) === true;
    },
    // The folder must be switched before the reload, or the window would load the old pages again.
    // Without a window only the folder changes.
    showPages: async (folder) => {
      useNewerPages(folder);
      await mainWindow.current()?.reload();
    },
    // The arguments are gathered when the restart happens, not at opening.
    startAgain: () => relaunch(desktop.host, argumentsOfNewStart()),
  });
  // `status`, `check` and `apply` are handed over bare, so they have to work without `updates` in
  // front of them. As ordinary methods that use `this` they would break here. `setChannel` is
  // wrapped because it takes the channel out of the request.
  handlers.handle('APP_UPDATE_STATUS', updates.status);
  handlers.handle('APP_UPDATE_CHECK', updates.check);
  handlers.handle('APP_UPDATE_APPLY', updates.apply);
  handlers.handle('APP_UPDATE_SET_CHANNEL', ({ channel }) => updates.setChannel(channel));
  // Comes after the handlers, so a window that hears of a change can already ask for the status or
  // apply the update.
  updates.start();
  onAppWillQuit('updates', () => updates.stop());
  return updates;
}

/** Nothing in a development run. */
function packagesOf({ installation, log }: RuntimeNeeds['desktop'], shellVersion: string, mainSite: string) {
  // Without a package there is nothing to replace, so `AppUpdates` gets undefined and has only the
  // hot feed to go by.
  if (!installation.isPackagedApp) return undefined;
  // Reading the build manifest or preparing for this system may fail. That costs only the package
  // updates: the warning is logged, and `openUpdates` goes on with the rest.
  try {
    // A brand without a feed address, or with an empty one, falls back to the main site's
    // `/updates`.
    return packageUpdatesFor({
      ...installation,
      platform: process.platform,
      arch: process.arch,
      execPath: process.execPath,
      codeVersion: codeVersion(installation),
      shellVersion,
      maker: readBuildManifest(installation.resourcesDir).maker,
      feedBase: getBrand()?.updateFeedBase || `${mainSite}/updates`,
    });
  } catch (error) {
    log.warn('app-update', '安装包更新不可用，不影响主流程', { error: messageOf(error) });
    return undefined;
  }
}
