// Takes over the media providers that the account service has set up for the signed-in user. No key reaches the log or a
// window.

import { getRestrictedBrand } from '../base/brand/current.ts';
import { messageOf } from '../base/errors/messageOf.ts';
import type { Log } from '../base/log/log.ts';
import { broadcast } from '../bridge/pushes.ts';
import type { ProviderConfig } from '../core/accounts/service/providerConfigs.ts';

/** Whoever makes pictures and films with these providers. */
export interface ServerProviderTaker {
  /** What is stored now. */
  readFalServerEntries(): unknown;
  /** Gives the number of entries for fal. */
  applyServerProviderConfigs(configs: readonly ProviderConfig[]): number;
}

const LOG_SOURCE = 'media-fal';

export function takeServerProviders(
  taker: ServerProviderTaker,
  configs: readonly ProviderConfig[],
  log: Pick<Log, 'info' | 'warn'>,
): void {
  // Such a brand brings its own.
  if (getRestrictedBrand()) return;
  try {
    const stored = () => JSON.stringify(taker.readFalServerEntries());
    const before = stored();
    const entries = taker.applyServerProviderConfigs(configs);
    if (stored() === before) return;
    const providers = [...new Set(configs.map(({ provider }) => provider))];
    log.info(LOG_SOURCE, '服务端下发的服务商配置已更新', { entries, providers });
    broadcast('MEDIA_MODEL_CHANGED', { reason: 'server-provider-configs', ts: Date.now() });
  } catch (error) {
    log.warn(LOG_SOURCE, '写入服务端下发的服务商配置失败', { error: messageOf(error) });
  }
}
