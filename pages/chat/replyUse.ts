// Which model gave a reply, and how many tokens that took.

import { number, record, text } from '../../src/base/loose.ts';
import { getLocale, t } from '../../src/base/texts/translate.ts';

/** Empty for lines without a model. */
export function replyUse(usage: unknown): string {
  const { model, tokensIn, tokensOut } = record(usage);
  const count = number(tokensIn) + number(tokensOut);
  const tokens = count > 0 ? t('{count} 个 token', { count: count.toLocaleString(getLocale()) }) : '';
  return [text(model), tokens].filter(Boolean).join(' · ');
}
