// Messages that are stored as a source text with its values, so that they can be shown in whatever language is then set.

import { type TextValues, t } from './translate.ts';

export interface I18nMsg {
  readonly key: string;
  readonly params?: { readonly [name: string]: string | number | I18nMsg };
}

export const i18nMsg = (key: string, params?: I18nMsg['params']): I18nMsg => (params ? { key, params } : { key });

export function renderI18nMsg(message: I18nMsg | readonly I18nMsg[], translate: typeof t = t): string {
  if (isList(message)) return message.map((part) => renderI18nMsg(part, translate)).join('');
  const values = Object.entries(message.params ?? {}).map(([name, value]) => [
    name,
    typeof value === 'object' ? renderI18nMsg(value, translate) : value,
  ]);
  return translate(message.key, Object.fromEntries(values) as TextValues);
}

const isList = (message: I18nMsg | readonly I18nMsg[]): message is readonly I18nMsg[] => Array.isArray(message);
