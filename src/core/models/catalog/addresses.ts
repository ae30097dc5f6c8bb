// Addresses of model endpoints: when two are the same one, where a chat completion goes, which lie on this network, and
// which of DashScope's two a key belongs to.

import { isIPv4 } from 'node:net';
import { t } from '../../../base/texts/translate.ts';
import { normalizeBaseUrl } from '../../accounts/cloudAddresses.ts';
import { defaultApiMode, inferDefaultBaseUrl } from './providers.ts';

/** How addresses are compared everywhere, the agent's settings included. */
export const endpointKey = (address = ''): string => normalizeBaseUrl(address).toLowerCase();

/** Never true for a missing address. */
export const isSameEndpoint = (one: string | undefined, other: string | undefined): boolean =>
  endpointKey(one) !== '' && endpointKey(one) === endpointKey(other);

/** Where a provider takes messages. An Anthropic address without a version gets the first one. */
export function chatAddress(baseUrl: string, provider: string): string {
  const base = normalizeBaseUrl(baseUrl);
  if (defaultApiMode(provider) === 'anthropic_messages') {
    return `${/\/v\d+$/.test(base) ? base : `${base}/v1`}/messages`;
  }
  return base.endsWith('/chat/completions') ? base : `${base}/chat/completions`;
}

const privateNetworks = /^(127|10|192\.168|172\.(1[6-9]|2\d|3[01]))\./;
const linkLocalNetwork = /^169\.254\./;
const privateNames = /\.(local|lan|internal|corp|intranet)$/;
const homeNames = /\.(home|localdomain)$/;

/** Hosts that a company gateway may use without encryption. */
export function isLocalOrPrivateHost(host: string): boolean {
  const name = bareHost(host);
  if (name === 'localhost' || name === '::1') return true;
  return isIPv4(name) ? privateNetworks.test(name) : privateNames.test(name);
}

/** Addresses that the offline edition may use. */
export function isLanOrLocalBaseUrl(address: string): boolean {
  const name = bareHost(URL.parse(address)?.hostname ?? '');
  if (isLocalOrPrivateHost(name)) return true;
  return isIPv4(name) ? linkLocalNetwork.test(name) : homeNames.test(name) || /^fe80:/.test(name);
}

const bareHost = (host: string) => host.replace(/^\[|\]$/g, '').toLowerCase();

export interface BaseUrlSources {
  /** Sent with the save. */
  readonly payloadBaseUrl?: string;
  /** Stored for the provider. */
  readonly savedProviderBase?: string;
  /** Given by the account service. */
  readonly authBase?: string;
  /** The default profile's at present. */
  readonly current?: string;
  /** The save switches the default provider. */
  readonly provChanged?: boolean;
}

/** The address to use when a provider's settings are saved; empty when none is known. */
export function resolveDefaultBaseUrl(sources: BaseUrlSources): string {
  const { payloadBaseUrl, savedProviderBase, authBase, current, provChanged } = sources;
  const order = provChanged
    ? [savedProviderBase, authBase, payloadBaseUrl, current]
    : [payloadBaseUrl, savedProviderBase, authBase, current];
  return order.map((address = '') => normalizeBaseUrl(address)).find(Boolean) ?? '';
}

export const DASHSCOPE_DEFAULT_BASE_URL = 'https://dashscope.aliyuncs.com/compatible-mode/v1';
export const DASHSCOPE_CODING_PLAN_BASE_URL = 'https://coding.dashscope.aliyuncs.com/v1';
export const DASHSCOPE_TOKEN_PLAN_BASE_URL = 'https://token-plan.cn-beijing.maas.aliyuncs.com/compatible-mode/v1';
const DASHSCOPE_PLANS: readonly string[] = [DASHSCOPE_CODING_PLAN_BASE_URL, DASHSCOPE_TOKEN_PLAN_BASE_URL];

const isDashScope = (provider: string) => ['qianwen', 'dashscope'].includes(provider.trim().toLowerCase());
const isPlanKey = (apiKey: string) => apiKey.trim().startsWith('sk-sp-');

export interface CodingPlanMismatch {
  readonly kind: 'plan-key-plain-url' | 'plain-key-plan-url';
  readonly suggestBaseUrl: string;
}

/** The keys of DashScope's two plans, which begin alike, work only at the address of their plan, and only they do. */
export function codingPlanMismatch(
  provider: string,
  apiKey: string,
  baseUrl: string | undefined,
): CodingPlanMismatch | undefined {
  const key = apiKey.trim();
  if (!isDashScope(provider) || !key) return undefined;
  if (isPlanKey(key) === DASHSCOPE_PLANS.some((plan) => isSameEndpoint(baseUrl, plan))) return undefined;
  return isPlanKey(key)
    ? { kind: 'plan-key-plain-url', suggestBaseUrl: DASHSCOPE_CODING_PLAN_BASE_URL }
    : { kind: 'plain-key-plan-url', suggestBaseUrl: DASHSCOPE_DEFAULT_BASE_URL };
}

/** The address that a save must use in place of the given one. */
export const codingPlanBaseUrlFor = (provider: string, apiKey: string, baseUrl: string | undefined) =>
  codingPlanMismatch(provider, apiKey, baseUrl)?.suggestBaseUrl;

const originOf = (address: string) => URL.parse(address)?.origin ?? address;

/** The one server that may get a key given for this address; without an address, the provider's public one. */
export function hostOfKey({ provider, baseUrl }: Pick<CredentialContext, 'provider' | 'baseUrl'>): string {
  const host = originOf(normalizeBaseUrl(baseUrl) || inferDefaultBaseUrl(provider) || '');
  // DashScope's count as one: each key tells which of them it needs.
  return DASHSCOPE_PLANS.map(originOf).includes(host) ? originOf(DASHSCOPE_DEFAULT_BASE_URL) : host;
}

/** A key never follows to another server. One that was given before there was any address goes to the first. */
export function mayHaveKey(stored: CredentialContext, baseUrl: string): boolean {
  const host = hostOfKey(stored);
  return host === '' || host === hostOfKey({ provider: stored.provider, baseUrl });
}

export interface CredentialContext {
  readonly provider: string;
  readonly apiKey: string;
  readonly baseUrl: string;
}

/** What to tell the user whose DashScope key was refused because of the address. */
export function codingPlanAuthErrorText(status: number, context: CredentialContext): string | undefined {
  if (status !== 401 && status !== 403) return undefined;
  const mismatch = codingPlanMismatch(context.provider, context.apiKey, context.baseUrl);
  if (!mismatch) {
    if (!isDashScope(context.provider) || !isPlanKey(context.apiKey)) return undefined;
    return t(
      '认证失败({p0})：sk-sp- 开头的 Key 有 Coding Plan 和 Token Plan 两种，地址不同。请把接口地址改成 {p1} 再试',
      { p0: status, p1: DASHSCOPE_PLANS.find((plan) => !isSameEndpoint(plan, context.baseUrl)) ?? '' },
    );
  }
  const values = { p0: status, p1: mismatch.suggestBaseUrl };
  return mismatch.kind === 'plan-key-plain-url'
    ? t('认证失败({p0})：这是百炼 Coding Plan 套餐 Key（sk-sp- 开头），只能配套餐地址。请把接口地址改成 {p1}', values)
    : t(
        '认证失败({p0})：普通百炼 Key 不能用 Coding Plan 套餐地址。请把接口地址清空（使用默认的 {p1}），或换成 sk-sp- 开头的套餐 Key',
        values,
      );
}
