/*
 * Pins the field that refusalOf gives for Chinese messages.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { refusalOf } from './refusals.ts';

// Trouble with sending a code isn't about the code typed, so it has no field.
for (const [said, field] of [
  ['验证码不正确或已过期，请重新获取', 'code'],
  ['验证码发送失败', undefined],
  ['验证码发送过于频繁，请稍后再试', undefined],
  ['该账号已注册，请直接登录', 'identifier'],
  ['账号或密码错误', 'password'],
] as const) {
  test(`"${said}" is about ${field ?? 'no field'}`, () => assert.equal(refusalOf(new Error(said)).field, field));
}
