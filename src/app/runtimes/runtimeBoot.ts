// Installs the agent's runtime where it is missing, before anything needs it. Meanwhile the main window shows how far that is.

import { join } from 'node:path';
import { messageOf } from '../../base/errors/messageOf.ts';
import { record } from '../../base/loose.ts';
import {
  deviceLocalDir,
  engineManifest,
  type Installation,
  runtimeResourcesPath,
} from '../../base/places/resources.ts';
import { onAppWillQuit } from '../../base/quitCleanups.ts';
import { broadcast } from '../../bridge/pushes.ts';
import { type RuntimeBoot, RuntimeProvisioning } from '../../core/provisioning/runtime/boot.ts';
import { OptionalBrowserRuntime } from '../../core/provisioning/runtime/browserRuntime.ts';
import { formatVendorHealthReport, runVendorHealthCheck } from '../../core/provisioning/runtime/vendorHealth.ts';
import type { MainWindow } from '../mainWindow/mainWindow.ts';
import { openTestChannel } from '../testChannel.ts';
import type { RuntimeNeeds } from './runtimeNeeds.ts';

/** People begin to work first. */
const LOOK_AFTER_MS = 60_000;
const INSTALLATION_PAGE = '/index.html?installing';
/** People went on without the runtime. A sign-in starts the application again, and asks nobody twice. */
const WITHOUT_RUNTIME = '--without-runtime';

/** Whoever starts the application anew is offered the runtime again. */
export const argumentsOfNewStart = (): string[] => process.argv.slice(2).filter((one) => one !== WITHOUT_RUNTIME);

export interface RuntimeBootNeeds extends Pick<RuntimeNeeds, 'desktop' | 'handlers' | 'settings'> {
  readonly mainWindow: Pick<MainWindow, 'current' | 'showPage'>;
  /** Hears that the start waits for an installation, until the signal fires. */
  readonly startWaits?: ((goesOn: AbortSignal) => unknown) | undefined;
}

export async function bootRuntime(needs: RuntimeBootNeeds): Promise<RuntimeBoot> {
  const { desktop, handlers, mainWindow, settings, startWaits } = needs;
  const { installation, log } = desktop;
  const boot = new RuntimeProvisioning({
    installation,
    log,
    onState: (state) => broadcast('RUNTIME_BOOT_STATE_CHANGED', state),
  });
  handlers.handle('RUNTIME_BOOT_STATE', () => boot.state());
  handlers.handle('RUNTIME_BOOT_RETRY_NOW', () => boot.retryNow());
  handlers.handle('RUNTIME_BOOT_CANCEL', () => {
    process.argv.push(WITHOUT_RUNTIME);
    boot.cancel();
    return undefined;
  });
  const health = () =>
    runVendorHealthCheck({
      vendorRoot: join(runtimeResourcesPath(installation), 'vendor'),
      packaged: installation.isPackagedApp,
      // An engine that the manifest doesn't name didn't come along either.
      excludedEngines: isEngineShipped(installation, 'ruzurida') ? [] : ['ruzurida'],
      runtimeIssues: boot.issues(),
    });
  handlers.handle('VENDOR_HEALTH_GET', health);
  onAppWillQuit('runtime-boot', () => boot.stop());
  const goesOn = new AbortController();
  if (!process.argv.includes(WITHOUT_RUNTIME)) {
    await boot.start(async () => {
      await mainWindow.showPage(INSTALLATION_PAGE);
      startWaits?.(goesOn.signal);
      openTestChannel(mainWindow.current);
    });
  }
  desktop.quitting.throwIfAborted();
  goesOn.abort();
  relocateRuntimeConfig(settings.appConfig, installation);
  try {
    offerBrowser(installation);
  } catch (error) {
    log.warn('runtime', 'No place for a browser of the agent’s own', { error: messageOf(error) });
  }
  setTimeout(async () => {
    await boot.lookAfter();
    log.info('runtime', formatVendorHealthReport(health()));
  }, LOOK_AFTER_MS).unref();
  return boot;
}

function isEngineShipped(installation: Installation, id: string): boolean {
  const engine = engineManifest(installation)[id];
  return engine !== undefined && record(engine).include !== false;
}

/** Where the runtime came without a browser, the agent may put one here when it needs it. */
function offerBrowser(installation: Installation): void {
  const { userDataDir } = installation;
  const resources = runtimeResourcesPath(installation);
  if (!OptionalBrowserRuntime.enabled(resources)) return;
  const cache = deviceLocalDir('browsers', userDataDir) ?? join(userDataDir, 'browsers');
  const browser = new OptionalBrowserRuntime({ resources, cache });
  browser.configure();
  onAppWillQuit('browser-runtime', () => browser.stop());
}

/** Paths to the agent runtime follow it to where it lies now: beside the application or downloaded. For when that is settled. */
function relocateRuntimeConfig(values: Record<string, unknown>, installation: Installation): void {
  const { resourcesDir } = installation;
  const shipped = `${withSlashes(resourcesDir)}/vendor/`;
  for (const [name, member] of Object.entries(values)) {
    if (typeof member === 'object' && member !== null) {
      relocateRuntimeConfig(member as Record<string, unknown>, installation);
    } else if (typeof member === 'string' && withSlashes(member).startsWith(shipped)) {
      values[name] = runtimeResourcesPath(installation) + member.slice(resourcesDir.length);
    }
  }
}

const withSlashes = (path: string) => path.replaceAll('\\', '/');
