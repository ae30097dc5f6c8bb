// Whoever signs in can use their models at once: the account's own keys go wherever models are called from. What people
// typed here wins. Everything here runs beside the sign-in and never fails it. Keys that arrive after a sign-out or a change
// of account are dropped.

import { VELMARO_PROVIDER } from '../../base/billing/spendGuard.ts';
import { getRestrictedBrand } from '../../base/brand/current.ts';
import { sha256Hex } from '../../base/digest.ts';
import { messageOf } from '../../base/errors/messageOf.ts';
import { text } from '../../base/loose.ts';
import type { AccountContext, AccountModels, ProviderKey } from './accountContext.ts';
import { resolveRelayBaseUrl } from './cloudAddresses.ts';

const MARK_DIGITS = 16;

/** Returns at once. `tag` names the cause in the log. */
export function injectKeysAfterAuth(context: AccountContext, tag: string, includeDefault = true): void {
  const { isAccountSwitchPending, log, services } = context;
  if (isAccountSwitchPending()) {
    services.forgetStoppedByLogout();
    log.info('auth', `${tag} 命中账号切换重启排队，跳过当前进程 API Key 注入`);
    return;
  }
  services.resumeStoppedByLogout(tag);
  const warn = (what: string) => (error: unknown) =>
    log.warn('auth', `${tag} 后的${what}注入失败`, { error: messageOf(error) });
  applyUserApiKeysFromService(context).catch(warn(' API Key '));
  if (includeDefault) ensureDefaultQuorvaneKey(context).catch(warn('Velmaro default key '));
}

/** The keys that the user stored with the account service, one for each provider. */
export async function applyUserApiKeysFromService(context: AccountContext): Promise<void> {
  const { log, models, serviceAuth } = context;
  if (!serviceAuth || !models || getRestrictedBrand()) return;
  const fetched = await serviceAuth.fetchUserApiKeys();
  const managed = models.managedKeyProviderForAccountInjection?.();
  const entries = fetched.filter(
    (entry) => entry.provider !== managed && !isTypedHere(context, entry) && !hasOwnServer(context, models, entry),
  );
  let hasChanged = false;
  for (const entry of entries) {
    if (!mayTakeKeys(context)) return;
    const isNewForDefault = renewDefaultModel(context, entry);
    const isNewKey = keepKey(context, models, entry) || isNewForDefault;
    const isNewElsewhere = await syncKey(models, entry);
    const isNewAddress = takeAddress(context, entry);
    hasChanged ||= isNewKey || isNewElsewhere || isNewAddress;
  }
  if (!hasChanged) return;
  saveKeys(context);
  const providers = fetched.map(({ provider }) => provider);
  log.info('auth', `已从Velmaro服务自动注入 ${entries.length} 条模型 API Key`, { providers });
  await models.applyModelRuntimeChange('auth-apikey-sync');
}

/** The account's key for the vendor's own models; the service makes one when there is none. */
export async function ensureDefaultQuorvaneKey(context: AccountContext): Promise<void> {
  const { log, models, serviceAuth } = context;
  if (getRestrictedBrand()) {
    await models?.connectBrandChannelAndApply?.();
    return;
  }
  if (!serviceAuth || !models) return;
  const apiKey = await serviceAuth.ensureDefaultApiKey();
  if (!apiKey || !mayTakeKeys(context)) return;
  if (models.managedKeyProviderForAccountInjection?.() === VELMARO_PROVIDER) {
    log.info('auth', 'Velmaro key 由集群主控统一下发，跳过本账号默认 key 注入');
    return;
  }
  const entry = { provider: VELMARO_PROVIDER, apiKey, baseUrl: resolveRelayBaseUrl() };
  const isNewForDefault = renewDefaultModel(context, entry);
  const isNewKey = keepKey(context, models, entry) || isNewForDefault;
  const isNewElsewhere = await syncKey(models, entry);
  if (!isNewKey && !isNewElsewhere) return;
  if (isNewKey) saveKeys(context);
  log.info('auth', '已注入Velmaro默认 key');
  await models.applyModelRuntimeChange('quorvane-default-key');
}

/** Asked after each wait. */
const mayTakeKeys = ({ authState, isAccountSwitchPending }: AccountContext) =>
  authState.authenticated && !isAccountSwitchPending();

/**
 * Whether the settings hold another key for this provider than the service ever gave. It may be for another address, such as
 * a company's own, so neither may change.
 */
function isTypedHere({ appConfig }: AccountContext, { provider, apiKey }: ProviderKey): boolean {
  if (provider === VELMARO_PROVIDER) return false;
  const profile = appConfig.brain?.profiles?.default;
  const held = [appConfig.workerApiKeys?.[provider], profile?.provider === provider && profile.apiKey];
  const given = [markOf(apiKey), appConfig.serviceKeyMarks?.[provider]];
  return held.some((key) => text(key) !== '' && !given.includes(markOf(text(key))));
}

/** Whether people gave this provider an address of their own, which may need no key. It gets none that is for another one. */
function hasOwnServer(
  { appConfig }: AccountContext,
  models: AccountModels,
  { provider, baseUrl }: ProviderKey,
): boolean {
  const address = text(appConfig.workerBaseUrls?.[provider]);
  return address !== '' && address !== baseUrl && !models.isPublicAddress(provider, address);
}

/** Tells keys apart without being one. */
const markOf = (key: string) => sha256Hex(key).slice(0, MARK_DIGITS);

/** True when it is another key than before. */
function keepKey({ appConfig }: AccountContext, { registry }: AccountModels, { provider, apiKey }: ProviderKey) {
  const previous = appConfig.workerApiKeys?.[provider];
  registry.setApiKey(provider, apiKey);
  appConfig.workerApiKeys = { ...appConfig.workerApiKeys, [provider]: apiKey };
  appConfig.serviceKeyMarks = { ...appConfig.serviceKeyMarks, [provider]: markOf(apiKey) };
  return previous !== apiKey;
}

/** The default model keeps a key of its own, which must not outlive the account's. True when it held another one. */
function renewDefaultModel({ appConfig }: AccountContext, { provider, apiKey }: ProviderKey): boolean {
  const profile = appConfig.brain?.profiles?.default;
  const hasOwn = provider === VELMARO_PROVIDER || text(profile?.apiKey) !== '';
  if (profile?.provider !== provider || !hasOwn || profile.apiKey === apiKey) return false;
  profile.apiKey = apiKey;
  return true;
}

/** True when a file changed, and when something failed, since nobody knows how far it came. */
async function syncKey({ syncApiKey }: AccountModels, { provider, apiKey, baseUrl }: ProviderKey): Promise<boolean> {
  const { claudeSettingsWritten, quorvaneConfigWritten, errors } = await syncApiKey({ provider, apiKey, baseUrl });
  return claudeSettingsWritten || quorvaneConfigWritten || errors.length > 0;
}

/** The service may name another address than the one that is kept here. True when that is new. */
function takeAddress({ appConfig }: AccountContext, { provider, baseUrl }: ProviderKey): boolean {
  if (!baseUrl) return false;
  const profile = appConfig.brain?.profiles?.default;
  const isNewForDefault = profile?.provider === provider && profile.baseUrl !== baseUrl;
  if (isNewForDefault) profile.baseUrl = baseUrl;
  const kept = appConfig.workerBaseUrls?.[provider];
  const isNewForProvider = kept !== undefined && kept !== baseUrl;
  if (isNewForProvider) appConfig.workerBaseUrls = { ...appConfig.workerBaseUrls, [provider]: baseUrl };
  return isNewForDefault || isNewForProvider;
}

function saveKeys({ log, writeUserConfigOverrides }: AccountContext): void {
  try {
    writeUserConfigOverrides();
  } catch (error) {
    log.warn('auth', 'workerApiKeys 持久化失败（运行时已生效）', { error: messageOf(error) });
  }
}
