// Brain profiles, and which employee talks with which. A profile's key goes only where it belongs.

import { CodedError } from '../../../base/codedError.ts';
import { isRecord, list, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { Gets, Sent } from '../../../bridge/requests/index.ts';
import type { BrainProfileUpdates } from '../../../bridge/requests/models.ts';
import {
  type CredentialSource,
  keyRefusal,
  type ProviderCredential,
  resolveProviderCredential,
} from './credentials.ts';
import { addressProblem, enteredKeyIn, keyProblem } from './enteredValues.ts';
import { changeSettings } from './modelChange.ts';
import { DEFAULT_PROFILE, readModelSettings } from './modelSettings.ts';
import { applyConfigPatch } from './patch.ts';
import { type ProviderSaveNeeds, refusePublic, refuseUnnamable } from './providerSave.ts';

export interface ProfileNeeds extends CredentialSource, Omit<ProviderSaveNeeds, 'modelRegistry'> {}

/**
 * A role id becomes a property name in `roleOverrides`, where these names could reach an object's
 * prototype instead of a plain entry.
 */
const UNSAFE_IDS: readonly unknown[] = ['__proto__', 'constructor', 'prototype'];
const textFields = ['provider', 'model', 'apiKey', 'baseUrl'] as const;

const invalid = (message: string) => new CodedError('INVALID_PAYLOAD', message);
/**
 * The id comes from the request and may be of any length, so the message quotes at most 100
 * characters.
 */
const noSuchProfile = (id: unknown) =>
  new CodedError('PROFILE_UNKNOWN', t('大脑配置不存在: {p0}', { p0: text(id).slice(0, 100) }));

/**
 * The checks come first, then the save, then the running parts. A refused or failed save changes
 * nothing, but when the runtime change fails, the request fails with the new profile already
 * saved.
 */
export async function updateBrainProfile(
  needs: ProfileNeeds,
  payload: Sent<'BRAIN_PROFILE_UPDATE'>,
): Promise<Gets<'BRAIN_PROFILE_UPDATE'>> {
  const { appConfig, applyModelRuntimeChange, isOfflineEdition } = needs;
  const { profileId } = payload;
  if (typeof profileId !== 'string' || !readModelSettings(appConfig).profiles.has(profileId)) {
    throw noSuchProfile(profileId);
  }
  const updates = normalizeBrainProfileInput(payload.updates);
  // The endpoint's fields come last, yet a given key or address wins, because `endpointFor` hands
  // it back unchanged.
  const changes = { ...updates, ...endpointFor(needs, profileId, updates) };
  if (isOfflineEdition() && (changes.provider || changes.baseUrl)) {
    // Laying the changes over the stored fields gives the profile as it would be after the save,
    // so a new address alone is judged together with the stored provider and key.
    const {
      apiKey = '',
      baseUrl,
      provider = '',
    } = { ...readModelSettings(appConfig).profiles.get(profileId), ...changes };
    refusePublic({ provider, apiKey, baseUrl: baseUrl ?? '' });
  }
  // The engines aren't told here; bringing the saved profile to whatever runs is left to
  // `applyModelRuntimeChange` below.
  await applyConfigPatch(
    { ...needs, broadcastEngines: false },
    { brain: { profileId, ...changes, ...(updates.model !== undefined && { modelChosenByUser: true }) } },
  );
  const isUsual = profileId === DEFAULT_PROFILE;
  // Forced, because a new key or temperature leaves the model's name the same. Profiles other than
  // the default one touch neither the agent's main model nor the gateway.
  await applyModelRuntimeChange('brain-update', {
    force: true,
    syncInboundConfig: isUsual,
    restartImGateway: isUsual,
  });
  // A copy, so that deleting the secrets below doesn't delete them from the settings.
  const saved = { ...appConfig.brain?.profiles?.[profileId] };
  // Must be worked out before the secrets are deleted. A cleared key is an empty text and counts
  // as none.
  const [hasApiKey, hasApiSecret] = [saved.apiKey || saved.api_key, saved.apiSecret].map(Boolean);
  for (const secret of ['apiKey', 'api_key', 'apiSecret']) delete saved[secret];
  return {
    ...saved,
    __hasApiKey: hasApiKey === true,
    __hasApiSecret: hasApiSecret === true,
  } as Gets<'BRAIN_PROFILE_UPDATE'>;
}

/** Another provider comes with its own key and address, unless others are given. */
function endpointFor(
  needs: ProfileNeeds,
  profileId: string,
  { apiKey, baseUrl, provider }: BrainProfileUpdates,
): BrainProfileUpdates {
  const profile = readModelSettings(needs.appConfig).profiles.get(profileId);
  // Stored providers are read in lower case, so `OpenAI` sent for a profile with `openai` isn't
  // another provider and brings no new key or address.
  const isOther = provider !== undefined && provider.toLowerCase() !== profile?.provider;
  const known = resolveProviderCredential(needs, (isOther ? provider : profile?.provider) ?? '');
  // While the provider stays the same, the profile's own key and address go before those known for
  // the provider.
  const stored: ProviderCredential = isOther
    ? known
    : { ...known, apiKey: profile?.apiKey ?? known.apiKey, baseUrl: profile?.baseUrl ?? known.baseUrl };
  // A new address without a key would send the stored key there, so the two must fit. Whoever
  // enters a key along with the address has chosen both, and nothing is compared.
  const refusal = apiKey === undefined && baseUrl ? keyRefusal(stored, baseUrl) : undefined;
  if (refusal) throw new CodedError('KEY_OF_ANOTHER_SERVER', refusal);
  return isOther ? { provider, apiKey: apiKey ?? stored.apiKey, baseUrl: baseUrl ?? stored.baseUrl } : {};
}

/**
 * Only the fields handled here come out, so a request can't set others, such as
 * `modelChosenByUser`. An absent field stays absent and thus unchanged; an empty key or address is
 * kept as a value, while a blank provider or model is refused.
 */
export function normalizeBrainProfileInput(given: unknown): BrainProfileUpdates {
  if (!isRecord(given)) throw invalid(t('模型配置格式无效'));
  // `null` is refused too: only `undefined` counts as absent.
  const wrong = textFields.find((field) => given[field] !== undefined && typeof given[field] !== 'string');
  if (wrong) throw invalid(t('模型配置字段必须为文本：{field}', { field: wrong }));
  const texts = Object.fromEntries(
    textFields.filter((field) => given[field] !== undefined).map((field) => [field, text(given[field]).trim()]),
  );
  if (texts.provider === '' || texts.model === '') throw invalid(t('请填写 Provider 和 Model'));
  if (texts.provider) refuseUnnamable(texts.provider);
  if (texts.apiKey) texts.apiKey = enteredKeyIn(texts.apiKey);
  const problem = (texts.baseUrl && addressProblem(texts.baseUrl)) || keyProblem(texts.apiKey ?? '');
  if (problem) throw invalid(problem);
  const { fallback, maxTokens, temperature } = given;
  // 0 and 2 themselves pass; `NaN` fails both comparisons and is refused.
  if (temperature !== undefined && !(typeof temperature === 'number' && temperature >= 0 && temperature <= 2)) {
    throw invalid(t('Temperature 必须是 0 到 2 之间的数字'));
  }
  // No text passes, not even `'100'`, so `Number` further down converts nothing and only satisfies
  // the types.
  if (maxTokens !== undefined && !(Number.isSafeInteger(maxTokens) && Number(maxTokens) >= 1)) {
    throw invalid(t('Max Tokens 必须是大于 0 的整数'));
  }
  const models = list(fallback).map((model) => text(model).trim());
  // One blank entry refuses the whole list, while an empty list passes and clears the substitutes.
  // What isn't a list at all needs its own check, as `models` alone wouldn't show it.
  if (fallback !== undefined && (!Array.isArray(fallback) || models.includes(''))) {
    throw invalid(t('备用模型列表格式无效'));
  }
  return {
    ...texts,
    ...(temperature !== undefined && { temperature }),
    ...(maxTokens !== undefined && { maxTokens: Number(maxTokens) }),
    ...(fallback !== undefined && { fallback: models }),
  };
}

/**
 * Gives a role its own profile or channel, or takes it away. It saves through `changeSettings`
 * directly, since no profile, key or global model changes.
 */
export async function setRoleBrain(
  needs: Pick<
    ProfileNeeds,
    'appConfig' | 'applyModelRuntimeChange' | 'assertChangeAllowed' | 'log' | 'writeUserConfigOverrides'
  >,
  { profileId, roleId }: Sent<'ROLE_SET_BRAIN_OVERRIDE'>,
): Promise<Gets<'ROLE_SET_BRAIN_OVERRIDE'>> {
  const { appConfig, applyModelRuntimeChange, log } = needs;
  if (typeof roleId !== 'string' || roleId === '') throw invalid(t('ROLE_SET_BRAIN_OVERRIDE 缺少 roleId'));
  if (UNSAFE_IDS.includes(roleId)) throw invalid(t('角色 ID 不合法'));
  const { channels, profiles } = readModelSettings(appConfig);
  // An absent, `null` or empty `profileId` means no choice of its own: the role's entry is
  // dropped.
  const chosen = profileId ? text(profileId) : null;
  if (chosen !== null && !profiles.has(chosen) && !channels.has(chosen)) throw noSuchProfile(profileId);
  // Builds a new object without the role instead of deleting from the stored one: after a failed
  // save, `changeSettings` puts back the old `brain`, which must still be intact.
  const { [roleId]: _, ...others } = appConfig.brain?.roleOverrides ?? {};
  changeSettings(needs, {
    brain: { ...appConfig.brain, roleOverrides: { ...others, ...(chosen !== null && { [roleId]: chosen }) } },
  });
  log.info('models', '角色大脑覆盖已更新', { roleId, profileId: chosen });
  // The main model stays the same, so neither the agent's settings nor the gateway need to follow;
  // without `force`, the change might pass for none.
  await applyModelRuntimeChange('role-brain-override', {
    force: true,
    syncInboundConfig: false,
    restartImGateway: false,
  });
  return { ok: true, roleId, profileId: chosen };
}
