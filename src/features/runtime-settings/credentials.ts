// Keys, addresses and the model in use, set through the runtime's service for whoever works with the service itself. The
// application's own settings follow, by the same steps as on the settings page.

import { CodedError } from '../../base/codedError.ts';
import { present, record, text } from '../../base/loose.ts';
import type { OneAtATime } from '../../base/workQueue.ts';
import type { Registrar } from '../../bridge/handlers.ts';
import { validatePayload } from '../../bridge/payloadChecks.ts';
import { rateLimit } from '../../bridge/rateLimit.ts';
import type { RuntimeCredentials } from '../../bridge/requests/models.ts';
import { isCustomLlmId } from '../../core/models/catalog/providers.ts';
import { keyRefusal, resolveProviderCredential } from '../../core/models/settings/credentials.ts';
import { saveCustomLlm } from '../../core/models/settings/customChannels.ts';
import type { ChannelFields } from '../../core/models/settings/customSlot.ts';
import {
  chooseDefaultModel,
  type DefaultChannelNeeds,
  noSuchChannel,
} from '../../core/models/settings/defaultChannel.ts';
import { alignRuntime } from '../../core/models/settings/defaultModel.ts';
import { addressProblem, keyProblem } from '../../core/models/settings/enteredValues.ts';
import { changeSettings } from '../../core/models/settings/modelChange.ts';
import { defaultModelRef, readModelSettings } from '../../core/models/settings/modelSettings.ts';
import { brainWith } from '../../core/models/settings/patch.ts';
import {
  refuseManaged,
  refusePublic,
  refuseUnnamable,
  saveProviderConfig,
} from '../../core/models/settings/providerSave.ts';
import type { CommandNeeds } from './register.ts';

export interface CredentialCommandNeeds extends CommandNeeds {
  readonly mainModel: DefaultChannelNeeds & { readonly oneAtATime: OneAtATime };
}

const SOURCE = 'yelvo-api';

export function registerCredentials({ handle }: Registrar, { door, log, mainModel }: CredentialCommandNeeds): void {
  const { appConfig, applyModelRuntimeChange, oneAtATime } = mainModel;
  const pathOf = (provider: string) => `/v1/models/providers/${encodeURIComponent(provider)}/credentials`;

  handle('YELVO_API_MODEL_CREDENTIALS_SET', async (payload) => {
    const { client, provider } = enter('YELVO_API_MODEL_CREDENTIALS_SET', payload, 'model-credentials-set');
    const [apiKey, baseUrl, model] = [payload.apiKey, payload.baseUrl, payload.model].map(textOrNothing);
    const given = present({ apiKey, baseUrl, model });
    log.audit(SOURCE, '写 provider 凭据', { provider, fields: Object.keys(given) });
    return oneAtATime(async () => {
      if (isCustomLlmId(provider)) return saveOwnChannel(provider, given);
      const stored = resolveProviderCredential(mainModel, provider);
      // A stored key stays with its own server.
      const refusal = apiKey === undefined && baseUrl ? keyRefusal(stored, baseUrl) : undefined;
      const problem = keyProblem(apiKey ?? '') ?? (baseUrl && addressProblem(baseUrl)) ?? refusal;
      if (problem) throw new CodedError('ENTRY_UNUSABLE', problem);

      assertAllowed(provider, given);
      const answer = await client.post(pathOf(provider), given);
      const { model: current, provider: active } = defaultModelRef(appConfig);
      const hasNewAddress = apiKey === undefined && baseUrl !== undefined;
      if (apiKey !== undefined) await saveProviderConfig(mainModel, { provider, apiKey, ...present({ baseUrl }) });
      if (active === provider && (model || hasNewAddress)) {
        await chooseDefaultModel(mainModel, { provider, model: model || current, ...present({ baseUrl }) });
      } else if (hasNewAddress) {
        await keepAddress(provider, baseUrl);
      }
      return credentialsIn(answer);
    });
  });

  handle('YELVO_API_MODEL_CREDENTIALS_DELETE', async (payload) => {
    const { client, provider } = enter('YELVO_API_MODEL_CREDENTIALS_DELETE', payload, 'model-credentials-delete');
    log.audit(SOURCE, '删 provider 凭据', { provider });
    return oneAtATime(async () => {
      if (isCustomLlmId(provider)) return saveOwnChannel(provider, { apiKey: '' });
      assertAllowed(provider, { apiKey: '' });
      const answer = await client.delete(pathOf(provider));
      await saveProviderConfig(mainModel, { provider, apiKey: '' });
      return credentialsIn(answer);
    });
  });

  handle('YELVO_API_MODEL_ACTIVE_SET', async (payload) => {
    rateLimit('YELVO_API_MODEL_ACTIVE_SET', 30);
    validatePayload(payload, 'YELVO_API_MODEL_ACTIVE_SET', { name: 'string' });
    door.ensureAuth();
    const client = door.ensureReady('model-active-set');
    const { name } = payload;
    const [provider, baseUrl] = [payload.provider, payload.baseUrl].map(textOrNothing);
    const where = present({ provider, baseUrl });
    log.audit(SOURCE, '设 active model', { name, provider });
    return oneAtATime(async () => {
      const answer = record(await client.post('/v1/models/active', { name, ...where }));
      try {
        // The agent calls most providers "custom": when none is named, the application knows better which one is in use.
        const chosen = await chooseDefaultModel(mainModel, { model: name, ...where });
        return { name: chosen.model, provider: chosen.provider, baseUrl: text(answer.baseUrl) };
      } catch (error) {
        await alignRuntime(mainModel); // back to the model that the application goes on with
        throw error;
      }
    });
  });

  function enter(label: string, payload: { readonly provider?: unknown }, command: string) {
    rateLimit(label, 30);
    validatePayload(payload, label, { provider: 'string' });
    door.ensureAuth();
    const provider = payload.provider.trim().toLowerCase();
    refuseUnnamable(provider);
    return { client: door.ensureReady(command), provider };
  }

  /** The one in use also stands elsewhere in the agent's settings: only its own steps bring a change to both places. */
  async function saveOwnChannel(id: string, fields: ChannelFields): Promise<RuntimeCredentials> {
    if (!readModelSettings(appConfig).channels.has(id)) throw noSuchChannel();
    await saveCustomLlm(mainModel, { id, ...fields });
    const { apiKey, baseUrl } = resolveProviderCredential(mainModel, id);
    return { id, apiKeySet: apiKey !== '', baseUrl };
  }

  /** What the application's own settings refuse must not reach the agent's either. */
  function assertAllowed(provider: string, { apiKey, baseUrl, model }: ChannelFields): void {
    if (apiKey !== undefined) refuseManaged(mainModel, provider);
    if (mainModel.isOfflineEdition() && (apiKey || baseUrl)) refusePublic({ provider, apiKey: apiKey ?? '', baseUrl });
    const { brain, workerApiKeys, workerBaseUrls } = appConfig;
    const isActive = defaultModelRef(appConfig).provider === provider;
    mainModel.assertChangeAllowed?.({
      workerApiKeys: { ...workerApiKeys, ...(apiKey !== undefined && { [provider]: apiKey }) },
      workerBaseUrls: { ...workerBaseUrls, ...(baseUrl !== undefined && { [provider]: baseUrl }) },
      brain: isActive ? brainWith(appConfig, present({ apiKey, baseUrl, model })) : brain,
    });
  }

  async function keepAddress(provider: string, baseUrl: string): Promise<void> {
    changeSettings(mainModel, { workerBaseUrls: { ...appConfig.workerBaseUrls, [provider]: baseUrl } });
    await applyModelRuntimeChange('yelvo-model-credentials-set', {
      force: true,
      syncInboundConfig: false,
      restartImGateway: false,
    });
  }
}

const textOrNothing = (value: unknown) => (typeof value === 'string' ? value.trim() : undefined);

function credentialsIn(answer: unknown): RuntimeCredentials {
  const { apiKeySet, baseUrl, id } = record(answer);
  return { id: text(id), apiKeySet: apiKeySet === true, baseUrl: text(baseUrl) };
}
