// Saves the key, and the address if there is one, that the user enters for a provider, and brings them to wherever the
// engines and the agent read them. A key is saved on disk before anything else hears of it.

import { CodedError } from '../../../base/codedError.ts';
import { messageOf } from '../../../base/errors/messageOf.ts';
import type { Log } from '../../../base/log/log.ts';
import { type Loose, record } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import { validatePayload } from '../../../bridge/payloadChecks.ts';
import type { Sent } from '../../../bridge/requests/index.ts';
import { agentHomeFiles } from '../agentHome/envFile.ts';
import { clearQuorvaneModelApiKey, clearQuorvaneProviderApiKey } from '../agentHome/modelBlock.ts';
import { codingPlanBaseUrlFor, isLanOrLocalBaseUrl, resolveDefaultBaseUrl } from '../catalog/addresses.ts';
import { isProviderRef } from '../catalog/providers.ts';
import type { ModelRegistry } from '../catalog/registry.ts';
import { publicAddress } from './credentials.ts';
import { addressProblem, enteredKeyIn, keyProblem } from './enteredValues.ts';
import { type KeySyncOptions, type KeyToSync, syncApiKey } from './keySync.ts';
import { type ApplyModelRuntimeChange, changeSettings, type SavedSettings } from './modelChange.ts';
import { DEFAULT_PROFILE, filled, readModelSettings } from './modelSettings.ts';
import { brainWith } from './patch.ts';

export interface ProviderSaveNeeds extends SavedSettings {
  readonly modelRegistry?: Pick<ModelRegistry, 'setApiKey' | 'listPremiumProviders'>;
  readonly engineRegistry?: KeySyncOptions['registry'];
  /** The application's own, never one of the user's outside of it. */
  readonly agentHome: () => string;
  readonly runtimeBridge: RuntimeCredentials;
  readonly gatewaySignIn?: {
    isOAuthManaged(provider: string): boolean;
    isPolicyForced(provider: string): boolean;
  };
  readonly isOfflineEdition: () => boolean;
  readonly applyModelRuntimeChange: ApplyModelRuntimeChange;
  readonly log: Log;
}

/** Where the running agent service keeps its keys. */
export interface RuntimeCredentials {
  isReady(): boolean;
  postProviderCredentials(
    provider: string,
    apiKey: string,
    baseUrl?: string,
  ): Promise<{ readonly id: string; readonly apiKeySet: boolean }>;
  invalidateProvidersCache(): void;
}

export interface ProviderKey {
  readonly provider: string;
  /** Empty: the key goes. */
  readonly apiKey: string;
  /** Absent: the stored one stays. Empty: the provider's public address holds from now on. */
  readonly baseUrl?: string;
}

export async function saveProviderConfig(
  needs: ProviderSaveNeeds,
  payload: Sent<'MODELS_SAVE_PROVIDER_CONFIG'>,
): Promise<{ readonly ok: true }> {
  const entered = enteredKey(payload);
  refuseManaged(needs, entered.provider);
  // Whatever is there can be taken away.
  if (needs.isOfflineEdition() && (entered.apiKey || entered.baseUrl)) refusePublic(entered);

  const { provider, apiKey } = entered;
  const isDefault = readModelSettings(needs.appConfig).profiles.get(DEFAULT_PROFILE)?.provider === provider;
  const key = { ...entered, baseUrl: addressFor(needs, entered, isDefault) };
  changeSettings(needs, settingsWith(needs, key, isDefault));
  needs.modelRegistry?.setApiKey(provider, apiKey);

  await unifiedApiKeySync(needs, { ...key, baseUrl: key.baseUrl ?? publicAddress(needs, provider) });
  if (apiKey === '') {
    clearQuorvaneProviderApiKey(needs.agentHome(), provider);
    if (isDefault) clearQuorvaneModelApiKey(needs.agentHome());
    needs.runtimeBridge.invalidateProvidersCache();
  }
  await needs.applyModelRuntimeChange('save-provider-config', {
    force: true,
    syncInboundConfig: isDefault,
    restartImGateway: isDefault,
    afterInboundWrite: () => runM8Credentials(needs, key),
  });
  return { ok: true };
}

function enteredKey(payload: Sent<'MODELS_SAVE_PROVIDER_CONFIG'>): ProviderKey {
  validatePayload(payload, 'MODELS_SAVE_PROVIDER_CONFIG', { provider: 'string', apiKey: 'string' });
  const { provider, apiKey, baseUrl } = payload;
  refuseUnnamable(provider);
  const key = {
    provider,
    apiKey: enteredKeyIn(apiKey),
    baseUrl: filled(baseUrl) ?? (baseUrl === undefined ? baseUrl : ''),
  };
  const problem = keyProblem(key.apiKey) ?? (key.baseUrl && addressProblem(key.baseUrl));
  if (problem) throw new CodedError('ENTRY_UNUSABLE', problem);
  return key;
}

/** Ids become names in the agent's files. */
export function refuseUnnamable(provider: string): void {
  if (isProviderRef(provider)) return;
  throw new CodedError('PROVIDER_UNKNOWN', t('不认识的模型服务商：{p0}', { p0: provider }));
}

export function refuseManaged({ gatewaySignIn }: Pick<ProviderSaveNeeds, 'gatewaySignIn'>, provider: string): void {
  const id = provider.toLowerCase();
  if (!gatewaySignIn?.isOAuthManaged(id)) return;
  const message = gatewaySignIn.isPolicyForced(id)
    ? t('企业策略要求该网关使用 OAuth 登录，不能填写 API Key')
    : t('该网关已切换为 OAuth 登录；如需使用 API Key，请先把认证方式改回 API Key');
  throw new CodedError('GATEWAY_OAUTH_MANAGED', message);
}

const offlineProviders: readonly string[] = ['ollama', 'lan', 'custom'];

export function refusePublic({ provider, baseUrl = '' }: ProviderKey): void {
  if (!offlineProviders.includes(provider.toLowerCase())) {
    const message = t('离线版禁止配置公网 provider "{p0}"。仅允许 ollama / 自定义局域网 endpoint。', { p0: provider });
    throw new CodedError('OFFLINE_PROVIDER', message);
  }
  if (!isLanOrLocalBaseUrl(baseUrl)) {
    const message = t(
      '离线版要求 baseUrl 必须是局域网/本机地址（localhost / 10.x / 172.16-31.x / 192.168.x / *.local），收到："{p0}"',
      { p0: baseUrl },
    );
    throw new CodedError('OFFLINE_ADDRESS', message);
  }
}

/** The address that the user gave, now or before; nothing when the provider's public one holds. */
function addressFor({ appConfig }: ProviderSaveNeeds, entered: ProviderKey, isDefault: boolean): string | undefined {
  const { baseUrls, profiles } = readModelSettings(appConfig);
  const { provider, apiKey } = entered;
  const stored = {
    savedProviderBase: baseUrls.get(provider),
    current: isDefault ? profiles.get(DEFAULT_PROFILE)?.baseUrl : undefined,
  };
  const baseUrl = resolveDefaultBaseUrl({
    payloadBaseUrl: entered.baseUrl,
    ...(entered.baseUrl !== '' && stored),
  });
  return codingPlanBaseUrlFor(provider, apiKey, baseUrl) ?? filled(baseUrl);
}

function settingsWith({ appConfig, modelRegistry }: ProviderSaveNeeds, key: ProviderKey, isDefault: boolean) {
  const { provider, apiKey, baseUrl } = key;
  const address = baseUrl ?? publicAddress({ appConfig, modelRegistry }, provider);
  const brain = brainWith(appConfig, { apiKey, baseUrl: address });
  // An empty key would stand for one that couldn't be read, and bring that back.
  if (!apiKey) delete brain.profiles?.[DEFAULT_PROFILE]?.apiKey;
  return {
    workerApiKeys: withEntry(appConfig.workerApiKeys, provider, apiKey),
    workerBaseUrls: withEntry(appConfig.workerBaseUrls, provider, baseUrl),
    ...(isDefault && { brain }),
  };
}

/** An empty value leaves no entry, in whatever spelling of the provider it was. */
function withEntry(entries: Loose | undefined, provider: string, value: string | undefined): Record<string, unknown> {
  const others = Object.entries(record(entries)).filter(([id]) => id.toLowerCase() !== provider.toLowerCase());
  return Object.fromEntries(value ? [...others, [provider, value]] : others);
}

/** Writes the key into the agent's home and tells the engines. Only a key that was to go and didn't is a failure. */
export async function unifiedApiKeySync(
  needs: Pick<ProviderSaveNeeds, 'engineRegistry' | 'agentHome' | 'log'>,
  key: KeyToSync,
): Promise<void> {
  const { engineRegistry, agentHome, log } = needs;
  const { errors } = await syncApiKey(key, {
    registry: engineRegistry,
    quorvaneHome: agentHome(),
    agentFiles: agentHomeFiles,
    logger: log,
  });
  if (errors.length === 0) return;
  log.warn('models', 'API Key 同步完成但有部分失败', { provider: key.provider, errors });
  if (key.apiKey === '') {
    throw new CodedError('KEY_PARTLY_CLEARED', t('凭据仅部分清除，运行时同步失败，请重试'));
  }
}

/** Hands the key to the running agent service; without it, the agent finds the key in its files. */
export async function runM8Credentials({ runtimeBridge, log }: ProviderSaveNeeds, key: ProviderKey): Promise<void> {
  const { provider, apiKey, baseUrl } = key;
  if (apiKey === '') {
    log.info('models', 'M8 跳过(无 apiKey,该 provider 视为未配置,不写 agent 凭据)', { provider });
    return;
  }
  if (!runtimeBridge.isReady()) {
    log.info('models', 'M8 跳过 agent 凭据端点(yelvo-api 未就绪)，config.yaml 仅由文件层落盘');
    return;
  }
  try {
    const { id, apiKeySet } = await runtimeBridge.postProviderCredentials(provider, apiKey, baseUrl);
    log.info('models', 'M8 凭据写入 agent 权威端点成功', { provider, id, apiKeySet });
  } catch (error) {
    const message = 'M8 写 agent 凭据端点失败(降级到文件层 config，gateway 重启后生效)';
    log.warn('models', message, { provider, error: messageOf(error) });
  } finally {
    runtimeBridge.invalidateProvidersCache();
  }
}
