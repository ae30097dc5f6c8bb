// How people sign in to each model gateway of their company: what is stored on this device for the account, with what the
// company decides in its place.

import { type Loose, record } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { GatewayOAuthConfig } from '../../../bridge/requests/models.ts';
import { AccountFile } from '../../accounts/accountFile.ts';
import type { AccountScope } from '../../accounts/accountScope.ts';
import { isLocalOrPrivateHost } from '../catalog/addresses.ts';
import { isProviderRef, PROVIDERS } from '../catalog/providers.ts';
import { GatewayOAuthError } from './signInError.ts';

type ConfigField = keyof GatewayOAuthConfig;

const unset: GatewayOAuthConfig = { mode: 'api_key', authorizeUrl: '', tokenUrl: '', clientId: '', scope: '' };
export const CONFIG_FIELDS = Object.keys(unset) as readonly ConfigField[];
const MAX_TEXT = 2048;

/** The fields of a gateway that the company decides. */
export type GatewayPolicy = (provider: string) => Loose;

export class GatewayConfigs {
  readonly #file: AccountFile<{ readonly version: 1; readonly gateways: Loose }>;
  readonly #policy: (provider: string) => Partial<GatewayOAuthConfig>;

  constructor(scope: Pick<AccountScope, 'accountPath'>, policy: GatewayPolicy) {
    this.#file = new AccountFile(scope, 'model-gateway-auth/config.json', (stored) => ({
      version: 1,
      gateways: record(record(stored).gateways),
    }));
    this.#policy = (provider) => sanitizeConfig(policy(provider));
  }

  /** The gateways that something is stored for, or that the company has set up. */
  providers(): readonly string[] {
    const stored = Object.keys(this.#file.read().gateways).filter(isProviderRef);
    const ofCompany = PROVIDERS.map(({ id }) => id).filter((id) => this.policyFields(id).length > 0);
    return [...new Set([...stored, ...ofCompany])];
  }

  /** As it is in force. */
  get(provider: string): GatewayOAuthConfig {
    return { ...unset, ...this.#stored(provider), ...this.#policy(provider) };
  }

  policyFields(provider: string): readonly ConfigField[] {
    const policy = this.#policy(provider);
    return CONFIG_FIELDS.filter((field) => policy[field] !== undefined);
  }

  /** Fields that the change leaves out stay as they are. */
  save(provider: string, change: unknown): void {
    const fields = sanitizeConfig(change);
    const policy = this.#policy(provider);
    if (this.policyFields(provider).some((field) => (fields[field] ?? policy[field]) !== policy[field])) {
      throw new GatewayOAuthError('policy_locked', t('该项由企业策略统一设置，不能在本机修改'));
    }
    const { version, gateways } = this.#file.read();
    this.#file.write({ version, gateways: { ...gateways, [provider]: { ...this.#stored(provider), ...fields } } });
  }

  #stored(provider: string): Partial<GatewayOAuthConfig> {
    const { gateways } = this.#file.read();
    return Object.hasOwn(gateways, provider) ? sanitizeConfig(gateways[provider]) : {};
  }
}

/** What can be understood of it. */
export function sanitizeConfig(value: unknown): Partial<GatewayOAuthConfig> {
  const { mode, ...others } = record(value);
  const texts = CONFIG_FIELDS.flatMap((field) => {
    const given = field === 'mode' ? undefined : others[field];
    return typeof given === 'string' ? [[field, given.trim().slice(0, MAX_TEXT)]] : [];
  });
  return { ...Object.fromEntries(texts), ...((mode === 'oauth' || mode === 'api_key') && { mode }) };
}

/** What is wrong with it; nothing when people can sign in with it. */
export function validateOAuthConfig({ authorizeUrl, tokenUrl, clientId }: GatewayOAuthConfig): string | undefined {
  if (!authorizeUrl.trim()) return t('请填写授权地址');
  if (!tokenUrl.trim()) return t('请填写令牌地址');
  if (!clientId.trim()) return t('请填写 client_id');
  const ofAuthorizeUrl = checkEndpointUrl(authorizeUrl);
  if (ofAuthorizeUrl) return t('授权地址：{p0}', { p0: ofAuthorizeUrl });
  const ofTokenUrl = checkEndpointUrl(tokenUrl);
  return ofTokenUrl && t('令牌地址：{p0}', { p0: ofTokenUrl });
}

/** Tokens travel encrypted, except within the company's own network. */
export function checkEndpointUrl(address: string): string | undefined {
  const url = URL.parse(address.trim());
  if (!url) return t('地址格式不正确');
  if (url.username || url.password) return t('地址里不能带用户名或密码');
  if (url.protocol === 'https:' || (url.protocol === 'http:' && isLocalOrPrivateHost(url.hostname))) return undefined;
  return t('公网地址必须使用 https');
}
