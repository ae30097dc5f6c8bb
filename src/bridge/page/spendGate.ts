// Asks the user before paid model work when the balance is known to be short. Only the user's answer stops a request:
// whatever fails on the way there lets it pass.

import { CodedError } from '../../base/codedError.ts';
import { record } from '../../base/loose.ts';
import { tIn } from '../../base/texts/translate.ts';
import type { UiLocale } from '../../base/texts/uiLocale.ts';
import type { Link } from '../../host/index.ts';
import { IPC_CHANNELS } from '../channels/index.ts';

/** Shown the spend check as JSON text; only the answer "continue" lets the request go on. */
type SpendConfirm = (check: string) => unknown;

export interface SpendGate {
  /** The page's question to the user; anything but a function removes it. */
  setConfirm(confirm: unknown): void;
  /** Ends when the request may go ahead; fails with "BILLING_SPEND_CANCELLED" when the user declines. */
  spendGate(): Promise<void>;
}

export function createSpendGate(link: Pick<Link, 'invoke'>, currentLocale: () => UiLocale): SpendGate {
  let spendConfirm: SpendConfirm | undefined;

  async function mayGoAhead(): Promise<boolean> {
    const confirm = spendConfirm;
    if (!confirm) return true;
    try {
      const check = await link.invoke(IPC_CHANNELS.BILLING_SPEND_CHECK);
      return record(check).warn !== true || (await confirm(JSON.stringify(check))) === 'continue';
    } catch {
      return true;
    }
  }

  return {
    setConfirm(confirm) {
      spendConfirm = typeof confirm === 'function' ? (confirm as SpendConfirm) : undefined;
    },
    async spendGate() {
      if (await mayGoAhead()) return;
      const locale = currentLocale();
      throw new CodedError('BILLING_SPEND_CANCELLED', tIn(locale, '已取消：余额不足，充值或切换模型后再试'));
    },
  };
}
