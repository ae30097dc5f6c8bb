// Signs people in to their company's model gateways and keeps them signed in: access tokens are renewed before they
// expire, and a refused renewal asks for a new sign-in. A result that comes after its sign-in or its account is gone
// reaches nobody.

import { setTimeout as wait } from 'node:timers/promises';
import { messageOf } from '../../../base/errors/messageOf.ts';
import type { Log } from '../../../base/log/log.ts';
import { t } from '../../../base/texts/translate.ts';
import type { GatewayOAuthStatus } from '../../../bridge/requests/models.ts';
import type { AccountScope } from '../../accounts/accountScope.ts';
import type { SealedFields } from '../../accounts/sealedFields.ts';
import { ConnectorSecretStore } from '../../accounts/secretStore.ts';
import { ModelCallError } from '../calls/channelError.ts';
import { refuseUnnamable } from '../settings/providerSave.ts';
import { type SignInNeeds, signInWithBrowser } from './browserSignIn.ts';
import { GatewayConfigs, type GatewayPolicy } from './config.ts';
import { EnteredKeys } from './enteredKeys.ts';
import { GatewayOAuthError } from './signInError.ts';
import { type GatewayOAuthTokens, parseTokens, refreshAccessToken } from './tokenRequest.ts';

/**
 * Lets the models use a gateway's access token; an empty one withdraws it. It may have to wait for other changes, and is
 * wanted only if `isWanted` still says so then.
 */
export type ApplyCredential = (provider: string, token: string, isWanted: () => boolean) => Promise<void>;

export interface GatewayOAuthNeeds extends Omit<SignInNeeds, 'now'> {
  readonly scope: Pick<AccountScope, 'accountPath'>;
  readonly sealedFields: Pick<SealedFields, 'seal' | 'open'>;
  readonly policy: GatewayPolicy;
  readonly onStatus: (status: GatewayOAuthStatus) => void;
  readonly log: Log;
  readonly now?: () => number;
}

/** What goes on for one gateway. */
interface Gateway {
  readonly provider: string;
  /** Waits for the browser. */
  signIn?: AbortController;
  refresh?: Promise<string>;
  timer?: NodeJS.Timeout;
  needsSignIn?: boolean;
  lastError?: string;
}

const LOG_SOURCE = 'model-gateway-auth';
/** So long before its end a token is renewed. */
const REFRESH_SKEW_MS = 60_000;
const REFRESH_RETRY_MS = 60_000;
/** So long a turn waits for a renewal while the token still holds. */
const LONGEST_DELAY_MS = 3000;
const MIN_TIMER_MS = 10_000;
/** Timers can't run for weeks. */
const MAX_TIMER_MS = 24 * 3_600_000;
const RESTORE_AFTER_MS = 3000;

export class GatewayOAuthManager {
  readonly enteredKeys: EnteredKeys;
  readonly #needs: GatewayOAuthNeeds;
  readonly #client: SignInNeeds;
  readonly #configs: GatewayConfigs;
  readonly #secrets: ConnectorSecretStore;
  readonly #gateways = new Map<string, Gateway>();
  #applyCredential: ApplyCredential = async () => {};
  #restoring: NodeJS.Timeout | undefined;

  constructor(needs: GatewayOAuthNeeds) {
    this.#needs = needs;
    this.#client = { now: Date.now, ...needs };
    this.#configs = new GatewayConfigs(needs.scope, needs.policy);
    this.enteredKeys = new EnteredKeys(needs.scope, needs.sealedFields);
    this.#secrets = new ConnectorSecretStore(needs.scope, 'model-gateway-auth/tokens.json', needs.sealedFields);
  }

  /** Until this is called, tokens are only kept. */
  attachRuntime(applyCredential: ApplyCredential): void {
    this.#applyCredential = applyCredential;
  }

  providers(): readonly string[] {
    return this.#configs.providers();
  }

  list(): readonly GatewayOAuthStatus[] {
    return this.providers().map((provider) => this.status(provider));
  }

  /** People sign in to this provider; it takes no API key. */
  isOAuthManaged(provider: string): boolean {
    return this.#configs.get(idOf(provider)).mode === 'oauth';
  }

  isPolicyForced(provider: string): boolean {
    return this.isOAuthManaged(provider) && this.#configs.policyFields(idOf(provider)).includes('mode');
  }

  readTokens(provider: string): GatewayOAuthTokens | undefined {
    return parseTokens(this.#secrets.get(idOf(provider)));
  }

  status(id: string): GatewayOAuthStatus {
    const provider = idOf(id);
    const { expiresAt, refreshToken } = this.readTokens(provider) ?? {};
    const { signIn, lastError } = this.#gateways.get(provider) ?? {};
    return {
      provider,
      config: this.#configs.get(provider),
      state: this.#stateOf(provider),
      ...(expiresAt && { expiresAt }),
      canRefresh: refreshToken !== undefined,
      policyFields: this.#configs.policyFields(provider),
      policyForced: this.isPolicyForced(provider),
      loginInProgress: signIn !== undefined,
      ...(lastError && { lastError }),
    };
  }

  #stateOf(provider: string): GatewayOAuthStatus['state'] {
    const tokens = this.readTokens(provider);
    if (!tokens) return this.#gateways.get(provider)?.needsSignIn ? 'reauth_required' : 'logged_out';
    return (tokens.expiresAt ?? Number.POSITIVE_INFINITY) > this.#client.now() ? 'logged_in' : 'expired';
  }

  /** Tokens of another gateway or application are of no use: whoever changes these has to sign in again. */
  async saveConfig(id: string, change: unknown): Promise<GatewayOAuthStatus> {
    const provider = idOf(id);
    refuseUnnamable(provider);
    const before = this.#configs.get(provider);
    this.#configs.save(provider, change);
    const after = this.#configs.get(provider);
    const isSameGateway = (['authorizeUrl', 'tokenUrl', 'clientId'] as const).every(
      (field) => before[field] === after[field],
    );
    if (after.mode !== 'oauth' || !isSameGateway) await this.#forgetTokens(provider, before.mode === 'oauth');
    else if (before.mode !== 'oauth') await this.restoreOne(provider);
    return this.#tell(provider);
  }

  /** Ends when the person has signed in with the browser, or doesn't. A second call takes the place of the first. */
  async login(id: string): Promise<GatewayOAuthStatus> {
    const provider = idOf(id);
    const gateway = this.#open(provider);
    gateway.signIn?.abort(cancelled());
    const signIn = new AbortController();
    gateway.signIn = signIn;
    try {
      const config = this.#configs.get(provider);
      const tokens = await signInWithBrowser(config, this.#client, signIn.signal, () => this.#tell(provider));
      this.#keepTokens(provider, tokens);
      this.#close(provider);
      await this.#use(this.#open(provider), tokens);
      return this.#tell(provider);
    } catch (error) {
      if (this.#isOpen(gateway) && gateway.signIn === signIn) {
        gateway.signIn = undefined;
        gateway.lastError = messageOf(error);
        this.#tell(provider);
      }
      throw error;
    } finally {
      signIn.abort(); // ends what still waits for the browser
    }
  }

  cancelLogin(provider: string): void {
    this.#gateways.get(idOf(provider))?.signIn?.abort(cancelled());
  }

  async logout(id: string): Promise<GatewayOAuthStatus> {
    const provider = idOf(id);
    await this.#forgetTokens(provider);
    return this.#tell(provider);
  }

  /** A token that can be used now. Whoever asks while it is being renewed gets the same one. */
  async ensureFresh(id: string): Promise<string> {
    const provider = idOf(id);
    const tokens = this.readTokens(provider);
    if (!tokens) throw new GatewayOAuthError('not_logged_in', t('该网关尚未登录'));
    if (this.#untilDue(tokens) > 0) return tokens.accessToken;
    const gateway = this.#open(provider);
    gateway.refresh ??= this.#refresh(gateway, tokens);
    return gateway.refresh;
  }

  /**
   * Before a turn: it would fail with a token that has expired overnight. Fails with what people can do when there is none
   * to be had. Providers without a sign-in are always ready.
   */
  readonly readyForTurn = async (id: string): Promise<void> => {
    const provider = idOf(id);
    if (!this.isOAuthManaged(provider)) return;
    const { expiresAt = Number.POSITIVE_INFINITY } = this.readTokens(provider) ?? {};
    const renewal = this.ensureFresh(provider).catch(() => {}); // the status says why
    if (expiresAt > this.#client.now())
      await Promise.race([renewal, wait(LONGEST_DELAY_MS, undefined, { ref: false })]);
    else await renewal;
    const { state } = this.status(provider);
    if (state === 'logged_in') return;
    throw new ModelCallError(
      'auth',
      state === 'expired'
        ? t('公司网关的登录已过期，现在无法续期。请检查网络后重试，或到「设置 → AI 模型」重新登录')
        : t('还没有登录公司网关，请到「设置 → AI 模型」登录后重试'),
    );
  };

  /** Brings the models and a gateway's tokens together again, after a start or a sleep. Never fails. */
  async restoreOne(id: string): Promise<void> {
    const provider = idOf(id);
    if (!this.isOAuthManaged(provider)) return;
    const tokens = this.readTokens(provider);
    if (!tokens) await this.#handOver(this.#open(provider), '');
    else if (this.#untilDue(tokens) > 0) await this.#use(this.#open(provider), tokens);
    else await this.ensureFresh(provider).catch(() => {}); // the status says why
  }

  async restoreAll(): Promise<void> {
    await Promise.all(this.providers().map((provider) => this.restoreOne(provider)));
  }

  /** Leaves the start of the application alone. */
  restoreSoon(): void {
    clearTimeout(this.#restoring);
    this.#restoring = setTimeout(() => void this.restoreAll(), RESTORE_AFTER_MS).unref();
  }

  /** For the end of an account's session: everything of it leaves memory, its files stay. */
  resetForAccount(): void {
    clearTimeout(this.#restoring);
    for (const provider of [...this.#gateways.keys()]) this.#close(provider);
  }

  async #refresh(gateway: Gateway, tokens: GatewayOAuthTokens): Promise<string> {
    const { provider } = gateway;
    try {
      const renewed = await refreshAccessToken(this.#configs.get(provider), tokens, this.#client);
      if (!this.#isOpen(gateway)) throw cancelled();
      this.#keepTokens(provider, renewed);
      gateway.lastError = undefined;
      await this.#use(gateway, renewed);
      return renewed.accessToken;
    } catch (error) {
      if (this.#isOpen(gateway)) await this.#refreshFailed(gateway, error);
      throw error;
    } finally {
      gateway.refresh = undefined;
      if (this.#isOpen(gateway)) this.#tell(provider);
    }
  }

  async #refreshFailed(gateway: Gateway, error: unknown): Promise<void> {
    const { provider } = gateway;
    const message = messageOf(error);
    gateway.lastError = message;
    if (error instanceof GatewayOAuthError && error.kind === 'refresh_rejected') {
      this.#needs.log.warn(LOG_SOURCE, '网关令牌刷新被拒，需要重新登录', { provider, error: message });
      gateway.needsSignIn = true;
      this.#secrets.delete(provider);
      await this.#handOver(gateway, '');
    } else {
      this.#needs.log.warn(LOG_SOURCE, `gateway oauth refresh transient failure (${provider}): ${message}`);
      this.#lookAgainIn(gateway, REFRESH_RETRY_MS);
    }
  }

  async #use(gateway: Gateway, tokens: GatewayOAuthTokens): Promise<void> {
    if (tokens.expiresAt) this.#lookAgainIn(gateway, this.#untilDue(tokens));
    await this.#handOver(gateway, tokens.accessToken);
  }

  /** A failure doesn't undo the sign-in: the status tells it. */
  async #handOver(gateway: Gateway, token: string): Promise<void> {
    const { provider } = gateway;
    try {
      await this.#applyCredential(provider, token, () => this.#isOpen(gateway));
    } catch (error) {
      gateway.lastError = messageOf(error);
      this.#needs.log.warn(LOG_SOURCE, '网关令牌未能交给模型', { provider, error: gateway.lastError });
    }
  }

  async #forgetTokens(provider: string, isInUse = true): Promise<void> {
    this.#secrets.delete(provider);
    this.#close(provider);
    if (isInUse) await this.#handOver(this.#open(provider), '');
  }

  #keepTokens(provider: string, tokens: GatewayOAuthTokens): void {
    this.#secrets.set(provider, JSON.stringify(tokens));
  }

  #untilDue({ expiresAt = Number.POSITIVE_INFINITY }: GatewayOAuthTokens): number {
    return expiresAt - REFRESH_SKEW_MS - this.#client.now();
  }

  #lookAgainIn(gateway: Gateway, delayMs: number): void {
    clearTimeout(gateway.timer);
    const delay = Math.min(Math.max(delayMs, MIN_TIMER_MS), MAX_TIMER_MS);
    gateway.timer = setTimeout(() => void this.restoreOne(gateway.provider), delay).unref();
  }

  #open(provider: string): Gateway {
    const gateway = this.#gateways.get(provider) ?? { provider };
    this.#gateways.set(provider, gateway);
    return gateway;
  }

  #isOpen(gateway: Gateway): boolean {
    return this.#gateways.get(gateway.provider) === gateway;
  }

  /** What is still under way for the gateway finds it gone. */
  #close(provider: string): void {
    const { signIn, timer } = this.#gateways.get(provider) ?? {};
    this.#gateways.delete(provider);
    clearTimeout(timer);
    signIn?.abort(cancelled());
  }

  #tell(provider: string): GatewayOAuthStatus {
    const status = this.status(provider);
    this.#needs.onStatus(status);
    return status;
  }
}

const idOf = (provider: string) => provider.trim().toLowerCase();
const cancelled = () => new GatewayOAuthError('cancelled', t('登录已取消'));
