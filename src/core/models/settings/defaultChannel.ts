// Makes one of the user's own channels the default: its key and address are copied into the "custom" slot, the only one that
// the agent knows. When that fails, the default before it holds.

import { CodedError } from '../../../base/codedError.ts';
import { messageOf } from '../../../base/errors/messageOf.ts';
import { t } from '../../../base/texts/translate.ts';
import type { Sent } from '../../../bridge/requests/index.ts';
import type { AppConfig } from '../../accounts/appConfig.ts';
import { isSameEndpoint } from '../catalog/addresses.ts';
import { isCustomLlmId } from '../catalog/providers.ts';
import { resolveProviderCredential } from './credentials.ts';
import { type CustomSlotSnapshot, channelStores, restoredCustomSlot, snapshotCustomDefaultSlot } from './customSlot.ts';
import { type DefaultModelNeeds, setDefaultModel } from './defaultModel.ts';
import { changeSettings } from './modelChange.ts';
import { DEFAULT_PROFILE, filled, readModelSettings } from './modelSettings.ts';
import { type ProviderSaveNeeds, saveProviderConfig } from './providerSave.ts';

export type DefaultChannelNeeds = DefaultModelNeeds & ProviderSaveNeeds;

/** A provider's model, or one of the user's own channels. */
export async function chooseDefaultModel(needs: DefaultChannelNeeds, request: Sent<'MODELS_SET_DEFAULT'>) {
  const { provider: id } = request;
  if (!isCustomLlmId(id)) return setDefaultModel(needs, request);
  const { appConfig } = needs;
  const saved = readModelSettings(appConfig).models.get(id);
  const model = filled(request.model) ?? saved ?? '';
  // Stored before the next call, because applyCustomLlmDefault takes no model and reads it from
  // the settings again.
  if (model !== saved) changeSettings(needs, channelStores(appConfig, id, { model }));
  await applyCustomLlmDefault(needs, id);
  return { ok: true as const, provider: id, model };
}

/**
 * Refuses an unknown or incomplete channel before anything is changed. After that it marks the
 * channel as active, fills the custom slot and makes it the default; if this fails before the new
 * default is stored, putBack restores what was there. The error reaches the caller either way.
 */
export async function applyCustomLlmDefault(needs: DefaultChannelNeeds, id: string): Promise<void> {
  const { appConfig, gatewaySignIn } = needs;
  const { activeChannel, baseUrls, channels, models } = readModelSettings(appConfig);
  if (!channels.has(id)) throw noSuchChannel();
  const name = channels.get(id) || id;
  const { apiKey } = resolveProviderCredential(needs, id);
  const [baseUrl, model] = [baseUrls.get(id), models.get(id)];
  if (!baseUrl || !model) {
    const message = t('「{name}」还缺接口地址或模型 ID，补全后再设为默认', { name });
    throw new CodedError('CHANNEL_INCOMPLETE', message);
  }
  // With a sign-in for the custom provider no API key is needed, and below only the address is
  // written to the slot.
  const isSignedIn = gatewaySignIn?.isOAuthManaged('custom') === true;
  if (!apiKey && !isSignedIn) {
    throw new CodedError('CHANNEL_WITHOUT_KEY', t('请先填写「{name}」的 API Key，再把它设为默认模型', { name }));
  }

  // Has to be taken before the slot is overwritten. The earlier active channel was read above for
  // the same reason.
  const slot = snapshotCustomDefaultSlot(appConfig);
  // Set before setDefaultModel runs, which clears activeCustomLlm when the active channel's
  // address isn't the one that it is given.
  appConfig.activeCustomLlm = id;
  try {
    if (isSignedIn) changeSettings(needs, channelStores(appConfig, 'custom', { baseUrl }));
    else await saveProviderConfig(needs, { provider: 'custom', apiKey, baseUrl });
    await setDefaultModel(needs, { provider: 'custom', model, baseUrl });
  } catch (error) {
    // What failed afterwards doesn't undo the choice.
    if (!isDefault(appConfig, model, baseUrl)) await putBack(needs, activeChannel, slot, isSignedIn);
    throw error;
  }
}

export const noSuchChannel = () => new CodedError('CHANNEL_UNKNOWN', t('这个自定义通道已经不存在'));

/**
 * The provider alone would prove nothing, since the default before may have been another channel
 * in the same slot. Model and address must match too.
 */
function isDefault(appConfig: AppConfig, model: string, baseUrl: string): boolean {
  const standard = readModelSettings(appConfig).profiles.get(DEFAULT_PROFILE);
  return standard?.provider === 'custom' && standard.model === model && isSameEndpoint(standard.baseUrl, baseUrl);
}

async function putBack(
  needs: DefaultChannelNeeds,
  activeCustomLlm: string | undefined,
  slot: CustomSlotSnapshot,
  isSignedIn: boolean,
): Promise<void> {
  const { appConfig, log } = needs;
  // Without an earlier active channel the entry is removed, not left naming the channel that
  // failed.
  if (activeCustomLlm) appConfig.activeCustomLlm = activeCustomLlm;
  else delete appConfig.activeCustomLlm;
  try {
    const { apiKey = '', baseUrl } = slot;
    // A slot that had no key is saved with an empty one, so that the failed channel's key doesn't
    // stay in use. An address is passed only if there was one.
    if (!isSignedIn) await saveProviderConfig(needs, { provider: 'custom', apiKey, ...(baseUrl && { baseUrl }) });
  } catch (error) {
    // Only logged, so that the settings below are put back even when this save fails.
    log.warn('models', '设默认失败后恢复默认槽的运行时同步未完成', { error: messageOf(error) });
  }
  try {
    // Comes after the save and works on the settings as they are by then: values that the snapshot
    // lacks are taken out of the stores, whatever the steps before left there.
    changeSettings(needs, restoredCustomSlot(appConfig, slot));
  } catch (error) {
    // The first error is the one to tell.
    log.warn('models', '设默认失败后恢复默认槽未能保存', { error: messageOf(error) });
  }
}
