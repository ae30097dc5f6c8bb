// What signed-in people change about their own account: password, phone, e-mail address, name and picture. The saved
// session shows a change at once; one whose reply comes after a sign-out changes nothing.

import { CodedError } from '../../../base/codedError.ts';
import { type Loose, record } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { User } from '../../../bridge/requests/account.ts';
import { shownUser } from '../userRecord.ts';
import { codeSent } from './codes.ts';
import { refusalIn } from './errors.ts';
import type { SignedInClient } from './signedInRequests.ts';
import { normalizeEmail } from './signIn.ts';
import { normalizePayload } from './tokenReply.ts';

export interface EmailBinding {
  readonly email: string;
  /** From now on the one for signing in with this address. */
  readonly password: string;
  readonly code: string;
  readonly requestId: string;
}

export interface ProfilePatch {
  readonly displayName?: string;
  readonly nickname?: string;
  /** Null takes the picture away. */
  readonly avatar?: string | null;
}

export function loginMethodOperations(client: SignedInClient) {
  const { apiRequest, beginRoundTrip, clearSession, mergeAndSaveCurrentSession, withRetryOn401 } = client;

  /** Gives the service's reply; `change` tells what a good one means for the saved user. */
  async function edit(
    method: string,
    path: string,
    body?: object,
    change?: (user: Loose, told: Loose) => Loose,
  ): Promise<Loose> {
    const trip = beginRoundTrip();
    if (!trip) return notSignedIn();
    const reply = record(await apiRequest(method, path, { bearer: trip.session.accessToken, body }));
    if (reply.ok && change) trip.writeBack((saved) => ({ ...saved, user: change(saved.user, record(reply.user)) }));
    return reply;
  }

  return {
    bindEmail({ email: typed, password, code, requestId }: EmailBinding): Promise<{ ok: true; user: User }> {
      const email = normalizeEmail(typed);
      return withRetryOn401(async () => {
        const session = client.readSession();
        if (!session) throw new CodedError('AUTH_REQUIRED', t('请先登录账号'));
        const body = { email, password, code, requestId };
        const reply = record(await apiRequest('POST', '/api/auth/email/bind', { bearer: session.accessToken, body }));
        if (reply.ok === false) throw refusalIn(reply, { code: 'BIND_FAILED', said: t('绑定失败') });
        const { providerConfigs, ...user } = mergeAndSaveCurrentSession(session, reply, email).user;
        return { ok: true, user: shownUser(user) };
      });
    },

    /** The service ends every earlier sign-in. This one goes on with the new tokens; without any it ends as well. */
    async changePassword({ newPassword }: { newPassword: string }): Promise<Loose> {
      const trip = beginRoundTrip();
      if (!trip) return notSignedIn();
      const { session } = trip;
      const options = { bearer: session.accessToken, body: { newPassword } };
      const reply = record(await apiRequest('POST', '/api/auth/me/password', options));
      if (!reply.ok) return reply;
      if (normalizePayload(reply).accessToken) {
        mergeAndSaveCurrentSession(session, reply);
        return reply;
      }
      if (trip.isCurrent()) clearSession();
      return { ...reply, loggedOut: true };
    },

    /** To the new number, which proves that the user holds it. */
    sendPhoneCode: async (phone: string) => codeSent(await edit('POST', '/api/auth/me/phone/send-code', { phone })),

    bindPhone: (input: { phone: string; code: string; requestId?: string }) =>
      edit('POST', '/api/auth/me/phone', input, (user, { phone }) => (phone ? { ...user, phone } : user)),

    unbindLoginMethod: (method: 'wechat' | 'email') =>
      edit('DELETE', `/api/auth/me/login-methods/${encodeURIComponent(method)}`, undefined, (user) =>
        method === 'wechat' ? { ...user, openid: undefined } : { ...user, email: undefined },
      ),

    updateProfile: (patch: ProfilePatch) => edit('PATCH', '/api/auth/me', patch, withProfile),
  };
}

const notSignedIn = () => ({ ok: false, code: 'NOT_LOGGED_IN', msg: t('请先登录') });

/** What the service doesn't mention stays; a picture that it calls null is gone. */
function withProfile(user: Loose, told: Loose): Loose {
  const { avatar = user.avatar } = told;
  return {
    ...user,
    displayName: told.displayName ?? user.displayName,
    nickname: told.nickname ?? user.nickname,
    avatar: avatar ?? undefined,
  };
}
