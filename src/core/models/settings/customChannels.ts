// The user's own channels: OpenAI-compatible endpoints, each with a name, an address, a model and a key, that people add,
// change and remove. A channel's key goes to its own server only.

import { CodedError } from '../../../base/codedError.ts';
import { messageOf } from '../../../base/errors/messageOf.ts';
import { record, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { OneAtATime } from '../../../base/workQueue.ts';
import type { Registrar } from '../../../bridge/handlers.ts';
import type { Gets, Sent } from '../../../bridge/requests/index.ts';
import type { AppConfig } from '../../accounts/appConfig.ts';
import { FREE_RELAY_MODEL, resolveRelayBaseUrl } from '../../accounts/cloudAddresses.ts';
import { writeChannelOfAgent } from '../agentHome/channelEntry.ts';
import { isLanOrLocalBaseUrl } from '../catalog/addresses.ts';
import { isCustomLlmId, PLATFORM_CHANNEL_PROVIDER } from '../catalog/providers.ts';
import { keyRefusal, resolveProviderCredential } from './credentials.ts';
import { type ChannelFields, channelStores, storesWithoutChannel } from './customSlot.ts';
import { applyCustomLlmDefault, type DefaultChannelNeeds, noSuchChannel } from './defaultChannel.ts';
import { setDefaultModel } from './defaultModel.ts';
import { addressProblem, enteredKeyIn, keyProblem } from './enteredValues.ts';
import { changeSettings } from './modelChange.ts';
import { defaultModelRef, readModelSettings } from './modelSettings.ts';
import { brainWith } from './patch.ts';
import { saveProviderConfig } from './providerSave.ts';

/**
 * Counted in UTF-16 units, as `slice` does, so an emoji usually takes two.
 */
const MAX_NAME = 40;

/** Call it once. */
export function registerCustomLlmHandlers(
  { handle }: Registrar,
  needs: DefaultChannelNeeds & { readonly oneAtATime: OneAtATime },
): void {
  const { log, oneAtATime } = needs;
  // Runs before the handlers are there, so no request meets the old form. A failure is just
  // logged, and the channels can still be used.
  try {
    const id = migrateLegacyCustomLlm(needs);
    if (id) log.info('models', '原来的自定义通道已迁成第一个自定义 LLM 通道', { id });
  } catch (error) {
    log.warn('models', '自定义通道迁移失败（下次启动再试）', { error: messageOf(error) });
  }
  // Saving and removing share one queue. Both read the settings, wait for the agent and write
  // again, so two at once could overwrite each other's choice of a default.
  handle('CUSTOM_LLM_SAVE', (payload) => oneAtATime(() => saveCustomLlm(needs, payload)));
  handle('CUSTOM_LLM_REMOVE', ({ id }) => oneAtATime(() => removeCustomLlm(needs, text(id).trim())));
}

/**
 * Creates a channel or changes parts of one. A new channel needs a name, an address and a model;
 * for a known one, fields that weren't sent stay as they are.
 */
export async function saveCustomLlm(
  needs: DefaultChannelNeeds,
  payload: Sent<'CUSTOM_LLM_SAVE'>,
): Promise<Gets<'CUSTOM_LLM_SAVE'>> {
  const { appConfig } = needs;
  const id = text(payload.id).trim();
  if (!isCustomLlmId(id)) throw new CodedError('CHANNEL_ID_INVALID', t('自定义通道标识不合法'));
  const isNew = !readModelSettings(appConfig).channels.has(id);
  // The cut may split a surrogate pair: after 39 letters, an emoji would leave half of itself as
  // the 40th unit. `toWellFormed` replaces such a half with U+FFFD.
  const name = text(payload.name).trim().slice(0, MAX_NAME).toWellFormed();
  const entered = enteredFields(payload);
  const problem = (isNew && whatIsMissing(name, entered)) || problemOf(needs, id, entered);
  if (problem) throw new CodedError('CHANNEL_UNUSABLE', problem);

  const { customLlmChannels: channels } = appConfig;
  // An empty name leaves the old one, and other fields of the channel's record are kept. A new
  // channel starts with an empty key, which an entered one then replaces.
  changeSettings(needs, {
    customLlmChannels: { ...channels, [id]: { ...record(channels?.[id]), ...(name && { name }) } },
    ...channelStores(appConfig, id, { ...(isNew && { apiKey: '' }), ...entered }),
  });
  // An empty key is passed on too, as it means that the key was removed; just a field that wasn't
  // sent is left out.
  if (entered.apiKey !== undefined) needs.modelRegistry?.setApiKey(id, entered.apiKey);

  // Counts the fields that were sent, not their values. `{ id, name: 'HQ' }` gives false, while an
  // emptied key or a new model alone gives true.
  const hasNewCredentials = Object.keys(entered).length > 0;
  if (hasNewCredentials) tellAgent(needs, id);
  // The default channel's values are also held in the shared `custom` slot, so a change to them
  // has to be applied there again, even if nobody asked for a new default.
  if (payload.setDefault === true || (hasNewCredentials && isDefaultChannel(appConfig, id))) {
    await applyCustomLlmDefault(needs, id);
  } else {
    await updateRunning(needs, 'custom-llm-save', hasNewCredentials);
  }
  return { ok: true, id };
}

/**
 * Keeps "not sent" apart from "emptied": a missing field gets no entry, while an emptied one is
 * kept as an empty string and can be checked or stored.
 */
const enteredFields = ({ apiKey, baseUrl, model }: Sent<'CUSTOM_LLM_SAVE'>): ChannelFields => ({
  ...(apiKey !== undefined && { apiKey: enteredKeyIn(apiKey) }),
  ...(baseUrl !== undefined && { baseUrl: text(baseUrl).trim() }),
  ...(model !== undefined && { model: text(model).trim() }),
});

function whatIsMissing(name: string, { baseUrl, model }: ChannelFields): string | undefined {
  if (!name) return t('请填写名称');
  if (!baseUrl) return t('请填写接口地址');
  return model ? undefined : t('请填写模型 ID');
}

/**
 * Checks just what was sent, so renaming a channel isn't held up by its stored fields.
 */
function problemOf(needs: DefaultChannelNeeds, id: string, entered: ChannelFields): string | undefined {
  const { apiKey, baseUrl, model } = entered;
  if (model === '') return t('请填写模型 ID');
  if (apiKey !== undefined && keyProblem(apiKey)) return keyProblem(apiKey);
  if (baseUrl === undefined) return undefined;
  if (needs.isOfflineEdition() && !isLanOrLocalBaseUrl(baseUrl)) {
    return t('离线版要求 baseUrl 必须是局域网/本机地址，收到："{p0}"', { p0: baseUrl });
  }
  // If the key field came along, the stored key is about to be replaced and can't follow to the
  // new address. Otherwise the stored key must be allowed to go there.
  const refusal = apiKey === undefined ? keyRefusal(resolveProviderCredential(needs, id), baseUrl) : undefined;
  return addressProblem(baseUrl) ?? refusal;
}

/**
 * Both halves are needed: an endpoint saved directly also has the provider `custom`, but then no
 * channel is the active one.
 */
const isDefaultChannel = (appConfig: AppConfig, id: string) =>
  defaultModelRef(appConfig).provider === 'custom' && readModelSettings(appConfig).activeChannel === id;

const updateRunning = ({ applyModelRuntimeChange }: DefaultChannelNeeds, reason: string, force: boolean) =>
  applyModelRuntimeChange(reason, { force, syncInboundConfig: false, restartImGateway: false });

/** A combination of models may use the channel beside the default one. Without it, such a combination goes on. */
function tellAgent(needs: DefaultChannelNeeds, id: string): void {
  // Reads the settings as they are now, so it has to be called after they have changed. For a
  // channel that is gone, `undefined` is passed on in place of its key and address.
  const { apiKey, baseUrl } = resolveProviderCredential(needs, id);
  const isThere = readModelSettings(needs.appConfig).channels.has(id);
  try {
    writeChannelOfAgent(needs.agentHome(), id, isThere ? { apiKey, baseUrl } : undefined);
  } catch (error) {
    needs.log.warn('models', '自定义通道未能写入智能体配置', { id, error: messageOf(error) });
  }
}

/** When it was the default, another channel takes its place, or else the platform's own models do. */
export async function removeCustomLlm(needs: DefaultChannelNeeds, id: string): Promise<Gets<'CUSTOM_LLM_REMOVE'>> {
  const { appConfig } = needs;
  const { activeChannel, channels } = readModelSettings(appConfig);
  if (!isCustomLlmId(id) || !channels.has(id)) throw noSuchChannel();
  // Asked before the settings change, because the change takes away the mark that the answer
  // depends on.
  const wasDefault = isDefaultChannel(appConfig, id);
  const { [id]: _, ...others } = appConfig.customLlmChannels ?? {};
  // Roles that were tied to this channel lose their override; the others keep theirs.
  const roles = Object.entries(appConfig.brain?.roleOverrides ?? {}).filter(([, profile]) => profile !== id);
  changeSettings(needs, {
    customLlmChannels: others,
    ...storesWithoutChannel(appConfig, id),
    ...(activeChannel === id && { activeCustomLlm: undefined }),
    ...(appConfig.brain && { brain: { ...appConfig.brain, roleOverrides: Object.fromEntries(roles) } }),
  });
  needs.modelRegistry?.setApiKey(id, '');
  tellAgent(needs, id);

  // The default stays as it is. The shared slot is emptied just when no channel is left and the
  // default doesn't use the slot, as it might still serve an endpoint that is no channel.
  if (!wasDefault) {
    const isSlotInUse = defaultModelRef(appConfig).provider === 'custom';
    if (Object.keys(others).length === 0 && !isSlotInUse) await clearCustomSlot(needs);
    await updateRunning(needs, 'custom-llm-remove', true);
    return { ok: true };
  }
  // Tries the remaining channels in their stored order. One that can't become the default, for
  // instance for want of a key, throws and is passed over.
  for (const next of Object.keys(others)) {
    try {
      await applyCustomLlmDefault(needs, next);
      return { ok: true, defaultProvider: next };
    } catch {
      // The next one may do.
    }
  }
  // Reached when no channel could take over. The slot still holds the removed channel's key, so it
  // is emptied before the platform becomes the default.
  await clearCustomSlot(needs);
  await usePlatform(needs);
  return { ok: true, defaultProvider: PLATFORM_CHANNEL_PROVIDER };
}

/** Whoever signs in to a gateway has no key there. */
async function clearCustomSlot(needs: DefaultChannelNeeds): Promise<void> {
  const { appConfig, gatewaySignIn } = needs;
  // With a gateway sign-in, saving an empty key and address is skipped, but the slot's stored
  // values are still taken out below.
  if (!gatewaySignIn?.isOAuthManaged('custom')) {
    await saveProviderConfig(needs, { provider: 'custom', apiKey: '', baseUrl: '' });
  }
  changeSettings(needs, storesWithoutChannel(appConfig, 'custom'));
}

async function usePlatform(needs: DefaultChannelNeeds): Promise<void> {
  const { appConfig, applyModelRuntimeChange, log } = needs;
  const provider = PLATFORM_CHANNEL_PROVIDER;
  // Prefers the model last stored for the platform to the free one.
  const model = readModelSettings(appConfig).models.get(provider) ?? FREE_RELAY_MODEL;
  try {
    await setDefaultModel(needs, { provider, model, auto: true });
  } catch (error) {
    // The removal is already stored, so the default mustn't go on pointing at a channel that is
    // gone. The profile is written directly instead; if the runtime change after it fails too,
    // that error reaches the caller.
    log.warn('models', '删除默认通道后切回平台通道失败，改为直接写入', { error: messageOf(error) });
    const { apiKey } = resolveProviderCredential(needs, provider);
    const platform = { provider, model, apiKey, baseUrl: resolveRelayBaseUrl(), modelChosenByUser: false };
    changeSettings(needs, { brain: brainWith(appConfig, platform) });
    await applyModelRuntimeChange('custom-llm-remove', {
      force: true,
      restartImGateway: false,
      throwOnImFailure: false,
    });
  }
}

/** The one endpoint from the time before there were channels becomes the first of them. */
export function migrateLegacyCustomLlm(needs: DefaultChannelNeeds): string | undefined {
  const { appConfig, gatewaySignIn } = needs;
  const { channels, models } = readModelSettings(appConfig);
  // One channel is enough to skip the move, so a later start doesn't make a second copy. An
  // endpoint without key and address is skipped as well.
  if (channels.size > 0) return undefined;
  const { apiKey, baseUrl } = resolveProviderCredential(needs, 'custom');
  if (!apiKey && !baseUrl) return undefined;
  const standard = defaultModelRef(appConfig);
  const isDefault = standard.provider === 'custom';
  // Four random bytes make eight lower-case hex digits: 01 23 ab cd becomes `custom:0123abcd`.
  const id = `custom:${Buffer.from(crypto.getRandomValues(new Uint8Array(4))).toString('hex')}`;
  // What a gateway sign-in provides isn't copied as the channel's own key; the channel then starts
  // without one.
  const key = gatewaySignIn?.isOAuthManaged('custom') ? '' : apiKey;
  const model = models.get('custom') ?? (isDefault ? standard.model : '');
  // The channel, its stored values and the mark of the active channel are written in one change.
  // Without that mark, `isDefaultChannel` would say no, and a later change of the channel wouldn't
  // reach the default.
  changeSettings(needs, {
    customLlmChannels: { [id]: { name: t('自定义通道') } },
    ...channelStores(appConfig, id, { apiKey: key, baseUrl, model }),
    ...(isDefault && { activeCustomLlm: id }),
  });
  needs.modelRegistry?.setApiKey(id, key);
  tellAgent(needs, id);
  return id;
}
