/*
 * Runs the gate against a fake `invoke` and a fixed locale, so neither windows nor billing take
 * part. A table pairs what the check and the question yield with whether `spendGate` resolves or
 * rejects. The last test records what is handed over, and in which order.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { IPC_CHANNELS } from '../channels/index.ts';
import { createSpendGate } from './spendGate.ts';

/**
 * Only `warn: true` leads to the question; the other fields must merely arrive there unchanged.
 */
const warning = { warn: true, situation: 'exhausted', model: 'm-1', payBalance: '0' };
const fails = () => Promise.reject(new Error('no answer'));

for (const [when, answer, confirm, passes] of [
  ['the page asks nobody', warning, undefined, true],
  ['the page took its question back', warning, null, true],
  ['the check fails', fails, () => 'cancel', true],
  ['the balance is fine', { warn: false }, () => 'cancel', true],
  ['the check answers nothing', undefined, () => 'cancel', true],
  ['the question fails', warning, fails, true],
  ['the question throws', warning, () => assert.fail(), true],
  ['the user continues', warning, async () => 'continue', true],
  ['the user cancels', warning, () => 'cancel', false],
  ['the user closes the question', warning, () => undefined, false],
  ['the answer is only like "continue"', warning, () => 'continue ', false],
] as const) {
  // The first question's answer would stop a warned request, so the rows with `undefined` and
  // `null` pass only if these remove it.
  test(`a paid request ${passes ? 'goes ahead' : 'stops'} when ${when}`, async () => {
    const invoke = async () => (typeof answer === 'function' ? answer() : answer);
    const { setConfirm, spendGate } = createSpendGate({ invoke }, () => 'zh-CN');
    setConfirm(() => 'replaced below');
    setConfirm(confirm);
    if (passes) await spendGate();
    else await assert.rejects(spendGate(), { code: 'BILLING_SPEND_CANCELLED', message: /^已取消/ });
  });
}

test('the question gets the check as JSON text, and the check is asked without a payload', async () => {
  const asked: unknown[] = [];
  const invoke = async (...sent: unknown[]) => {
    asked.push(sent);
    return warning;
  };
  const { setConfirm, spendGate } = createSpendGate({ invoke }, () => 'zh-CN');
  setConfirm((check: string) => {
    asked.push(JSON.parse(check));
    return 'continue';
  });
  // Strict comparison: a second argument to `invoke`, even `undefined`, would lengthen the first
  // entry and fail.
  await spendGate();
  assert.deepEqual(asked, [[IPC_CHANNELS.BILLING_SPEND_CHECK], warning]);
});
