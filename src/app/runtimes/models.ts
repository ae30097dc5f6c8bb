// How everything in the application finds its model and reaches it.

import { openSpendGuard } from '../../base/billing/spendGuard.ts';
import { getRestrictedBrand } from '../../base/brand/current.ts';
import { YelvoApiBridge } from '../../core/models/runtimeBridge/bridge.ts';
import { DEFAULT_PROFILE, readModelSettings } from '../../core/models/settings/modelSettings.ts';
import { brainsOfRoles } from '../../core/models/settings/roleBrain.ts';
import { YelvoApiClient } from '../../core/runtime/client.ts';
import type { YelvoApiProc } from '../../core/runtime/service.ts';
import type { RuntimeNeeds } from './runtimeNeeds.ts';
import { followServiceStatus } from './serviceStatus.ts';

export interface ModelNeeds extends RuntimeNeeds {
  readonly agentHome: () => string;
  readonly yelvoApiProc: YelvoApiProc | null;
}

export function openModels({ account, agentHome, desktop: { log }, settings, yelvoApiProc }: ModelNeeds) {
  const { appConfig } = settings;
  const yelvoApiBridge = new YelvoApiBridge({
    service: () => yelvoApiProc,
    connect: (options) => new YelvoApiClient(options),
    agentHome,
    log,
  });
  if (yelvoApiProc) followServiceStatus(yelvoApiProc, yelvoApiBridge, log);
  const { brandChannel } = account;
  const resolveBrainForRole = brainsOfRoles({
    appConfig,
    agentHome,
    lockBrainToBrandChannel: brandChannel?.lockBrainToBrandChannel,
  });
  openSpendGuard({
    serviceAuth: account.serviceAuth,
    branded: () => getRestrictedBrand() !== undefined,
    resolveBrain: () => {
      const { modelChosenByUser } = readModelSettings(appConfig).profiles.get(DEFAULT_PROFILE) ?? {};
      return { ...resolveBrainForRole(''), modelChosenByUser };
    },
    brandReply: (kind) => brandChannel?.failureMessage(kind === 'balance' ? 'recharge' : 'reconnect'),
  });
  return { yelvoApiBridge, resolveBrainForRole };
}
