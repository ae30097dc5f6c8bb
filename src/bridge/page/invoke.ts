// The road of every request from a page: its answer comes back unchanged, its failure as a `LocalizedIpcError`.

import { tIn } from '../../base/texts/translate.ts';
import type { UiLocale } from '../../base/texts/uiLocale.ts';
import type { Link } from '../../host/index.ts';
import { rawMessage, safeIpcError } from './errorText.ts';
import { dispatchToMainWorld } from './pageEvents.ts';

export type Invoke = (channel: string, ...args: unknown[]) => Promise<unknown>;

export function createInvoke(link: Pick<Link, 'invoke'>, currentLocale: () => UiLocale): Invoke {
  return async function invokeIpcNow(channel, ...args) {
    try {
      return await link.invoke(channel, ...args);
    } catch (error) {
      const locale = currentLocale();
      const localized = safeIpcError(error, channel, locale);
      if (localized.code === 'QUOTA_EXCEEDED' || rawMessage(error).includes(tIn(locale, '今日免费对话已用完'))) {
        const { message, detail } = localized;
        dispatchToMainWorld('quorvane-quota-exceeded', { channel, message, detail });
      }
      throw localized;
    }
  };
}
