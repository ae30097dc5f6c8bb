/*
 * Checks which parts of a text `maskPersonal` hides and which it leaves readable.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { maskPersonal } from './personalData.ts';

// The card number has 19 digits, the most the rule takes. The last row stays unchanged: runs of
// eight digits are too short for it.
for (const [text, masked] of [
  ['发到 li.ming@corp.example.cn 吧', '发到 ***@*** 吧'],
  ['电话13812345678或010-88886666', '电话***或***'],
  ['call +966 50 123 4567 now', 'call *** now'],
  ['身份证11010519491231002X。', '身份证***。'],
  ['card 6222 0212 3456 7890 123', 'card ***'],
  ['2024-01-15 订单 20240115 共 12,500.00 元', '2024-01-15 订单 20240115 共 12,500.00 元'],
]) {
  test(`"${text}" is logged as "${masked}"`, () => assert.equal(maskPersonal(text ?? ''), masked));
}
