// All ways into an account. Whoever comes in is signed in for the whole process at once; their model keys follow by
// themselves.

import { messageOf } from '../../../base/errors/messageOf.ts';
import { userFacingError } from '../../../base/errors/userFacing.ts';
import { type Loose, record, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import { oneOf } from '../../../bridge/payloadChecks.ts';
import { CODE_PURPOSES } from '../../../bridge/vocabulary/account.ts';
import type { AccountContext } from '../accountContext.ts';
import { injectKeysAfterAuth } from '../keysAfterSignIn.ts';
import type { SignInResult } from '../service/signIn.ts';
import { fieldText } from '../userRecord.ts';
import type { DefineCommand } from './accountCommand.ts';
import { emailDomain, isCode, lastDigits, requireCode, requireEmail } from './credentialForms.ts';

/** What the log says of each, and whether the account's default model key is fetched as well. */
const entrances = {
  AUTH_LOGIN: { done: '用户登录成功', failed: '登录失败', includeDefault: true },
  AUTH_EMAIL_CODE_LOGIN: { done: '邮箱验证码登录成功', failed: '邮箱验证码登录失败', includeDefault: false },
  AUTH_REGISTER: { done: '邮箱验证码校验通过并注册成功', failed: '注册失败', includeDefault: true },
  AUTH_SMS_LOGIN: { done: '短信验证码登录成功', failed: '短信验证码登录失败', includeDefault: true },
  AUTH_SMS_REGISTER: { done: 'SMS 注册成功', failed: 'SMS 注册失败', includeDefault: true },
  AUTH_SMS_RESET_PASSWORD: { done: 'SMS 密码重置成功', failed: 'SMS 密码重置失败', includeDefault: false },
  AUTH_EMAIL_RESET_PASSWORD: { done: '邮箱密码重置成功', failed: '邮箱密码重置失败', includeDefault: false },
  AUTH_WECHAT_BIND: { done: '微信绑定邮箱成功', failed: '微信绑定邮箱失败', includeDefault: false },
  AUTH_WECHAT_BIND_PHONE: { done: '微信绑手机号成功', failed: '微信绑手机号失败', includeDefault: true },
} as const;

/**
 * Taken from the table, so an entrance without its log texts and includeDefault doesn't compile.
 */
export type Entrance = keyof typeof entrances;

/** `about` is for the log. */
export function noteSignIn(context: AccountContext, entrance: Entrance, user: unknown, about: Loose): void {
  const { done, includeDefault } = entrances[entrance];
  // A user record without an id still gives a device id, made from the clock, such as
  // device_1700000000000.
  const deviceId = fieldText(record(user).id) || `device_${Date.now()}`;
  // The shared object is changed in place and before the keys are asked for, so the user counts as
  // signed in while they are on their way.
  Object.assign(context.authState, { authenticated: true, deviceId });
  context.log.audit('auth', done, about);
  // Nothing is awaited here: the sign-in is answered without waiting for the model keys.
  injectKeysAfterAuth(context, entrance, includeDefault);
}

/**
 * Only writes the log. Whether the error goes on to the page or becomes an answer is up to the
 * caller.
 */
export function warnOfFailure({ log }: AccountContext, entrance: Entrance, error: unknown, about: Loose): void {
  log.warn('auth', `${entrances[entrance].failed}: ${messageOf(error)}`, about);
}

/**
 * Each command that signs somebody in checks its form first, wraps the service call in `ask` and
 * hands that to enter. A form error thrown before enter is therefore not logged as a failed
 * sign-in.
 */
export function registerSignInCommands(context: AccountContext, command: DefineCommand): void {
  const { authState, log } = context;

  // Runs the service call, notes the sign-in and gives the answer, so that these commands share
  // one order of steps. aboutFailure is what the log gets on failure, the same as `about` unless
  // the command passes another.
  async function enter(entrance: Entrance, ask: () => Promise<SignInResult>, about: Loose, aboutFailure = about) {
    try {
      const entered = await ask();
      // Inside the try as well, so an error thrown while noting the sign-in is logged as a failure
      // and reaches the caller.
      noteSignIn(context, entrance, entered.user, about);
      // authState is spread after noteSignIn has changed it, so the answer says authenticated
      // true. A field that the service gives under the same name wins.
      return { ...authState, ...entered };
    } catch (error) {
      warnOfFailure(context, entrance, error, aboutFailure);
      // Thrown again, since the log entry alone would let the command look successful.
      throw error;
    }
  }

  command('AUTH_LOGIN', { perMinute: 10 }, async (client, { identifier: typed, email, password }) => {
    // Pages may send the name as identifier or as email; identifier wins when both are there.
    const identifier = (text(typed) || text(email)).trim();
    if (!identifier) throw new Error(t('需要手机号或邮箱'));
    if (!text(password)) throw new Error(t('需要密码'));
    // A phone such as 13812345678 is logged as ****5678.
    const shown = identifier.includes('@') ? identifier : `****${identifier.slice(-4)}`;
    const ask = () => client.loginByIdentifier(identifier, text(password));
    // `ok` is taken out of the answer here, unlike in the other entrances. On failure the log gets
    // the last six characters instead, 345678 for the phone above.
    const { ok, ...entered } = await enter(
      'AUTH_LOGIN',
      ask,
      { identifier: shown },
      { identifier: identifier.slice(-6) },
    );
    return entered;
  });

  command('AUTH_EMAIL_SEND_CODE', { perMinute: 12, texts: ['email', 'purpose'] }, async (client, payload) => {
    // Purpose and address are checked before the try, so a malformed request is refused without a
    // log entry about failed sending.
    const purpose = oneOf(CODE_PURPOSES, payload.purpose, 'CODE_PURPOSE_INVALID');
    const email = requireEmail(payload.email);
    const about = { emailDomain: emailDomain(email) };
    try {
      const sent = await client.sendEmailCode(email, purpose);
      // The log gets the domain of the address and the request id, which ties this entry to the
      // service's request.
      log.audit('auth', '邮箱注册验证码已发送', { ...about, requestId: sent.requestId });
      return sent;
    } catch (error) {
      log.warn('auth', `邮箱验证码发送失败: ${messageOf(error)}`, about);
      throw error;
    }
  });

  command('AUTH_EMAIL_CODE_LOGIN', { perMinute: 20, texts: ['email', 'code', 'requestId'] }, (client, payload) => {
    const { email, requestId } = payload;
    // Throws before the service is asked, so a malformed code costs no request.
    const code = requireCode(payload.code);
    const ask = () => client.loginByEmailCode({ email, code, requestId });
    return enter('AUTH_EMAIL_CODE_LOGIN', ask, { emailDomain: emailDomain(email) });
  });

  command(
    'AUTH_REGISTER',
    { perMinute: 5, texts: ['email', 'password', 'code', 'requestId'] },
    async (client, payload) => {
      const { email, password, code, requestId } = payload;
      // Form errors are answered as ok false with a code here, where the other entrances throw, so
      // the page can tell a malformed code from one that was never requested.
      if (!isCode(code)) return { ok: false, code: 'CODE_FORMAT_INVALID', error: t('验证码必须为 6 位数字') };
      if (!requestId.trim()) return { ok: false, code: 'CODE_NOT_FOUND', error: t('请先获取邮箱验证码') };
      // isCode only judges the code, so blanks around it are still to be removed. Both fields
      // follow the spread and can't be overwritten by it.
      const registration = { ...registrationFields(payload), code: code.trim(), requestId };
      const ask = () => client.register(email, password, registration);
      try {
        // The await is needed: without it a rejected promise would be returned past this catch and
        // the page would get an error instead of ok false.
        return await enter('AUTH_REGISTER', ask, { emailDomain: emailDomain(email) });
      } catch (error) {
        // enter has logged the failure by now; only the text for the page is made here.
        return { ok: false, error: userFacingError(error, t('注册失败')) };
      }
    },
  );

  // To a signed-in user's new number, else to the number that wants to come in.
  command('AUTH_SMS_SEND_CODE', { perMinute: 12, texts: ['phone'] }, (client, { phone }) =>
    authState.authenticated ? client.sendPhoneCode(phone.trim()) : client.sendSmsCode(phone.trim()),
  );

  command('AUTH_SMS_LOGIN', { perMinute: 20, texts: ['phone', 'code'] }, (client, payload) => {
    const { phone, requestId, channelCode } = payload;
    const code = requireCode(payload.code);
    // A missing requestId is passed as undefined, but a missing channelCode as an empty string.
    const ask = () => client.smsLogin(phone.trim(), code, text(requestId) || undefined, text(channelCode));
    return enter('AUTH_SMS_LOGIN', ask, { phone: lastDigits(phone) });
  });

  command('AUTH_SMS_REGISTER', { perMinute: 10, texts: ['phone', 'code', 'password'] }, (client, payload) => {
    const { phone, code, password } = payload;
    const email = text(payload.email) || undefined;
    const ask = () => client.smsRegister({ ...registrationFields(payload), phone, code, password, email });
    // The address is optional with a phone, so the log says (none) where there is no domain.
    return enter('AUTH_SMS_REGISTER', ask, { phone: lastDigits(phone), emailDomain: emailDomain(email) || '(none)' });
  });

  // A reset goes through enter like a login, so whoever sets a new password is signed in
  // afterwards. The same holds for the reset by email.
  command('AUTH_SMS_RESET_PASSWORD', { perMinute: 10, texts: ['phone', 'code', 'newPassword'] }, (client, payload) => {
    const { phone, code, newPassword } = payload;
    const ask = () => client.smsResetPassword({ phone, code, newPassword });
    return enter('AUTH_SMS_RESET_PASSWORD', ask, { phone: lastDigits(phone) });
  });

  command(
    'AUTH_EMAIL_RESET_PASSWORD',
    { perMinute: 10, texts: ['email', 'code', 'newPassword'] },
    (client, payload) => {
      const { code, newPassword } = payload;
      // Checked outside `ask`, so a malformed address throws before the service is called and
      // before enter could log it.
      const email = requireEmail(payload.email);
      const ask = () => client.emailResetPassword({ email, code, newPassword });
      return enter('AUTH_EMAIL_RESET_PASSWORD', ask, { emailDomain: emailDomain(email) });
    },
  );
}

/**
 * As const, so that the type below is made of these very names and a new field needs adding only
 * here.
 */
const optionalFields = ['username', 'nickname', 'birthday', 'displayName', 'channelCode'] as const;

/**
 * Takes over only the listed fields. A payload with nickname Anna and an empty username gives
 * nickname Anna and undefined for the other four, so blanks are not sent as chosen values.
 */
const registrationFields = (payload: Loose): { [field in (typeof optionalFields)[number]]?: string } =>
  Object.fromEntries(optionalFields.map((field) => [field, text(payload[field]) || undefined]));
