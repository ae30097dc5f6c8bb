// The account that employees send mail from. It is tried before it is stored.

import { t } from '../../../base/texts/translate.ts';
import type { DependencyAsk, RequirementCheck } from './ask.ts';

/**
 * The port stays text, as it was typed or looked up; `keep` lets through two to five digits.
 */
export interface MailAccount {
  readonly address: string;
  readonly password: string;
  readonly smtpHost: string;
  readonly smtpPort: string;
}

/**
 * `keep` calls `verify` first and `save` only when that gave no reason.
 */
export interface MailSetUp {
  isConfigured(): boolean;
  /** Gives what went wrong, for people. */
  verify(account: MailAccount): Promise<string | undefined>;
  save(account: MailAccount): Promise<void>;
}

const ADDRESS = /^[^\s@]+@([^\s@]+\.[^\s@]+)$/;
const USUAL_PORT = '465';
/** Who doesn't send by "smtp." and the address's domain. */
const OWN_HOSTS: Readonly<Record<string, readonly [host: string, port: string]>> = {
  'foxmail.com': ['smtp.qq.com', USUAL_PORT],
  'hotmail.com': ['smtp-mail.outlook.com', '587'],
  'live.com': ['smtp-mail.outlook.com', '587'],
  'outlook.com': ['smtp-mail.outlook.com', '587'],
};
/**
 * These get "smtp." before the domain and the usual port. A provider that sends from another host
 * belongs in OWN_HOSTS, which is looked at first.
 */
const COMMON = new Set(['126.com', '139.com', '163.com', 'aliyun.com', 'gmail.com', 'qq.com', 'sina.com', 'yeah.net']);

/**
 * "qq.com" gives smtp.qq.com and 465, "foxmail.com" gives smtp.qq.com by its own entry, and
 * "firm.example" gives undefined, so that the person has to type the host.
 */
const sendingHostOf = (domain: string): readonly [host: string, port: string] | undefined =>
  Object.hasOwn(OWN_HOSTS, domain)
    ? OWN_HOSTS[domain]
    : COMMON.has(domain)
      ? [`smtp.${domain}`, USUAL_PORT]
      : undefined;

/** `reported`: the account that there is was refused. */
export function checkMail(
  mail: MailSetUp | undefined,
  about: Pick<DependencyAsk['dto'], 'key' | 'kind' | 'title'>,
  reported: boolean,
): RequirementCheck {
  // Without a mail service there is nothing to fill in. A step may then go ahead until a refusal
  // is reported, and after that there is no help to offer.
  if (!mail) return { state: reported ? 'none' : 'ok' };
  // Being configured doesn't prove that the account works, so a reported refusal asks again even
  // though one is stored.
  if (mail.isConfigured() && !reported) return { state: 'ok' };
  const dto = {
    ...about,
    why: t('这一步要发送邮件，需要一个能用的发信邮箱。'),
    where: t('大多数邮箱要用授权码代替登录密码：在邮箱网页版的设置里开启 SMTP 后生成。只保存在这台电脑上。'),
  };
  const optional = { secret: false, required: false };
  const fields = [
    { key: 'address', label: t('邮箱地址'), placeholder: 'name@example.com', secret: false, required: true },
    { key: 'password', label: passwordLabel(), secret: true, required: true },
    { key: 'smtpHost', label: t('SMTP 服务器'), hint: t('常见邮箱不用填'), ...optional },
    { key: 'smtpPort', label: t('SMTP 端口'), hint: t('常见邮箱不用填'), ...optional },
  ];
  // The check itself changes nothing; `keep` runs when the form is sent, with the same `mail` that
  // was checked.
  return { state: 'ask', ask: { dto, fields, apply: (values) => keep(mail, values) } };
}

const passwordLabel = () => t('授权码 / 应用专用密码');

async function keep(mail: MailSetUp, values: Readonly<Record<string, string>>): Promise<string | undefined> {
  // Kept as typed, unlike the other fields: trimming serves just to detect a blank one, so " code
  // " reaches the server with its spaces.
  const { password = '' } = values;
  const typed = (key: string) => values[key]?.trim() ?? '';
  const address = typed('address');
  const domain = ADDRESS.exec(address)?.[1]?.toLowerCase();
  if (!domain) return t('邮箱地址格式不对，例如 {p0}', { p0: 'name@example.com' });
  if (password.trim() === '') return t('请填写「{p0}」', { p0: passwordLabel() });
  // An unknown domain leaves the host empty but still gets port 465, so such a person needs to
  // type no more than the host.
  const [usualHost = '', usualPort = USUAL_PORT] = sendingHostOf(domain) ?? [];
  // What was typed wins over what is known of the domain, host and port separately.
  const smtpHost = typed('smtpHost') || usualHost;
  const smtpPort = typed('smtpPort') || usualPort;
  if (smtpHost === '') {
    return t('「{p0}」不是常见邮箱，系统没法自动填 SMTP 服务器，请在邮箱的帮助页查到后填上', { p0: domain });
  }
  if (!/^\d{2,5}$/.test(smtpPort)) return t('SMTP 端口应该是数字，例如 465');
  const account = { address, password, smtpHost, smtpPort };
  // Verified before it is saved, so a refused account doesn't replace the one that is stored.
  const reason = await mail.verify(account);
  if (reason) return t('没有通过验证：{reason}', { reason });
  await mail.save(account);
  return undefined;
}
