// Asks a gateway for access tokens: the first ones for the code that the browser brought back, later ones for the refresh
// token. A refused renewal is told from one that may work later.

import { userFacingError } from '../../../base/errors/userFacing.ts';
import { isRecord, jsonIn, type Loose, number, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { GatewayOAuthConfig } from '../../../bridge/requests/models.ts';
import { type GatewayFailure, GatewayOAuthError } from './signInError.ts';

export interface GatewayOAuthTokens {
  readonly accessToken: string;
  readonly refreshToken?: string;
  /** Milliseconds since 1970, as the next; absent: never. */
  readonly expiresAt?: number;
  readonly obtainedAt: number;
}

/** What is needed to ask. */
export interface TokenClient {
  readonly fetch: typeof fetch;
  readonly now: () => number;
}

const REQUEST_TIMEOUT_MS = 20_000;
const MAX_DETAIL = 200;
const MAX_TYPE = 40;

/** The gateway knows the sign-in or the application no more: only people can mend that. */
const REJECT_ERRORS: ReadonlySet<string> = new Set([
  'invalid_grant',
  'invalid_client',
  'unauthorized_client',
  'access_denied',
  'login_required',
  'interaction_required',
  'consent_required',
]);

export interface AuthorizationCode {
  readonly code: string;
  readonly verifier: string;
  readonly redirectUri: string;
}

export const exchangeCode = (
  { tokenUrl, clientId }: GatewayOAuthConfig,
  { code, verifier, redirectUri }: AuthorizationCode,
  client: TokenClient,
): Promise<GatewayOAuthTokens> => {
  const form = {
    grant_type: 'authorization_code',
    code,
    redirect_uri: redirectUri,
    client_id: clientId.trim(),
    code_verifier: verifier,
  };
  return postTokenEndpoint(tokenUrl, form, client);
};

export async function refreshAccessToken(
  config: GatewayOAuthConfig,
  previous: GatewayOAuthTokens,
  client: TokenClient,
): Promise<GatewayOAuthTokens> {
  const { refreshToken } = previous;
  if (!refreshToken) throw new GatewayOAuthError('refresh_rejected', t('没有刷新令牌，需要重新登录'));
  const scope = config.scope.trim();
  const form = {
    grant_type: 'refresh_token',
    refresh_token: refreshToken,
    client_id: config.clientId.trim(),
    ...(scope && { scope }),
  };
  return { refreshToken, ...(await postTokenEndpoint(config.tokenUrl, form, client)) };
}

async function postTokenEndpoint(
  tokenUrl: string,
  form: Readonly<Record<string, string>>,
  { fetch, now }: TokenClient,
): Promise<GatewayOAuthTokens> {
  const isRefresh = form.grant_type === 'refresh_token';
  const fail = (message: string, whenRefreshing: GatewayFailure = 'refresh_transient'): never => {
    throw new GatewayOAuthError(isRefresh ? whenRefreshing : 'token_exchange_failed', message);
  };
  const { status, body } = await post(fetch, tokenUrl, form).catch((error) =>
    fail(t('令牌地址连接失败：{p0}', { p0: userFacingError(error.cause ?? error).slice(0, MAX_DETAIL) })),
  );

  if (status < 200 || status > 299 || !body) {
    const code = text(body?.error);
    const p0 = (text(body?.error_description) || code || `HTTP ${status}`).slice(0, MAX_DETAIL);
    const isRefused = [400, 401].includes(status) && (!code || REJECT_ERRORS.has(code));
    if (isRefresh) fail(t('刷新令牌失败：{p0}', { p0 }), isRefused ? 'refresh_rejected' : 'refresh_transient');
    return fail(t('换取令牌失败：{p0}', { p0 }));
  }
  const accessToken = text(body.access_token).trim();
  if (!accessToken || /[\s\p{Cc}]/u.test(accessToken)) fail(t('令牌地址没有返回可用的 access_token'));
  const type = text(body.token_type).trim().toLowerCase() || 'bearer';
  if (type !== 'bearer') {
    const p0 = type.slice(0, MAX_TYPE);
    fail(t('令牌类型不受支持：{p0}（只支持 Bearer）', { p0 }), 'refresh_rejected');
  }
  const refreshToken = text(body.refresh_token).trim();
  const obtainedAt = now();
  // Some gateways write the number as a text.
  const lifetime = number(Number(body.expires_in));
  return {
    accessToken,
    ...(refreshToken && { refreshToken }),
    ...(lifetime > 0 && { expiresAt: obtainedAt + lifetime * 1000 }),
    obtainedAt,
  };
}

/** The body is absent unless it is a JSON object. */
async function post(request: typeof fetch, url: string, form: Readonly<Record<string, string>>) {
  const answer = await request(url.trim(), {
    method: 'POST',
    headers: { 'content-type': 'application/x-www-form-urlencoded', accept: 'application/json' },
    body: new URLSearchParams(form).toString(),
    // Tokens must not follow to another address.
    redirect: 'manual',
    signal: AbortSignal.timeout(REQUEST_TIMEOUT_MS),
  });
  return { status: answer.status, body: objectIn(await answer.text()) };
}

function objectIn(json: string): Loose | undefined {
  const value = jsonIn(json);
  return isRecord(value) ? value : undefined;
}

/** Nothing without an access token. */
export function parseTokens(stored: string | undefined): GatewayOAuthTokens | undefined {
  const { accessToken, refreshToken, expiresAt, obtainedAt } = objectIn(stored ?? '') ?? {};
  if (!text(accessToken)) return undefined;
  return {
    accessToken: text(accessToken),
    ...(text(refreshToken) && { refreshToken: text(refreshToken) }),
    ...(number(expiresAt) && { expiresAt: number(expiresAt) }),
    obtainedAt: number(obtainedAt),
  };
}
