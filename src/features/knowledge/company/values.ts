// Values as they stand in papers: cleaned of what surrounds them, and refused when they can't be what their label says.

import { headOf } from '../../../base/texts/clip.ts';
import { isValidUscc } from './creditCode.ts';
import { fieldDef } from './fields.ts';

const LEADING_RE = /^[\s:：|｜\-—_·•*]+/;
const TRAILING_RE = /[\s|｜;；,，。*(（[【\-—_]+$/;
/** Full-width and Arabic digits; the last four bits of each are its value. */
const OTHER_DIGITS_RE = /[\u0660-\u0669\u06F0-\u06F9\uFF10-\uFF19]/g;
const NUMBERS = new Set(['uscc', 'bank_account', 'phone', 'fax', 'postcode']);

/**
 * "暂无", "见附件" and the like; "无" or "na" only when nothing else stands there, since 无锡 is a city; and a mere note,
 * such as "（盖章）".
 */
const NO_VALUE_RE = /^(?:暂无|见|详见|待定|-|(?:无|na|n\/a|none|null)[^\p{L}\p{N}]*$|[(（][^()（）]*[)）]$)/iu;

const PLAUSIBLE: Readonly<Record<string, (value: string) => boolean>> = {
  uscc: (value) => isValidUscc(value) || /^[\dA-Z]{15,20}$/.test(value),
  phone: isPhone,
  fax: isPhone,
  email: (value) => /^[^\s@]+@[^\s@]+\.[a-z]{2,}$/i.test(value),
  website: (value) => /^(?:https?:\/\/)?[\w-]+\.[\w-]\S*$/i.test(value),
  bank_account: (value) => /^(?:\d{8,30}|[A-Z]{2}\d{2}[\dA-Z]{10,30})$/.test(value),
  postcode: (value) => /^\d{4,10}$/.test(value),
  company_name: (value) => value.length >= 4 && value.length <= 80 && !/[。！？]/.test(value),
};

function isPhone(value: string): boolean {
  return value.length <= 60 && /\d{3}/.test(value) && value.replace(/\D+/g, '').length >= 7;
}

/** How many characters stand before the value itself. */
export const leadingLength = (raw: string): number => LEADING_RE.exec(raw)?.[0].length ?? 0;

export function cleanValue(field: string, raw: string): string {
  const begun = headOf(raw.slice(leadingLength(raw)), fieldDef(field)?.longest ?? 200);
  const value = withoutStrayBracket(begun.replace(TRAILING_RE, ''));
  const written = NUMBERS.has(field) ? value.replace(OTHER_DIGITS_RE, (digit) => `${digit.charCodeAt(0) & 15}`) : value;
  if (field === 'uscc') return withoutNote(written).replace(/\s+/g, '').toUpperCase();
  if (field === 'bank_account') return withoutNote(written).replace(/[\s-]+/g, '');
  return field === 'email' ? written.toLowerCase() : written;
}

export const plausibleValue = (field: string, value: string): boolean =>
  value.length >= 2 && !NO_VALUE_RE.test(value) && (PLAUSIBLE[field]?.(value) ?? true);

/** One that was opened before the label. */
const withoutStrayBracket = (value: string): string =>
  /[)）\]】]$/.test(value) && !/[(（[【]/.test(value) ? value.slice(0, -1).trimEnd() : value;

/** Numbers often have one behind them, such as "（基本户）" or "tại Vietcombank". */
const withoutNote = (value: string): string => value.replace(/[(（].*$|(?<=\d{4})\s+\p{Lu}?[\p{Ll}\p{Lo}].*$/su, '');
