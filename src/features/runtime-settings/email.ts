// The account that sends mails for AI employees. A password that isn't typed anew stays, with its servers; it is shown only to
// whoever proves to be the computer's user.

import { CodedError } from '../../base/codedError.ts';
import { messageOf } from '../../base/errors/messageOf.ts';
import { audit } from '../../base/log/auditTrail.ts';
import { present, text } from '../../base/loose.ts';
import { t } from '../../base/texts/translate.ts';
import type { Registrar } from '../../bridge/handlers.ts';
import { validatePayload } from '../../bridge/payloadChecks.ts';
import type { RevealedPassword } from '../../bridge/requests/runtimeSettings.ts';
import type { RequireLocalIdentity } from '../../core/models/settings/localIdentity.ts';
import { type Credentials, readCredentials, writeCredentials } from '../../core/runtime/credentialsFile.ts';
import { pipPythonIn } from './databasePython.ts';
import type { CommandNeeds } from './register.ts';

export interface EmailCommandNeeds extends CommandNeeds {
  readonly requireLocalIdentity: RequireLocalIdentity;
}

const SECTION = 'email';
const SMTP_PORT = '465';
const IMAP_PORT = '993';
const IMAP_VARIABLES = ['EMAIL_IMAP_HOST', 'EMAIL_IMAP_PORT'];

export function registerEmailCommands({ handle }: Registrar, needs: EmailCommandNeeds): void {
  const { door, log, scope } = needs;

  handle('YELVO_API_SETTINGS_GET', () => {
    door.ensureAuth();
    const stored = readCredentials(scope, SECTION);
    return {
      email: {
        address: stored.EMAIL_ADDRESS ?? '',
        smtpHost: stored.EMAIL_SMTP_HOST ?? '',
        smtpPort: stored.EMAIL_SMTP_PORT ?? '',
        imapHost: stored.EMAIL_IMAP_HOST ?? '',
        imapPort: stored.EMAIL_IMAP_PORT ?? '',
        hasPassword: Boolean(stored.EMAIL_PASSWORD),
      },
      pipPython: pipPythonIn(scope),
    };
  });

  handle('YELVO_API_EMAIL_CONFIGURE', async (payload) => {
    validatePayload(payload, 'YELVO_API_EMAIL_CONFIGURE', { address: 'string', smtpHost: 'string' });
    door.ensureAuth();
    const account = accountFrom(payload, readCredentials(scope, SECTION));
    writeCredentials(scope, SECTION, account);
    const remove = IMAP_VARIABLES.filter((name) => account[name] === undefined);
    door.tellAgentHome(
      { set: account, remove },
      'email .env 写入失败（platform-credentials 已写，yelvo-api 路径仍可用）',
    );
    const [passwordSet, imap] = [account.EMAIL_PASSWORD !== '', account.EMAIL_IMAP_HOST !== undefined];
    const { EMAIL_ADDRESS: address, EMAIL_SMTP_HOST: smtpHost } = account;
    log.audit('yelvo-api', '保存邮件发送配置', { address, smtpHost, passwordSet, imap });
    const restarted = await door.restartRuntime('email', 'email 配置后重启 yelvo-api 失败（下次重启生效）');
    const message = restarted ? t('邮件配置已保存并生效（运行时已重启）') : t('邮件配置已保存，下次服务重启后生效');
    return { ok: true, restarted, message };
  });

  handle('YELVO_API_EMAIL_PASSWORD_REVEAL', async () => {
    door.ensureAuth();
    return revealPassword(needs);
  });
}

function accountFrom(given: Readonly<Record<string, unknown>>, before: Credentials): Credentials {
  /** What isn't said stays as it was. */
  const value = (field: string, variable: string) => text(given[field] ?? before[variable]).trim();
  const [smtpHost, imapHost] = [text(given.smtpHost).trim(), value('imapHost', 'EMAIL_IMAP_HOST')];
  const servers = [before.EMAIL_SMTP_HOST, before.EMAIL_IMAP_HOST, ''];
  const isTyped = text(given.password).trim() !== '';
  // Whoever may not see it could have it sent to a server of his own.
  if (!isTyped && before.EMAIL_PASSWORD && ![smtpHost, imapHost].every((host) => servers.includes(host))) {
    throw new CodedError('PASSWORD_OF_OTHER_SERVER', t('已保存的密码不会发给别的服务器。请重新填写密码'));
  }
  return present({
    EMAIL_ADDRESS: text(given.address).trim(),
    EMAIL_SMTP_HOST: smtpHost,
    EMAIL_SMTP_PORT: value('smtpPort', 'EMAIL_SMTP_PORT') || SMTP_PORT,
    EMAIL_PASSWORD: text(given.password).trim() || (before.EMAIL_PASSWORD ?? ''),
    ...(imapHost && {
      EMAIL_IMAP_HOST: imapHost,
      EMAIL_IMAP_PORT: value('imapPort', 'EMAIL_IMAP_PORT') || IMAP_PORT,
    }),
  });
}

/** Every request is audited, refused ones too. */
async function revealPassword({ log, requireLocalIdentity, scope }: EmailCommandNeeds): Promise<RevealedPassword> {
  const entry = { actor: 'user', action: 'secret.view', subject: 'email:EMAIL_PASSWORD' };
  const identity = await requireLocalIdentity('secret-reveal');
  if (!identity.ok) {
    const { message = 'IDENTITY_REQUIRED' } = identity;
    audit({ ...entry, result: 'deny', reason: message });
    return { ok: false, password: '', reason: 'IDENTITY_REQUIRED', message };
  }
  const proof = `identity=${identity.method}`;
  let password = '';
  try {
    password = readCredentials(scope, SECTION).EMAIL_PASSWORD ?? '';
  } catch (error) {
    log.warn('yelvo-api', '邮箱密码读取失败', { error: messageOf(error) });
    audit({ ...entry, result: 'fail', reason: `READ_FAILED · ${proof}` });
    return { ok: false, password: '', reason: 'READ_FAILED' };
  }
  if (password === '') {
    audit({ ...entry, result: 'fail', reason: `NOT_CONFIGURED · ${proof}` });
    return { ok: false, password: '', reason: 'NOT_CONFIGURED' };
  }
  audit({ ...entry, result: 'ok', reason: proof });
  return { ok: true, password };
}
