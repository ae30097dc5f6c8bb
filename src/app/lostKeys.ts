// A saved key that can't be opened looks as if nobody had ever entered it. This tells people whose key it was.

import { t } from '../base/texts/translate.ts';
import { PLATFORM_CHANNEL_PROVIDER, providerOf } from '../core/models/catalog/providers.ts';
import type { UserSettings } from '../core/settings/userSettings.ts';
import type { Host } from '../host/index.ts';

/** For the end of a start, when a window can show it. */
export async function tellOfLostKeys(
  host: Pick<Host, 'notify'>,
  settings: Pick<UserSettings, 'getLegacyMacCredentialInfo'>,
): Promise<void> {
  // The account brings the key of our own models by itself.
  const lost = settings.getLegacyMacCredentialInfo().providers.filter((id) => id !== PLATFORM_CHANNEL_PROVIDER);
  if (lost.length === 0) return;
  const providers = lost.map((id) => providerOf(id)?.label ?? id).join(', ');
  await host.notify({
    title: t('有已保存的 API Key打不开'),
    body: t('{providers} 的密钥需要重新填写，请打开「设置 → AI 模型」。', { providers }),
  });
}
