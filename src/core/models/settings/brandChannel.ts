// A white-label edition talks with models through one channel, its brand's own. The account connects it; here, whatever that
// changes about the models is saved and brought to everything that runs, and nothing is touched when it changes nothing.

import { getRestrictedBrand } from '../../../base/brand/current.ts';
import { canonicalJson } from '../../../base/canonicalJson.ts';
import { messageOf } from '../../../base/errors/messageOf.ts';
import type { Log } from '../../../base/log/log.ts';
import type { OneAtATime } from '../../../base/workQueue.ts';
import type { Registrar } from '../../../bridge/handlers.ts';
import { validatePayload } from '../../../bridge/payloadChecks.ts';
import type { BrandChannelModels, BrandChannelStatus, BrandChannelTest } from '../../../bridge/requests/models.ts';
import type { AppConfig } from '../../accounts/appConfig.ts';
import type { ApplyModelRuntimeChange, SavedSettings } from './modelChange.ts';

/** The account's side of the channel. None of it fails. */
export interface BrandChannel {
  brandChannelStatus(isSignedIn: boolean): BrandChannelStatus;
  /**
   * Settles with a status also when no connection came about; the status tells how far it got.
   */
  connectBrandChannel(options: {
    readonly preferredModel?: string;
    readonly refreshKey: boolean;
  }): Promise<BrandChannelStatus>;
  testBrandChannel(): Promise<BrandChannelTest>;
  listBrandChannelModels(): Promise<BrandChannelModels>;
  /** Nothing when the channel has no such model. */
  setBrandChannelModel(model: string): BrandChannelStatus | undefined;
  /** Writes the channel as everybody's model. */
  applyBrandChannelToConfig(appConfig: AppConfig): boolean;
  /**
   * The model chosen earlier, as the settings hold it; undefined before the first connection.
   */
  savedBrandChannelModel(appConfig: AppConfig): string | undefined;
  /**
   * Takes the function with which the account can ask for a new connection later.
   */
  setBrandChannelReconnector(reconnect: () => Promise<unknown>): void;
}

export interface BrandChannelNeeds extends SavedSettings {
  /** Absent in an edition without one. */
  readonly brandChannel?: BrandChannel;
  readonly isSignedIn: () => boolean;
  readonly applyModelRuntimeChange: ApplyModelRuntimeChange;
  readonly oneAtATime: OneAtATime;
  readonly log: Log;
}

/**
 * Stands in for the status in an edition without a channel, so that askers get the same shape
 * either way.
 */
const NO_CHANNEL: BrandChannelStatus = {
  branded: false,
  channelId: '',
  displayName: '',
  configured: false,
  connected: false,
  ready: false,
  reason: 'not_configured',
  baseUrl: '',
  model: '',
  models: [],
};

export function registerBrandChannelHandlers({ handle }: Registrar, needs: BrandChannelNeeds): void {
  const { brandChannel: channel, isSignedIn } = needs;
  // Worked out at each call, because the sign-in and the channel's model can change between two
  // requests.
  const status = () => channel?.brandChannelStatus(isSignedIn()) ?? NO_CHANNEL;
  handle('BRAND_CHANNEL_STATUS', status);
  // Connecting takes both a restricted brand and a channel; otherwise the request changes nothing
  // and returns the status. Only a literal true asks for a fresh key.
  handle('BRAND_CHANNEL_CONNECT', ({ refreshKey }) =>
    getRestrictedBrand() && channel
      ? connectBrandChannelAndApply({ ...needs, brandChannel: channel }, refreshKey === true)
      : status(),
  );
  handle('BRAND_CHANNEL_TEST', () => channel?.testBrandChannel() ?? { ok: false });
  handle('BRAND_CHANNEL_MODELS', async () => {
    if (!channel) return { ok: false, models: [] };
    const models = await channel.listBrandChannelModels();
    // Whatever the listing changed about the channel is carried into the settings before the
    // answer goes out. If nothing differs, this ends after the comparison.
    await applyIfChanged({ ...needs, brandChannel: channel }, 'brand-channel-models');
    return models;
  });
  handle('BRAND_CHANNEL_SET_MODEL', async (payload) => {
    validatePayload(payload, 'BRAND_CHANNEL_SET_MODEL', { model: 'string' });
    const chosen = channel?.setBrandChannelModel(payload.model);
    // No channel and an unknown model end alike: not ok, the current status, and settings left as
    // they were.
    if (!channel || !chosen) return { ok: false, status: status() };
    await applyIfChanged({ ...needs, brandChannel: channel }, 'brand-channel-model');
    return { ok: true, status: status() };
  });
}

type ChannelNeeds = BrandChannelNeeds & { readonly brandChannel: BrandChannel };

/** Also after a sign-in. */
export async function connectBrandChannelAndApply(
  needs: ChannelNeeds,
  refreshKey = false,
): Promise<BrandChannelStatus> {
  const { appConfig, brandChannel, log } = needs;
  // Set before connecting, so the account already has it while the connection is being made. A
  // reconnection runs this whole function again, with a fresh key.
  brandChannel.setBrandChannelReconnector(() => connectBrandChannelAndApply(needs, true));
  // Must be read before the settings are applied below, since that step writes the channel's model
  // over the default profile.
  const preferredModel = brandChannel.savedBrandChannelModel(appConfig);
  const status = await brandChannel.connectBrandChannel({ refreshKey, ...(preferredModel && { preferredModel }) });
  const { reason, ready, model, detail } = status;
  log.info('brand-channel', '品牌通道连接', { reason, ready, model, detail });
  // Runs whatever the status says; whether there is anything to save is decided by comparing the
  // settings.
  await applyIfChanged(needs, 'brand-channel-connect');
  return status;
}

/**
 * Comparing, writing and telling form one step in the queue. Two requests running through each
 * other could otherwise take their "before" from half-applied settings and miss a change or report
 * it twice.
 */
const applyIfChanged = (needs: ChannelNeeds, reason: string): Promise<void> =>
  needs.oneAtATime(async () => {
    const { appConfig, applyModelRuntimeChange, brandChannel, log, writeUserConfigOverrides } = needs;
    // Taken as a string first, because the next call changes the same settings object in place.
    const before = profileFingerprint(appConfig);
    brandChannel.applyBrandChannelToConfig(appConfig);
    if (profileFingerprint(appConfig) === before) return;
    try {
      // Saving comes before telling, but its failure is only logged: the new settings are already
      // in memory and the agents should still get them.
      writeUserConfigOverrides();
    } catch (error) {
      log.warn('brand-channel', '品牌通道配置落盘失败（运行时已生效）', { detail: messageOf(error) });
    }
    try {
      // A failure here is logged too, so the caller still receives its status or model list.
      await applyModelRuntimeChange(reason, { force: true, throwOnImFailure: false });
    } catch (error) {
      log.warn('brand-channel', '品牌通道热更新失败', { detail: messageOf(error) });
    }
  });

/**
 * Covers what the channel may change: the default profile, the role overrides and the stored keys.
 * Changes elsewhere, such as in another profile, go unnoticed. The order of keys in an object
 * doesn't matter. The string contains the stored keys, so keep it out of the log.
 */
const profileFingerprint = ({ brain, workerApiKeys }: AppConfig): string =>
  canonicalJson([brain?.profiles?.default, brain?.roleOverrides, workerApiKeys]);
