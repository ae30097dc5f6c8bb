// What people call the messaging platforms.

import { i18nKey, t } from '../../../base/texts/translate.ts';

const WECHAT = i18nKey('微信');
const WECOM = i18nKey('企业微信');

const labels: Readonly<Record<string, string>> = {
  weixin: WECHAT,
  weixin_desktop: WECHAT,
  wecom: WECOM,
  wecom_callback: WECOM,
  feishu: i18nKey('飞书'),
  dingtalk: i18nKey('钉钉'),
  qqbot: 'QQ',
  telegram: 'Telegram',
  whatsapp: 'WhatsApp',
  slack: 'Slack',
  discord: 'Discord',
};

/** The id itself for a platform that isn't in the table. */
export const imPlatformLabel = (platform: string): string =>
  Object.hasOwn(labels, platform) ? t(labels[platform] ?? '') : platform;
