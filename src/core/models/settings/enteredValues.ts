// What people type or paste into the model settings, as it is used; and what is wrong with it, in words that name the field.

import { text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';

/** Without the invisible characters that chats and web pages add to copied texts. */
export const enteredKeyIn = (entered: unknown): string =>
  text(entered)
    .replace(/[\p{Cc}\p{Cf}\p{Zl}\p{Zp}]/gu, '')
    .trim();

/** No request could carry such a key. */
export function keyProblem(apiKey: string): string | undefined {
  const [strange] = /[^\x20-\x7e]/u.exec(apiKey) ?? [];
  return strange && t('API Key 里有不能使用的字符“{strange}”，请重新复制 API Key', { strange });
}

export const addressProblem = (baseUrl: string): string | undefined =>
  /^https?:\/\//i.test(baseUrl) && URL.canParse(baseUrl) ? undefined : t('接口地址要以 http:// 或 https:// 开头');
