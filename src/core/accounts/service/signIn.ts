// All ways in: with a password, with a code, by opening an account, by setting a new password. Each saves the service's
// reply as the new session.

import { CodedError } from '../../../base/codedError.ts';
import { record, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { User } from '../../../bridge/requests/account.ts';
import { fieldText, shownUser } from '../userRecord.ts';
import type { ServiceClient } from './client.ts';
import { isServiceReply, refusalIn, sanitizeAuthUserMessage } from './errors.ts';
import { invitation } from './inviteCode.ts';

export interface SignInResult {
  readonly ok: true;
  /** As the sign-in told it; the full record follows in the background. */
  readonly user: User;
  /** The account was opened, but the invite code didn't count. */
  readonly referralCodeInvalid?: true;
  readonly referralCodeWarning?: string;
}

export interface RegisterOptions {
  readonly code?: string;
  readonly requestId?: string;
  readonly username?: string;
  readonly nickname?: string;
  /** YYYY-MM-DD. */
  readonly birthday?: string;
  readonly displayName?: string;
  readonly channelCode?: string;
}

export interface SmsRegistration {
  readonly phone: string;
  readonly code: string;
  readonly password: string;
  readonly email?: string;
  readonly nickname?: string;
  readonly channelCode?: string;
}

export const normalizeEmail = (typed: string): string => typed.trim().toLowerCase();
/** Absent fields are not sent. */
const unlessBlank = (typed?: string) => fieldText(typed) || undefined;

/** What the service says to somebody who isn't signed in is about what they typed. */
function failInPlainWords(error: unknown): never {
  if (isServiceReply(error) && error.status < 500) throw error;
  const code = text(record(error).code, 'SIGN_IN_FAILED');
  throw new CodedError(code, sanitizeAuthUserMessage(error, t('登录没有成功，请重试')), { cause: error });
}

export function signInOperations({ config, apiRequest, normalizeAndSave, tryRefreshAndMe }: ServiceClient) {
  async function enter(path: string, body: object, emailFallback = ''): Promise<SignInResult> {
    const reply = record(await apiRequest('POST', path, { body }).catch(failInPlainWords));
    if (reply.ok === false) throw refusalIn(reply, { code: 'SIGN_IN_REFUSED', said: t('登录没有成功，请重试') });
    // Keys of model providers may come with the record; they stay here.
    const { providerConfigs, ...saved } = (await normalizeAndSave(reply, emailFallback).catch(failInPlainWords)).user;
    const user = shownUser(saved);
    void tryRefreshAndMe();
    if (!reply.referralCodeInvalid) return { ok: true, user };
    return { ok: true, user, referralCodeInvalid: true, referralCodeWarning: text(reply.referralCodeWarning) };
  }

  const withBrand = (body: object) => (config.brand ? { ...body, brand: config.brand } : body);

  return {
    login: (email: string, password: string) => enter('/api/auth/login', { email, password }, email),

    /** With a phone number or an e-mail address. */
    loginByIdentifier: (identifier: string, password: string) =>
      enter('/api/auth/login', { identifier, password }, identifier.includes('@') ? identifier : ''),

    loginByEmailCode({ email: typed, code, requestId }: { email: string; code: string; requestId: string }) {
      const email = normalizeEmail(typed);
      return enter('/api/auth/email/login', { email, code, requestId }, email);
    },

    register(email: string, password: string, options: RegisterOptions = {}) {
      const { code, requestId, birthday, displayName, channelCode } = options;
      const nickname = unlessBlank(options.nickname);
      const username = unlessBlank(options.username);
      const body = {
        email: normalizeEmail(email),
        password,
        code,
        requestId,
        ...invitation(channelCode),
        username,
        nickname,
        birthday: unlessBlank(birthday),
        displayName: nickname ?? unlessBlank(displayName) ?? username,
      };
      return enter('/api/auth/register', withBrand(body), email);
    },

    smsRegister: (input: SmsRegistration) =>
      enter('/api/auth/sms/register', withBrand({ ...input, ...invitation(input.channelCode) })),

    /** Opens an account for a number that has none. */
    smsLogin: (phone: string, code: string, requestId?: string, channelCode?: string) =>
      enter('/api/auth/sms/verify-and-login', withBrand({ phone, code, requestId, ...invitation(channelCode) })),

    emailResetPassword(input: { email: string; code: string; newPassword: string }) {
      const email = normalizeEmail(input.email);
      return enter('/api/auth/email/reset-password', { ...input, email }, email);
    },

    smsResetPassword: (input: { phone: string; code: string; newPassword: string }) =>
      enter('/api/auth/sms/reset-password', input),
  };
}
