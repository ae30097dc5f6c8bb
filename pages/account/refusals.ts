// Why somebody doesn't get in, in one sentence and at the field that it is about. The account service words its refusals
// in Chinese; those that people can do something about are known here by their code or words.

import { messageOf } from '../../src/base/errors/messageOf.ts';
import { record, text } from '../../src/base/loose.ts';
import { containsHanText } from '../../src/base/texts/hanText.ts';
import { i18nKey } from '../../src/base/texts/translate.ts';
import { language } from '../language.ts';
import { sentenceOf } from '../notices.ts';
import type { Field } from './waysIn.ts';

export interface Refusal {
  /** Absent when it is about none of them. */
  readonly field?: Field | undefined;
  /** Translated where it is shown, since the language may change meanwhile. */
  readonly sentence: string;
}

const known: readonly (readonly [signs: RegExp, sentence: string, field?: Field])[] = [
  [/WRONG_CREDENTIALS|(?:账号|用户名)或密码/, i18nKey('账号或密码不对'), 'password'],
  [/TOO_MANY_REQUESTS|RATE_LIMITED|频繁/, i18nKey('操作太频繁，请稍后再试')],
  [/EMAIL_REQUIRED/, i18nKey('登录验证码只能发到邮箱，请输入邮箱'), 'identifier'],
  [/ADDRESS_INVALID|(?:EMAIL|PHONE)_FORMAT_INVALID/, i18nKey('请输入有效的邮箱或中国大陆手机号'), 'identifier'],
  [/ACCOUNT_EXISTS|已注册/, i18nKey('这个账号已经注册过了，请直接登录'), 'identifier'],
  [/ACCOUNT_NOT_FOUND|未注册/, i18nKey('这个账号还没有注册'), 'identifier'],
  [/\bCODE_|验证码(?!发送)/, i18nKey('验证码不对，或者已经过期'), 'code'],
  [/Cannot POST|\b404\b/, i18nKey('这种方式暂时不能用，请换一种')],
];

export const notFilledIn = (field: Field): Refusal => ({ field, sentence: i18nKey('请填写这一项') });

export function refusalOf(error: unknown): Refusal {
  const { code, sourceMessage } = record(error);
  const said = `${text(code)} ${text(sourceMessage, messageOf(error))}`;
  const [, sentence, field] = known.find(([signs]) => signs.test(said)) ?? [];
  if (sentence) return { field, sentence };
  const worded = sentenceOf(error);
  const isReadable = language.value === 'zh-CN' || !containsHanText(worded);
  return { sentence: isReadable ? worded : sentenceOf('') };
}
