// Fetches new versions of the downloaded code. The loader makes it, so that a version whose own service for updates doesn't
// work still gets the next one: unless that service calls, a check runs now and then by itself.

import type { KeyObject } from 'node:crypto';
import { LOCAL_CLOUD_URL } from '../../core/accounts/cloudAddresses.ts';
import { readState } from '../boot/hotHealth.ts';
import type { HotVersion, Shell } from '../boot/pickHotCode.ts';
import type { CheckOptions, CheckResult } from './installHotVersion.ts';

const RETRY_DELAYS_MS = [30_000, 5 * 60_000, 30 * 60_000];
const RESCUE_FIRST_MS = 10 * 60_000;
const RESCUE_EVERY_MS = 30 * 60_000;
const FEED_PATH = '/v2/hot/hot-manifest.json';

export interface UpdaterNeeds {
  /** Holds the downloaded versions. */
  readonly root: string;
  readonly shell: Shell;
  readonly publicKey: KeyObject;
  readonly running?: HotVersion;
}

export interface Updater {
  readonly root: string;
  /** Looks for a newer version and makes it the one that runs at the next start. */
  check(options: CheckOptions): Promise<CheckResult>;
  /** How long to wait after failures; null without one. */
  nextRetryDelayMs(): number | null;
  armRescueChecks(): void;
}

/** `cloud`: the vendor's main site. */
export const hotFeedUrl = (cloud = LOCAL_CLOUD_URL): string =>
  process.env.QUORVANE_HOT_UPDATE_FEED || cloud + FEED_PATH;

export function createUpdater(needs: UpdaterNeeds): Updater {
  const { root } = needs;
  let wasCalled = false;
  const check = async (options: CheckOptions) => {
    const { installNewestVersion } = await import('./installHotVersion.ts');
    return installNewestVersion(needs, options);
  };
  const rescue = () => {
    if (wasCalled) return;
    check({ feedUrl: hotFeedUrl() })
      .catch(() => {}) // the next one may succeed
      .finally(() => setTimeout(rescue, RESCUE_EVERY_MS).unref());
  };
  return {
    root,
    check(options) {
      wasCalled = true;
      return check(options);
    },
    nextRetryDelayMs() {
      const { installFailures } = readState(root);
      return installFailures === 0 ? null : (RETRY_DELAYS_MS[Math.min(installFailures, 3) - 1] ?? null);
    },
    armRescueChecks: () => void setTimeout(rescue, RESCUE_FIRST_MS).unref(),
  };
}
