// Keeps the session current: who the user is, and tokens that the service accepts. Only the service's own refusal ends a
// session; one that can't be reached signs nobody out.

import { messageOf } from '../../../base/errors/messageOf.ts';
import type { Loose } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import { isUserProfile } from '../userRecord.ts';
import { diagnose, notify } from './diagnostics.ts';
import { type AuthHttpError, isServiceReply, refusesToken, signInChanged, signInExpired } from './errors.ts';
import type { ServiceRequests } from './request.ts';
import { isSameAccount, type SavedSession } from './savedSession.ts';
import type { AuthSession } from './sessionFile.ts';
import { sharedRun } from './sharedRun.ts';
import { normalizePayload } from './tokenReply.ts';

const ME_PATH = '/api/auth/me';

export interface RenewalConfig {
  /** Receives every user record that the service sent for the signed-in account. */
  readonly onMePayload?: (payload: Loose) => unknown;
  /** Receives the user as saved after a refresh. */
  readonly onIdentityRefreshed?: (user: Loose | null) => unknown;
  /** The session ended by itself: the service refused it, or it is past its greatest age. The message is for people. */
  readonly onSessionEvicted?: (message: string) => unknown;
}

export interface Renewal {
  /** The user as the service knows them now, else as last saved; nothing when signed out. Never fails. */
  fetchMe(): Promise<Loose | null>;
  /**
   * Gives the session once its token is known to be good, or as it is while the service can't be reached; nothing when
   * it ended or could not be renewed. Never fails.
   */
  tryRefreshAndMe(options?: { forceTokenRefresh?: boolean }): Promise<AuthSession | null>;
  /** Lays a user record from the service over the saved one; false when it is none, or somebody else's. */
  applyMePayload(reply: unknown, options?: { identityEvent?: boolean }): boolean;
  /**
   * Runs it once more after a renewal when the service answers 401, but never for another sign-in. It must read the access
   * token afresh.
   */
  withRetryOn401<T>(operation: () => Promise<T>): Promise<T>;
}

export function renewal(
  config: RenewalConfig,
  { apiRequest }: ServiceRequests,
  { readSession, sessionEpoch, writeSession, clearSession }: SavedSession,
): Renewal {
  const askMe = ({ accessToken }: AuthSession) => apiRequest('GET', ME_PATH, { bearer: accessToken });

  function applyMePayload(reply: unknown, { identityEvent = false } = {}): boolean {
    if (!isUserProfile(reply)) {
      diagnose(`${ME_PATH} 回包不是用户资料，忽略:`, JSON.stringify(reply)?.slice(0, 120));
      return false;
    }
    // The one saved now: its tokens may be newer than those that the request was sent with.
    const session = readSession();
    if (!session) return false;
    if (!isSameAccount(session, { ...session, user: reply })) {
      diagnose(`${ME_PATH} 回包身份与当前会话不一致，忽略`);
      return false;
    }
    writeSession({ ...session, user: { ...session.user, ...reply } });
    notify('onMePayload', config.onMePayload, reply);
    if (identityEvent) notify('onIdentityRefreshed', config.onIdentityRefreshed, readSession()?.user ?? null);
    return true;
  }

  async function fetchMeOnce(): Promise<Loose | null> {
    const session = readSession();
    if (!session) return null;
    const epoch = sessionEpoch();
    try {
      const reply = await askMe(session);
      if (epoch === sessionEpoch()) applyMePayload(reply);
    } catch (error) {
      if (refusesToken(error)) await tryRefreshAndMe();
      else diagnose('fetchMe 失败，返回缓存用户:', error);
    }
    return readSession()?.user ?? null;
  }

  async function refreshAndMe({ forceTokenRefresh = false } = {}): Promise<AuthSession | null> {
    const session = readSession();
    if (!session) return null;
    const epoch = sessionEpoch();
    const isOver = () => {
      if (epoch === sessionEpoch()) return false;
      diagnose('续签期间检测到登出或换账号登录，丢弃本轮结果（不回写、不发事件）');
      return true;
    };

    if (!forceTokenRefresh || !session.refreshToken) {
      try {
        const reply = await askMe(session);
        if (isOver()) return null;
        if (reply) {
          applyMePayload(reply, { identityEvent: true });
          return readSession();
        }
      } catch (error) {
        if (isOver()) return null;
        if (!refusesToken(error)) {
          diagnose(`${ME_PATH} 暂时不可达（${messageOf(error)}），保留会话不刷新`);
          return readSession();
        }
        diagnose(`accessToken 已失效（${error.status}），尝试续签`);
      }
    }
    return renewTokens(session, isOver);
  }

  async function renewTokens(refused: AuthSession, isOver: () => boolean): Promise<AuthSession | null> {
    const { refreshToken } = refused;
    if (!refreshToken) return evict(refused, t('登录已失效，请重新登录'));
    try {
      const renewed = normalizePayload(await apiRequest('POST', '/api/auth/refresh', { body: { refreshToken } }));
      if (isOver()) return null;
      if (!renewed.accessToken) throw new Error(t('刷新失败'));
      const current = readSession();
      if (!current || isReplaced(current, refused)) return current;
      const { accessToken } = renewed;
      writeSession({ ...current, accessToken, refreshToken: renewed.refreshToken || refreshToken });
      diagnose('accessToken 刷新成功');
    } catch (error) {
      if (isOver()) return null;
      if (!refusesToken(error)) {
        diagnose('刷新令牌失败（可能是网络问题），保留会话等待下次重试:', error);
        return null;
      }
      diagnose('refreshToken 被服务端拒绝，清除会话:', `${error.status} ${error.message}`);
      return evict(refused, saidByService(error) || t('登录已失效'));
    }
    return withCurrentUser(isOver);
  }

  async function withCurrentUser(isOver: () => boolean): Promise<AuthSession | null> {
    const session = readSession();
    try {
      const reply = session && (await askMe(session));
      if (isOver()) return null;
      applyMePayload(reply, { identityEvent: true });
    } catch (error) {
      if (isOver()) return null;
      diagnose(`续签后 ${ME_PATH} 拉取失败，保留已续签会话:`, error);
    }
    return readSession();
  }

  /** Ends the session, unless new tokens have taken the place of the refused ones, as after a change of password. */
  function evict(refused: AuthSession, message: string): AuthSession | null {
    const current = readSession();
    if (current && isReplaced(current, refused)) return current;
    clearSession();
    notify('onSessionEvicted', config.onSessionEvicted, message);
    return null;
  }

  const fetchMe = sharedRun('fetchMe', sessionEpoch, fetchMeOnce);
  const tryRefreshAndMe = sharedRun('tryRefreshAndMe', sessionEpoch, refreshAndMe);

  async function withRetryOn401<T>(operation: () => Promise<T>): Promise<T> {
    const epoch = sessionEpoch();
    // The operation may carry what belongs to the account for which it began.
    const requireSameSignIn = () => {
      if (epoch !== sessionEpoch()) throw signInChanged();
    };
    try {
      return await operation();
    } catch (error) {
      if (!isUnauthorized(error)) throw error;
    }
    requireSameSignIn();
    const renewed = await tryRefreshAndMe();
    if (!renewed) throw signInExpired();
    requireSameSignIn();
    try {
      return await operation();
    } catch (error) {
      throw isUnauthorized(error) ? signInExpired() : error;
    }
  }

  return { fetchMe, tryRefreshAndMe, applyMePayload, withRetryOn401 };
}

const isReplaced = (current: AuthSession, earlier: AuthSession) => current.accessToken !== earlier.accessToken;
const isUnauthorized = (error: unknown) => isServiceReply(error) && error.status === 401;

/** Without words of its own, the service's status stands in their place. */
const saidByService = ({ message }: AuthHttpError) => (/^HTTP \d/.test(message) ? '' : message);
