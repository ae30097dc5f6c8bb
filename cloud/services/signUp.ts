// Opening an account, signing in and setting a new password with a verification code, by e-mail or phone.

import { text } from '../../src/base/loose.ts';
import { type Account, type Accounts, type Identity, identityOf } from '../accounts.ts';
import type { VerificationCodes } from '../codes.ts';
import { type Call, Refusal, type Service } from '../http.ts';
import { hashPassword } from '../passwords.ts';
import type { Sessions } from '../sessions.ts';

/**
 * Lets people open, enter or recover an account by proving with a code that they hold an address
 * or number. The routes pass the request through `provenEmail` or `provenPhone` first, and only
 * the identity these return reaches registering, signing in or resetting. Each of these ends in an
 * open session. The exported helpers also serve the changes that signed-in people make to their
 * profile.
 */
const SECONDS_BETWEEN_MESSAGES = 60;
/** Phones have one kind of code for everything. */
const PHONE_PURPOSE = 'phone';

type Body = Call['body'];

/**
 * Returns nothing and throws on failure, so callers simply go on after it. Target and purpose must
 * be those with which the code was sent.
 */
export function requireCode(codes: VerificationCodes, target: string, purpose: string, { code }: Body): void {
  if (!codes.redeem(target, purpose, text(code))) {
    throw new Refusal(400, 'CODE_INVALID', '验证码不正确或已过期，请重新获取');
  }
}

/**
 * The wait belongs to the number, whoever asks: after 59 seconds a new request is refused, after
 * 60 it passes. All phone routes that use this function share that wait.
 */
export function sendPhoneCode(codes: VerificationCodes, body: Body) {
  const { phone } = identityOf(text(body.phone));
  if (!phone) throw new Refusal(400, 'PHONE_FORMAT_INVALID', '手机号格式不正确');
  if (codes.secondsSinceLast(phone, PHONE_PURPOSE) < SECONDS_BETWEEN_MESSAGES) {
    throw new Refusal(429, 'TOO_MANY_REQUESTS', '验证码发送过于频繁，请稍后再试');
  }
  return codes.send(phone, PHONE_PURPOSE);
}

/** The identity that a request names, once its code has proved that the caller holds it. */
export function provenPhone(codes: VerificationCodes, body: Body): { readonly phone: string } {
  // Text that is no phone number becomes empty, and `sendPhoneCode` never sends a code for that.
  const { phone = '' } = identityOf(text(body.phone));
  requireCode(codes, phone, PHONE_PURPOSE, body);
  return { phone };
}

/**
 * Unlike phones, e-mail has a code for each purpose, so the purpose here must match the one that
 * the client named when it asked for the code.
 */
export function provenEmail(codes: VerificationCodes, body: Body, purpose: string): { readonly email: string } {
  const { email = '' } = identityOf(text(body.email));
  requireCode(codes, email, purpose, body);
  return { email };
}

/**
 * Returns the hash as a piece of an account, ready to be spread into the fields of `add` or
 * `change`. Empty input is refused before any hashing.
 */
export async function newPassword(typed: unknown): Promise<Pick<Account, 'passwordHash'>> {
  if (text(typed) === '') throw new Refusal(400, 'INVALID_REQUEST', '请输入密码');
  return { passwordHash: await hashPassword(text(typed)) };
}

export function signUpService(accounts: Accounts, sessions: Sessions, codes: VerificationCodes): Service {
  function known(identity: Identity): Account {
    const account = accounts.find(identity);
    if (!account) throw new Refusal(400, 'ACCOUNT_NOT_FOUND', '该账号尚未注册');
    return account;
  }

  async function register(identity: Identity, body: Body) {
    const password = await newPassword(body.password);
    // This lookup must stay after the await above. From here to `add` nothing is awaited, so two
    // requests for the same identity cannot both find it free.
    if (accounts.find(identity)) throw new Refusal(409, 'ACCOUNT_EXISTS', '该账号已注册，请直接登录');
    // The nickname stands in for a missing display name. If both are empty, the field is left out
    // below and `accounts.add` gets none.
    const displayName = text(body.displayName) || text(body.nickname);
    const account = accounts.add(identity, {
      ...password,
      nickname: text(body.nickname),
      ...(displayName && { displayName }),
    });
    return { ...sessions.open(account), ...referral(body) };
  }

  // An unknown account is refused before the password is looked at. The tokens are made from the
  // changed account, so they belong to the new password.
  async function resetPassword(identity: Identity, body: Body) {
    return sessions.open(accounts.change(known(identity), await newPassword(body.newPassword)));
  }

  /** A code goes out only where it can be of use: to strangers for opening an account, to members for the rest. */
  function sendEmailCode({ email, purpose }: Body) {
    const identity = identityOf(text(email));
    const isForStrangers = purpose === 'register' || purpose === 'bind';
    // For "register" with a known address both sides are true, for "login" with an unknown one
    // both are false; either way nothing is sent. The reply is still `ok`, and only `delivered`
    // tells the difference.
    if (!identity.email || isForStrangers === Boolean(accounts.find(identity))) return { ok: true, delivered: false };
    return { ...codes.send(identity.email, text(purpose)), delivered: true };
  }

  return {
    routes: [
      ['POST', '/api/auth/email/send-code', ({ body }) => sendEmailCode(body)],
      ['POST', '/api/auth/register', ({ body }) => register(provenEmail(codes, body, 'register'), body)],
      ['POST', '/api/auth/email/login', ({ body }) => sessions.open(known(provenEmail(codes, body, 'login')))],
      ['POST', '/api/auth/email/reset-password', ({ body }) => resetPassword(provenEmail(codes, body, 'reset'), body)],
      ['POST', '/api/auth/sms/send-code', ({ body }) => sendPhoneCode(codes, body)],
      ['POST', '/api/auth/sms/register', ({ body }) => register(provenPhone(codes, body), body)],
      ['POST', '/api/auth/sms/reset-password', ({ body }) => resetPassword(provenPhone(codes, body), body)],
      [
        'POST',
        '/api/auth/sms/verify-and-login',
        ({ body }) => {
          const identity = provenPhone(codes, body);
          // A number without an account gets one on the spot, with no password set.
          return { ...sessions.open(accounts.find(identity) ?? accounts.add(identity)), ...referral(body) };
        },
      ],
      ['GET', '/api/channels/lookup/:code', () => ({ found: false, valid: false })],
    ],
  };
}

/** Nobody hands out invite codes here; the account is opened all the same. */
const referral = ({ channelCode }: Body) =>
  text(channelCode) === '' ? {} : { referralCodeInvalid: true, referralCodeWarning: '邀请码无效，已忽略' };
