/*
 * Feeds failure texts to the detection and checks which notice comes back, then what notices offer
 * and how amounts read. Most cases go through detectBalanceError, which tries known sentences
 * first, then telling signs, then general words about money. The tests share no state, so their
 * order doesn't matter.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type BalanceNoticeKind, balanceNoticeFor, detectBalanceError, situationNotice } from './balanceNotice.ts';
import { formatQuotaOrvel } from './units.ts';

// The sentence with both kinds of Orvel must be found as an earlier wording, because the sign for
// "bonus" would match it too. A quoted file name is no evidence, and with HTTP 400 a mere 欠费 isn't
// enough.
for (const [text, kind] of [
  ['', undefined],
  ['文件太大', undefined],
  ['BILLING_TOKEN_EXPIRED', 'key-limited'],
  ['billing_insufficient_bonus', 'bonus'],
  ['赠豆已经全部用完', 'bonus'],
  ['BILLING_INSUFFICIENT_BALANCE', 'balance'],
  ['账户里Orvel已经不足', 'balance'],
  ['充值的Orvel不够了，请充值后继续，或到「设置 → AI 模型」切换模型。', 'balance'],
  ['赠送Orvel和充值的Orvel都用完了，请充值后继续。', 'exhausted'],
  ['Your credit balance is too low to access the API', 'generic'],
  ['insufficient_quota', 'generic'],
  ['文件“欠费客户名单.xlsx”正被其他程序使用', undefined],
  ['HTTP 400: Invalid content: 客户欠费清单 is not allowed', undefined],
  ['HTTP 400: Your credit balance is too low', 'generic'],
] as const) {
  test(`"${text}" is ${kind ?? 'no balance failure'}`, () => assert.equal(detectBalanceError(text)?.kind, kind));
}

test('a status alone is judged by whose channel it is', () => {
  const kinds = [true, false, undefined].map((velmaro) => detectBalanceError('HTTP 402', { velmaro })?.kind);
  assert.deepEqual(kinds, ['balance', 'thirdparty', 'generic']);
});

test('a notice is recognised again, whatever else the text says', () => {
  const kinds: BalanceNoticeKind[] = ['auto-bonus-out', 'exhausted', 'free-exhausted', 'paid-insufficient', 'bonus'];
  kinds.push('balance', 'key-limited', 'thirdparty', 'generic');
  // The 402 alone would give "generic", so the other eight kinds prove that the message is looked
  // for before the status.
  const found = kinds.map((kind) => detectBalanceError(`HTTP 402: ${balanceNoticeFor(kind).message}`)?.kind);
  assert.deepEqual(found, kinds);
});

test('a situation adds what can be done about it', () => {
  assert.deepEqual(situationNotice({ kind: 'free-exhausted', payEmpty: true }).actions, ['switch-paid', 'recharge']);
  const notice = situationNotice({ kind: 'paid-insufficient', bonusAvailable: true });
  assert.deepEqual(notice.actions, ['recharge', 'switch-free']);
  assert.match(notice.message, /充值或切换。你现有的赠豆只能用于/);
});

// A thousand units of quota make one Orvel; what isn't a whole number shows as a dash.
test('quota reads as Orvel', () => {
  const shown = ['1500', '-2000', '1000000', '-5', '0', '12.5', '', undefined].map(formatQuotaOrvel);
  assert.deepEqual(shown, ['1.5', '-2', '1,000', '-0.005', '0', '—', '—', '—']);
});
