// The forms that people's numbers, addresses and codes must have before anybody sends them, and how little of them the
// log shows.

import { CodedError } from '../../../base/codedError.ts';
import { text } from '../../../base/loose.ts';
import { mainlandMobileIn } from '../../../base/mainlandMobile.ts';
import { t } from '../../../base/texts/translate.ts';
import { normalizeEmail } from '../service/signIn.ts';

const sixDigits = /^\d{6}$/;
const address = /^[^\s@]+@[^\s@]+\.[^\s@]+$/;

export const isCode = (typed: string): boolean => sixDigits.test(typed.trim());
export const isEmail = (typed: string): boolean => address.test(typed);
export const isMainlandMobile = (typed: string): boolean => mainlandMobileIn(typed.trim()) !== undefined;

/** The code as it is sent; fails when it is none. */
export function requireCode(typed: string): string {
  if (!isCode(typed)) throw new CodedError('CODE_FORMAT_INVALID', t('验证码必须为 6 位数字'));
  return typed.trim();
}

/** The address as it is sent; fails when it is none. */
export function requireEmail(typed: string): string {
  const email = normalizeEmail(typed);
  if (!isEmail(email)) throw new CodedError('EMAIL_FORMAT_INVALID', t('邮箱格式不正确'));
  return email;
}

export const lastDigits = (phone: string): string => phone.trim().slice(-4);

/** Empty when there is none. */
export const emailDomain = (email: unknown): string =>
  text(email).split('@').slice(1).pop()?.trim().toLowerCase() ?? '';
