// New versions of the application, for its windows.

import { brandDownloadUrl } from '../../base/brand/current.ts';
import { text } from '../../base/loose.ts';
import { onAppWillQuit } from '../../base/quitCleanups.ts';
import { relaunch } from '../../base/relaunch.ts';
import { broadcast } from '../../bridge/pushes.ts';
import { mainSiteUrl } from '../../core/accounts/cloudAddresses.ts';
import { AppUpdates } from '../updates/appUpdates.ts';
import { hotFeedUrl } from '../updates/updater.ts';
import type { RuntimeNeeds } from './runtimeNeeds.ts';

/** Nothing where the application was started without its loader. */
export function openUpdates({
  backgroundWork,
  desktop,
  handlers,
  settings,
}: Pick<RuntimeNeeds, 'backgroundWork' | 'desktop' | 'handlers' | 'settings'>): AppUpdates | undefined {
  const loader = globalThis.__QUORVANE_LOADER__;
  if (!loader) return undefined;
  const updates = new AppUpdates({
    loader,
    feedUrl: hotFeedUrl(mainSiteUrl(text(settings.appConfig.auth?.api?.baseUrl))),
    downloadUrl: brandDownloadUrl(),
    log: desktop.log,
    onChange: (status) => broadcast('APP_UPDATE_STATUS_CHANGED', status),
    mayQuit: backgroundWork.mayQuit,
    startAgain: () => relaunch(desktop.host, process.argv.slice(2)),
  });
  handlers.handle('APP_UPDATE_STATUS', updates.status);
  handlers.handle('APP_UPDATE_CHECK', updates.check);
  handlers.handle('APP_UPDATE_APPLY', updates.apply);
  updates.start();
  onAppWillQuit('updates', () => updates.stop());
  return updates;
}
