// The default model: what everybody talks to who has no other. Provider, model, key and address change together, so that
// no key ever goes to another provider's address.

import { CodedError } from '../../../base/codedError.ts';
import { t } from '../../../base/texts/translate.ts';
import { resolveDefaultBaseUrl } from '../catalog/addresses.ts';
import { resolveModelSelection } from '../catalog/modelIds.ts';
import { type CredentialSource, resolveProviderCredential } from './credentials.ts';
import { type ApplyModelRuntimeChange, changeSettings, type SavedSettings } from './modelChange.ts';
import { DEFAULT_PROFILE, filled, readModelSettings } from './modelSettings.ts';
import { brainWith } from './patch.ts';
import { refuseUnnamable } from './providerSave.ts';

export interface DefaultModelNeeds extends SavedSettings, CredentialSource {
  readonly applyModelRuntimeChange: ApplyModelRuntimeChange;
}

export interface DefaultModelRequest {
  /** Absent: the model id names it, else it stays. */
  readonly provider?: unknown;
  readonly model?: unknown;
  readonly baseUrl?: unknown;
  /** Nobody picked this model by hand. */
  readonly auto?: unknown;
}

export async function setDefaultModel(needs: DefaultModelNeeds, request: DefaultModelRequest) {
  const { appConfig, modelRegistry } = needs;
  const { profiles, baseUrls } = readModelSettings(appConfig);
  const current = profiles.get(DEFAULT_PROFILE);
  const { provider, model } = resolveModelSelection(request.model, request.provider, current?.provider);
  if (!model) throw new CodedError('MODEL_REQUIRED', t('模型 ID 不能为空'));
  if (!provider) throw new CodedError('PROVIDER_REQUIRED', t('请先选择模型服务商'));
  refuseUnnamable(provider);

  const provChanged = provider !== current?.provider;
  const credential = resolveProviderCredential({ appConfig, modelRegistry }, provider);
  const given = filled(request.baseUrl);
  const baseUrl =
    resolveDefaultBaseUrl({
      payloadBaseUrl: given,
      savedProviderBase: baseUrls.get(provider),
      current: provChanged ? undefined : current?.baseUrl,
      provChanged,
    }) || credential.baseUrl;
  const { apiKey } = credential;
  const modelChosenByUser = request.auto !== true;
  changeSettings(needs, {
    brain: brainWith(appConfig, { provider, model, apiKey, baseUrl, modelChosenByUser }),
    globalModel: model,
    workerModels: { ...appConfig.workerModels, [provider]: model },
    ...(given && { workerBaseUrls: { ...appConfig.workerBaseUrls, [provider]: baseUrl } }),
  });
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
