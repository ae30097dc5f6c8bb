// The desktop tells which language the person reads. The pages that the agent itself shows are in that language.

import type { Loose } from '../../src/base/loose.ts';
import { isSupportedLocale } from '../../src/base/texts/uiLocale.ts';
import { LOCALE_UNSUPPORTED } from '../contract.ts';
import { knownLanguage, noteLanguage } from '../home/language.ts';
import { Refusal } from './refusal.ts';

export function setLanguage(home: string, { locale, pin }: Loose): Loose {
  if (!isSupportedLocale(locale)) throw new Refusal(400, LOCALE_UNSUPPORTED, `This agent has no texts in ${locale}`);
  const told = { locale, layer: pin === true ? 'user' : 'os' } as const;
  noteLanguage(home, told);
  const known = knownLanguage(home) ?? told;
  return {
    ok: true,
    pinned: known.layer === 'user',
    locale,
    layer: known.layer,
    effective: { locale: known.locale },
    // Whatever shows a page reads it then.
    restart_dispatched: false,
    system_page: { ui_locale: known.locale },
  };
}
