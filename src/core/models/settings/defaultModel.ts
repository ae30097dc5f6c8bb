// The default model: what everybody talks to who has no other. Provider, model, key and address change together, so that
// no key ever goes to another provider's address.

import { CodedError } from '../../../base/codedError.ts';
import { text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { Sent } from '../../../bridge/requests/index.ts';
import { codingPlanBaseUrlFor, isSameEndpoint } from '../catalog/addresses.ts';
import { resolveModelSelection } from '../catalog/modelIds.ts';
import { type CredentialSource, keyRefusal, resolveProviderCredential, wantedAddress } from './credentials.ts';
import { addressProblem } from './enteredValues.ts';
import { type ApplyModelRuntimeChange, changeSettings, type SavedSettings } from './modelChange.ts';
import { defaultModelRef, readModelSettings } from './modelSettings.ts';
import { brainWith } from './patch.ts';
import { refuseUnnamable } from './providerSave.ts';

export interface DefaultModelNeeds extends SavedSettings, CredentialSource {
  readonly applyModelRuntimeChange: ApplyModelRuntimeChange;
}

/**
 * Every refusal comes before the one changeSettings call, so a refused request leaves the saved
 * settings as they were. The running side follows last.
 */
export async function setDefaultModel(needs: DefaultModelNeeds, request: Sent<'MODELS_SET_DEFAULT'>) {
  const { appConfig, modelRegistry } = needs;
  const current = defaultModelRef(appConfig);
  const { provider, model } = resolveModelSelection(request.model, request.provider, current.provider);
  if (!model) throw new CodedError('MODEL_REQUIRED', t('模型 ID 不能为空'));
  if (!provider) throw new CodedError('PROVIDER_REQUIRED', t('请先选择模型服务商'));
  refuseUnnamable(provider);

  const credential = resolveProviderCredential({ appConfig, modelRegistry }, provider);
  const address = wantedAddress({ appConfig, modelRegistry }, credential, request.baseUrl);
  const problem =
    typeof request.baseUrl === 'string' ? (address ? addressProblem(address) : t('请填写接口地址')) : undefined;
  if (problem) throw new CodedError('ADDRESS_UNUSABLE', problem);
  // Must stand before the saving, or a key could be stored beside the address of a server that it
  // doesn't belong to.
  const refusal = keyRefusal(credential, address);
  if (refusal) throw new CodedError('KEY_OF_ANOTHER_SERVER', refusal);
  const { apiKey } = credential;
  // An address found for this provider and key goes before the wanted one. From here on baseUrl is
  // what counts, so that brain and workerBaseUrls get the same value.
  const baseUrl = codingPlanBaseUrlFor(provider, apiKey, address) ?? address;
  // Only an explicit true marks an automatic choice; a request without auto counts as the user's
  // own.
  const modelChosenByUser = request.auto !== true;
  const { activeChannel = '', baseUrls } = readModelSettings(appConfig);
  // The slot that the active channel filled has another endpoint now.
  const isReplaced = provider === 'custom' && !isSameEndpoint(baseUrls.get(activeChannel), baseUrl);
  changeSettings(needs, {
    ...(isReplaced && { activeCustomLlm: undefined }),
    brain: brainWith(appConfig, { provider, model, apiKey, baseUrl, modelChosenByUser }),
    globalModel: model,
    workerModels: { ...appConfig.workerModels, [provider]: model },
    ...(text(request.baseUrl).trim() && { workerBaseUrls: { ...appConfig.workerBaseUrls, [provider]: baseUrl } }),
  });
  // If this fails, the choice is already saved and stays so. applyCustomLlmDefault counts on that
  // when it decides whether to put the old slot back.
  await alignRuntime(needs, 'set-default-model');
  return { ok: true as const, provider, model };
}

/** Writes the saved choice wherever models are run, whatever stands there. */
export async function alignRuntime(
  { applyModelRuntimeChange }: Pick<DefaultModelNeeds, 'applyModelRuntimeChange'>,
  reason = 'align-runtime',
): Promise<{ readonly ok: true }> {
  await applyModelRuntimeChange(reason, { force: true });
  return { ok: true };
}
