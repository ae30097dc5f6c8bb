// What every operation on the account and billing services builds on: requests, the saved session, its renewal, and the
// two ways in which a reply becomes a session.

import { CodedError } from '../../../base/codedError.ts';
import { type Loose, record, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import { deriveAccountKey, isUserProfile } from '../userRecord.ts';
import { AutomaticRenewal } from './automaticRenewal.ts';
import { diagnose, notify } from './diagnostics.ts';
import { type Renewal, type RenewalConfig, renewal } from './renewal.ts';
import { type RequestConfig, type ServiceRequests, serviceRequests } from './request.ts';
import { isSameAccount, type SavedSession, type SessionConfig, savedSession } from './savedSession.ts';
import type { AuthSession } from './sessionFile.ts';
import { accountApiKey, normalizePayload } from './tokenReply.ts';

export interface AuthConfig extends RequestConfig, SessionConfig, RenewalConfig {
  /** Development only: reports a signed-in user whatever is saved. */
  readonly skipAuth?: boolean;
  /** Makes the home of the user who signs in the active one, before the session is written there. */
  readonly onResolveAccountHome?: (user: Loose) => void;
}

export interface ServiceClient extends ServiceRequests, SavedSession, Renewal {
  readonly config: AuthConfig;
  /** Saves the reply to a sign-in as the new session. Fails while nobody can say whose it is. */
  normalizeAndSave(reply: unknown, emailFallback?: string): Promise<AuthSession>;
  /** Saves new tokens and user fields for the account that `current` belongs to. */
  mergeAndSaveCurrentSession(current: AuthSession, reply: unknown, emailFallback?: string): AuthSession;
}

export function serviceClient(config: AuthConfig): ServiceClient {
  const requests = serviceRequests(config);
  const { beginSession, ...saved } = savedSession(config, {
    written: () => automaticRenewal.arm(),
    ended: () => automaticRenewal.stop(),
    expired: () => notify('onSessionEvicted', config.onSessionEvicted, t('登录已过期，请重新登录')),
  });
  const renewing = renewal(config, requests, saved);
  const automaticRenewal = new AutomaticRenewal(
    () => saved.readSession()?.accessToken,
    () => renewing.tryRefreshAndMe({ forceTokenRefresh: true }),
  );

  /** The home follows from the user. */
  async function userOf(bearer: string): Promise<Loose> {
    const user = await requests.apiRequest('GET', '/api/auth/me', { bearer });
    if (isUserProfile(user) && deriveAccountKey(user)) return user;
    throw new CodedError('SIGN_IN_WITHOUT_USER', t('账号服务没有说明这是哪个账号，请稍后重试'));
  }

  async function normalizeAndSave(reply: unknown, emailFallback = ''): Promise<AuthSession> {
    const { accessToken, refreshToken, user } = normalizePayload(reply);
    if (!accessToken) throw new Error(t('服务器未返回 accessToken'));
    const session = {
      accessToken,
      refreshToken,
      user: withEmail(user && deriveAccountKey(user) ? user : await userOf(accessToken), emailFallback),
      defaultApiKey: accountApiKey(record(reply).defaultApiKey),
      loginAt: Date.now(),
    };
    beginSession(session, () => {
      try {
        config.onResolveAccountHome?.(session.user);
      } catch (error) {
        diagnose('onResolveAccountHome 回调抛错（忽略）:', error);
      }
    });
    return session;
  }

  function mergeAndSaveCurrentSession(current: AuthSession, reply: unknown, emailFallback = ''): AuthSession {
    const { accessToken, refreshToken, user } = normalizePayload(reply);
    // The one saved now may hold tokens that were renewed while the request ran.
    const latest = saved.readSession();
    const base = latest && isSameAccount(latest, current) ? latest : current;
    const session = {
      ...base,
      accessToken: accessToken || base.accessToken,
      refreshToken: refreshToken || base.refreshToken,
      user: withEmail({ ...base.user, ...user }, emailFallback),
      defaultApiKey: accountApiKey(record(reply).defaultApiKey) ?? base.defaultApiKey,
    };
    if (saved.writeSession(session)) void renewing.tryRefreshAndMe();
    return session;
  }

  return { config, ...requests, ...saved, ...renewing, normalizeAndSave, mergeAndSaveCurrentSession };
}

const withEmail = (user: Loose, email: string): Loose => (email && !text(user.email) ? { ...user, email } : user);
