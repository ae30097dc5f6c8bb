// The ways into an account: what each is called, what it asks for, and which others stand below it.

import { i18nKey } from '../../src/base/texts/translate.ts';
import type { CodePurpose } from './codes.ts';

/** With a password, or with a code that was sent for one of these purposes. */
export type Way = 'password' | CodePurpose;
export type Field = 'identifier' | 'password' | 'code' | 'newPassword';

interface WayIn {
  readonly title: string;
  readonly about: string;
  /** On the button that leads here. */
  readonly name: string;
  /** On the button that ends it. */
  readonly action: string;
  /** Whatever follows a code is asked for once that was sent. */
  readonly asks: readonly Field[];
  readonly others: readonly Way[];
}

const aboutCodes = i18nKey('我们会发一个验证码，确认是你本人');

export const waysIn: Readonly<Record<Way, WayIn>> = {
  password: {
    title: i18nKey('登录 {product}'),
    about: i18nKey('和 AI 员工一起工作'),
    name: i18nKey('用密码登录'),
    action: i18nKey('登录'),
    asks: ['identifier', 'password'],
    others: ['login', 'reset', 'register'],
  },
  login: {
    title: i18nKey('用验证码登录'),
    about: aboutCodes,
    name: i18nKey('用验证码登录'),
    action: i18nKey('登录'),
    asks: ['identifier', 'code'],
    others: ['password', 'register'],
  },
  register: {
    title: i18nKey('创建账号'),
    about: aboutCodes,
    name: i18nKey('创建账号'),
    action: i18nKey('创建账号'),
    asks: ['identifier', 'code', 'newPassword'],
    others: ['password'],
  },
  reset: {
    title: i18nKey('重设密码'),
    about: aboutCodes,
    name: i18nKey('忘记密码？'),
    action: i18nKey('保存并登录'),
    asks: ['identifier', 'code', 'newPassword'],
    others: ['password', 'register'],
  },
};

/** The label, and what tells password managers and keyboards on the screen what belongs there. */
export const fields: Readonly<Record<Field, { readonly label: string; readonly [attribute: string]: string }>> = {
  identifier: { label: i18nKey('邮箱或手机号'), autocomplete: 'username', spellcheck: 'false' },
  password: { label: i18nKey('密码'), autocomplete: 'current-password', type: 'password' },
  code: { label: i18nKey('验证码'), autocomplete: 'one-time-code', inputmode: 'numeric' },
  newPassword: { label: i18nKey('设置密码'), autocomplete: 'new-password', type: 'password' },
};
