// One sign-in to a gateway: the person agrees on the gateway's page in the system's browser, and its answer is exchanged for
// tokens. A secret of this sign-in makes sure that nobody else can use the answer.

import { createHash, randomBytes } from 'node:crypto';
import { t } from '../../../base/texts/translate.ts';
import type { GatewayOAuthConfig } from '../../../bridge/requests/models.ts';
import { startLoopbackCallback } from './callback.ts';
import { validateOAuthConfig } from './config.ts';
import { GatewayOAuthError } from './signInError.ts';
import { exchangeCode, type GatewayOAuthTokens, type TokenClient } from './tokenRequest.ts';

export interface SignInNeeds extends TokenClient {
  /** Shows an address in the system's browser; false when it can't. */
  readonly openExternal: (address: string) => Promise<boolean>;
}

/** `onWaiting` is called once it is the person's turn. Ends with the signal's reason when that fires meanwhile. */
export async function signInWithBrowser(
  config: GatewayOAuthConfig,
  needs: SignInNeeds,
  signal: AbortSignal,
  onWaiting: () => void,
): Promise<GatewayOAuthTokens> {
  const problem = config.mode === 'oauth' ? validateOAuthConfig(config) : t('请先把认证方式切换为 OAuth');
  if (problem) throw new GatewayOAuthError('invalid_config', problem);
  const [verifier, state] = [randomText(), randomText()];
  const challenge = createHash('sha256').update(verifier).digest('base64url');
  const { redirectUri, code } = await startLoopbackCallback(state, signal);
  onWaiting();
  if (!(await needs.openExternal(buildAuthorizeUrl(config, { redirectUri, state, challenge })))) {
    throw new GatewayOAuthError('cancelled', t('无法打开浏览器，请检查系统的默认浏览器后重试'));
  }
  const tokens = await exchangeCode(config, { code: await code, verifier, redirectUri }, needs);
  signal.throwIfAborted();
  return tokens;
}

const randomText = () => randomBytes(32).toString('base64url');

export interface AuthorizationRequest {
  readonly redirectUri: string;
  readonly state: string;
  readonly challenge: string;
}

/** The gateway's sign-in page. */
export function buildAuthorizeUrl(config: GatewayOAuthConfig, request: AuthorizationRequest): string {
  const address = new URL(config.authorizeUrl.trim());
  const scope = config.scope.trim();
  const parameters = {
    response_type: 'code',
    client_id: config.clientId.trim(),
    redirect_uri: request.redirectUri,
    ...(scope && { scope }),
    state: request.state,
    code_challenge: request.challenge,
    code_challenge_method: 'S256',
  };
  for (const [name, value] of Object.entries(parameters)) address.searchParams.set(name, value);
  return address.href;
}
