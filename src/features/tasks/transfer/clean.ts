// Brings values from a file that somebody else may have written into a form that is safe to keep.

import { list, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import { CONFIG_MAX_DEPTH, FORBIDDEN_KEYS } from './secrets.ts';
import { SuperTaskTransferError } from './transferError.ts';

/** Tab, line feed and carriage return stay. */
const CONTROL_RE = /[\0-\x08\x0b\x0c\x0e-\x1f\x7f]/g;
const HAS_CONTROL_RE = /[\0-\x1f\x7f]/;
const MAX_ID = 128;

export function cleanConfigValue(value: unknown, depth = 0): unknown {
  if (typeof value === 'number') return Number.isFinite(value) ? value : null;
  if (typeof value !== 'object' || value === null) return value;
  if (depth >= CONFIG_MAX_DEPTH) throw new SuperTaskTransferError('invalid', t('节点配置嵌套太深'));
  if (Array.isArray(value)) return value.map((item) => cleanConfigValue(item, depth + 1));
  const kept = Object.entries(value).filter(([name, item]) => item !== undefined && !FORBIDDEN_KEYS.has(name));
  return Object.fromEntries(kept.map(([name, item]) => [name, cleanConfigValue(item, depth + 1)]));
}

/** Each once; what can't be an id is left out. */
export function cleanIdList(value: unknown, pattern: RegExp, most: number): readonly string[] {
  const ids = list(value)
    .map((id) => text(id).trim())
    .filter((id) => id !== '' && id.length <= MAX_ID && !HAS_CONTROL_RE.test(id) && pattern.test(id));
  return [...new Set(ids)].slice(0, most);
}

/** Of any length, as it was written. */
export const cleanLines = (value: unknown): string => text(value).replace(CONTROL_RE, '');

export function cleanText(value: unknown, longest: number, { hasLines = false } = {}): string {
  const readable = cleanLines(value);
  return (hasLines ? readable : readable.replace(/[\t\r\n]+/g, ' ')).trim().slice(0, longest);
}
