// Whether an agent may drive a browser of its own. There nobody checks which sites it opens, so whoever has rules for sites
// gets them kept: such an agent has to use the application's browser.

import { messageOf } from '../../base/errors/messageOf.ts';
import { record } from '../../base/loose.ts';
import { t } from '../../base/texts/translate.ts';

/** What people allow on which sites. */
export interface SitePolicies {
  hasEntries(): boolean;
  /** Some entry is more than a plain permission. */
  hasRestrictions(): boolean;
  /** Fails with `BROWSER_POLICY_DENIED` when the site may not be used so. */
  enforce(use: {
    readonly url: string;
    readonly kinds: readonly string[];
    readonly channel: string;
    readonly action: string;
  }): void;
}

export interface BrowserRefusal {
  readonly reason: 'site_policy_denied' | 'site_policy_requires_embedded_browser' | 'site_policy_check_failed';
  readonly message: string;
}

/** Null: it may. */
export function checkExternalBrowserPolicy(policies: SitePolicies | undefined, url?: string): BrowserRefusal | null {
  try {
    if (!policies?.hasEntries()) return null;
    if (url) {
      policies.enforce({ url, kinds: ['access'], channel: 'external', action: 'ensure-context' });
      return null;
    }
    if (!policies.hasRestrictions()) return null;
    const message = t(
      '你配置了网站权限，智能体不能再直接驱动外部浏览器（那条路绕过权限检查）。请让它用内置浏览器，或把相关站点设为「允许」。',
    );
    return { reason: 'site_policy_requires_embedded_browser', message };
  } catch (error) {
    const isDenied = record(error).code === 'BROWSER_POLICY_DENIED';
    return { reason: isDenied ? 'site_policy_denied' : 'site_policy_check_failed', message: messageOf(error) };
  }
}
