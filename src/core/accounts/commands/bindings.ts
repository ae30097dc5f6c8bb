// Further ways to sign in: a phone number or an e-mail address for the account in use, and an account for a WeChat
// identity that has none yet. No token that comes with an answer reaches the page.

import { CodedError } from '../../../base/codedError.ts';
import { userFacingError } from '../../../base/errors/userFacing.ts';
import { type Loose, record, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { AccountContext } from '../accountContext.ts';
import { type DefineCommand, refused } from './accountCommand.ts';
import { emailDomain, isCode, isMainlandMobile, lastDigits, requireCode } from './credentialForms.ts';
import { type Entrance, noteSignIn, warnOfFailure } from './signIn.ts';

/** Ways to bind a phone number that need a code. */
const modesWithCode: readonly string[] = ['register', 'switch'];

export function registerBindingCommands(context: AccountContext, command: DefineCommand): void {
  const { authState, log } = context;

  // Both WeChat commands end here, and they differ only in `ask` and in what the log may hold. A
  // failure becomes an answer for the form instead of a rejection.
  async function bindWechat(entrance: Entrance, ask: () => Promise<Loose>, about: Loose) {
    try {
      const reply = await ask();
      // An answer can be fine and still bring no session, so only one with an access token counts
      // as a sign-in. This has to read the reply before the tokens are taken out.
      if (reply.ok === true && reply.accessToken) noteSignIn(context, entrance, reply.user, about);
      return withoutSecrets(reply);
    } catch (error) {
      warnOfFailure(context, entrance, error, about);
      return refused('BIND_FAILED', userFacingError(error, t('绑定失败')));
    }
  }

  // `as const` keeps the names as literals, so that the payload's fields are typed as the strings
  // that the command has checked.
  const wechatEmail = ['bindToken', 'email', 'password', 'mode'] as const;
  command('AUTH_WECHAT_BIND', { perMinute: 10, texts: wechatEmail }, (client, payload) => {
    const { bindToken, email, password, mode } = payload;
    const displayName = text(payload.displayName) || undefined;
    const ask = () => client.wechatBind({ bindToken, email, password, mode, displayName });
    return bindWechat('AUTH_WECHAT_BIND', ask, { emailDomain: emailDomain(email), mode });
  });

  const wechatPhone = ['bindToken', 'phone', 'password', 'mode'] as const;
  command('AUTH_WECHAT_BIND_PHONE', { perMinute: 10, texts: wechatPhone }, (client, payload) => {
    const { bindToken, phone, password, mode } = payload;
    // The code is not among the required texts because only some modes need it, so it may be
    // absent here and then becomes an empty string.
    const code = String(payload.code ?? '').trim();
    // In mode "switch" a code of five digits is refused here, before the service is asked. Other
    // modes go on without one.
    if (modesWithCode.includes(mode) && !isCode(code)) {
      return refused('CODE_REQUIRED', t('{p0} 模式需要 6 位短信验证码', { p0: mode }));
    }
    const ask = () => client.wechatBindPhone({ bindToken, phone, password, mode, code: code || undefined });
    return bindWechat('AUTH_WECHAT_BIND_PHONE', ask, { phone: lastDigits(phone), mode });
  });

  command('AUTH_BIND_PHONE', { perMinute: 10, texts: ['phone', 'code'] }, async (client, payload) => {
    // Trimmed before the checks, since people paste numbers and codes with spaces around them.
    const [phone, code] = [payload.phone.trim(), payload.code.trim()];
    if (!isMainlandMobile(phone)) return refused('PHONE_FORMAT_INVALID', t('仅支持中国大陆手机号'));
    if (!isCode(code)) return refused('CODE_FORMAT_INVALID', t('请输入 6 位验证码'));
    try {
      const reply = await client.bindPhone({ phone, code, requestId: text(payload.requestId) || undefined });
      // The audit log gets the last digits only, and nothing when the service declined.
      if (reply.ok === true) log.audit('auth', '手机号已绑定/更换', { phone: lastDigits(phone) });
      return withoutSecrets(reply);
    } catch (error) {
      return refused('BIND_PHONE_FAILED', userFacingError(error, t('绑定手机号失败')));
    }
  });

  const emailBinding = ['email', 'password', 'code', 'requestId'] as const;
  command('AUTH_EMAIL_BIND', { perMinute: 10, texts: emailBinding }, async (client, payload) => {
    // Unlike the commands above, this one rejects instead of answering with a refusal, so its
    // caller has to catch the error.
    if (!authState.authenticated) throw new CodedError('AUTH_REQUIRED', t('请先登录账号'));
    const { email, password, requestId } = payload;
    const bound = await client.bindEmail({ email, password, code: requireCode(payload.code), requestId });
    log.audit('auth', '已登录账号绑定邮箱成功', { emailDomain: emailDomain(email) });
    return bound;
  });
}

/**
 * Both spellings are listed because names are compared exactly.
 */
const secretNames: ReadonlySet<string> = new Set([
  'accessToken',
  'access_token',
  'token',
  'refreshToken',
  'refresh_token',
  'defaultApiKey',
]);

/**
 * Drops the secret names from the reply and the provider settings, which can hold keys, from its
 * user. { ok, accessToken, user: { id, providerConfigs } } becomes { ok, user: { id } }, and a
 * reply without a user gets no `user` field.
 */
function withoutSecrets(reply: Loose): Loose {
  const { user, ...told } = Object.fromEntries(Object.entries(reply).filter(([name]) => !secretNames.has(name)));
  const { providerConfigs, ...shown } = record(user);
  return user ? { ...told, user: shown } : told;
}
