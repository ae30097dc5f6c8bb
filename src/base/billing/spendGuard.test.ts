/*
 * Runs the spend guard against a made-up account and clock, and checks when it warns, when it asks
 * the service again and how it explains failures. Each test opens a guard through open() and may
 * then change the returned account, which the next request and the next look at the clock will
 * see. The guard lives in its module and not in an object, so it is closed after each test. The
 * last tests send error replies through channelReplyError, which judges them by the brain of the
 * open guard.
 */
import assert from 'node:assert/strict';
import { afterEach, test } from 'node:test';
import { channelReplyError } from './channelReplyError.ts';
import {
  billingSituationFor,
  bonusExhausted,
  checkPaidSpend,
  forgetSpendGuardBalance,
  noteBillingFailure,
  onBonusExhausted,
  openSpendGuard,
  paidBalanceKnownEmpty,
  refresh,
  type SpendGuardOptions,
  type SpendingBrain,
} from './spendGuard.ts';

/**
 * The first two models run on the relay whose account is asked, the third on the user's own
 * provider. With modelChosenByUser the free model counts as picked on purpose, which leads to
 * "free-exhausted".
 */
const paid: SpendingBrain = { provider: 'quorvane', model: 'vendor/large' };
const free: SpendingBrain = { provider: 'quorvane', model: 'quorvane-free', modelChosenByUser: true };
const own: SpendingBrain = { provider: 'deepseek', model: 'chat' };

let close = () => {};
// The arrow reads the variable anew each time; passing close itself would tie the hook to the
// empty function above for good.
afterEach(() => close());

/**
 * Without a quota the service answers null, which counts as a failed fetch. Requests are counted
 * in either case, so tests can tell a kept balance from a new question.
 */
function open(brain: SpendingBrain, quota?: string, bonusQuota?: string, more: Partial<SpendGuardOptions> = {}) {
  const account = { quota, bonusQuota, asked: 0, now: 0 };
  close = openSpendGuard({
    serviceAuth: {
      getBillingSummary: async () => {
        account.asked++;
        return account.quota === undefined ? null : { quota: account.quota, bonusQuota: account.bonusQuota };
      },
    },
    branded: () => false,
    resolveBrain: () => brain,
    brandReply: (kind) => `brand ${kind}`,
    now: () => account.now,
    ...more,
  });
  return account;
}

// A single unit of quota is enough to go without a warning. Unknown balances don't warn, and
// neither do empty ones when the model belongs to another provider.
for (const [what, brain, quota, bonus, situation] of [
  ['a paid model without credits', paid, '0', '5000', { kind: 'paid-insufficient', bonusAvailable: true }],
  ['a paid model with credits', paid, '1', '0', undefined],
  ['a paid model in place of the free one', { ...paid, bonusFallback: true }, '0', '0', { kind: 'exhausted' }],
  ['the chosen free model without free credits', free, '0', '0', { kind: 'free-exhausted', payEmpty: true }],
  ['the free model with free credits', free, '0', '10', undefined],
  ['unknown balances', paid, undefined, undefined, undefined],
  ["somebody else's model", own, '0', '0', undefined],
] as const) {
  test(`before paid work: ${what} ${situation ? 'warns' : 'does not warn'}`, async () => {
    open(brain, quota, bonus);
    const answer = await checkPaidSpend();
    assert.deepEqual(
      answer,
      situation ? { warn: true, situation, model: brain.model, payBalance: '0' } : { warn: false },
    );
  });
}

test('a service that does not answer holds nobody up', async (context) => {
  context.mock.timers.enable({ apis: ['setTimeout'] });
  open(paid, '0', '0', { serviceAuth: { getBillingSummary: () => new Promise(() => {}) } });
  const answers = Promise.all([checkPaidSpend(), paidBalanceKnownEmpty()]);
  // Gives both checks a turn to set their timers. A timer set only after the tick would never
  // fire, and the test would hang.
  await Promise.resolve();
  context.mock.timers.tick(1500);
  assert.deepEqual(await answers, [{ warn: false }, false]);
});

test('asks again after a minute, and after ten seconds when asking failed', async () => {
  const account = open(paid, '0');
  const askedAt = async (now: number) => {
    account.now = now;
    // Two questions at once must share one request, so each round adds one at most.
    await Promise.all([paidBalanceKnownEmpty(), paidBalanceKnownEmpty()]);
    return account.asked;
  };
  // The first fetch is at 0. At 60,000 the balance is exactly a minute old and still good; one
  // millisecond later it is fetched again.
  assert.deepEqual([await askedAt(0), await askedAt(60_000), await askedAt(60_001)], [1, 1, 2]);
  account.quota = undefined;
  // At 130,000 the balance from 60,001 is too old and the fetch fails. The next try has to wait
  // until 140,000, so 139,999 adds no request.
  assert.deepEqual([await askedAt(130_000), await askedAt(139_999), await askedAt(140_000)], [3, 3, 4]);
});

test('an old balance says nothing once the service can no longer be asked', async () => {
  const account = open(paid, '0');
  assert.equal(await paidBalanceKnownEmpty(), true);
  account.quota = undefined;
  account.now = 30_000;
  // This fetch fails, but the balance is only thirty seconds old and is kept. Three hours later
  // the next failure finds it outdated and drops it.
  await refresh();
  assert.equal(await paidBalanceKnownEmpty(), true);
  account.now = 10_800_000;
  assert.equal(await paidBalanceKnownEmpty(), false);
  assert.deepEqual(await checkPaidSpend(), { warn: false });
});

test('free credits that ran out count as used up until there are more', async () => {
  const account = open(free, '0', '30');
  const told: boolean[] = [];
  const end = onBonusExhausted((exhausted) => told.push(exhausted));
  await refresh();
  noteBillingFailure('BILLING_INSUFFICIENT_BONUS');
  // The service still reports 30 after the failure. That becomes the mark to beat, so the credits
  // go on counting as used up, and only 31 lifts it.
  await refresh();
  assert.equal(bonusExhausted(), true);
  account.bonusQuota = '31';
  await refresh();
  assert.equal(bonusExhausted(), false);
  // Listeners hear of a change, not of each fetch: the refresh that confirms the exhaustion adds
  // no second true.
  assert.deepEqual(told, [true, false]);
  end();
});

test('an answer for the last account says nothing about the next', async () => {
  const answer = Promise.withResolvers<{ quota: string; bonusQuota: string }>();
  open(paid, '', '', { serviceAuth: { getBillingSummary: () => answer.promise } });
  const late = refresh();
  // The request is still under way here. Its answer, with both balances at zero, would make the
  // bonus count as exhausted if it reached the next account.
  forgetSpendGuardBalance();
  answer.resolve({ quota: '0', bonusQuota: '0' });
  await late;
  assert.equal(bonusExhausted(), false);
});

test('failures are explained for the model in use; under a brand they are not', async () => {
  // No fetch is awaited here; the failure text itself says which balance is empty.
  open(paid, '0', '0');
  assert.equal(billingSituationFor('BILLING_INSUFFICIENT_BALANCE')?.notice.kind, 'paid-insufficient');
  // With the origin known to be elsewhere, the relay's model in use plays no part.
  assert.equal(billingSituationFor('insufficient_quota', { velmaro: false })?.notice.kind, 'thirdparty');
  assert.equal(billingSituationFor('文件太大'), undefined);
  open(paid, '0', '0', { branded: () => true });
  assert.equal(billingSituationFor('BILLING_INSUFFICIENT_BALANCE'), undefined);
  assert.deepEqual([await checkPaidSpend(), await paidBalanceKnownEmpty()], [{ warn: false }, false]);
});

/**
 * Begins with the warning sign on purpose, as detection has to look past it.
 */
const failed = '⚠️ 大模型服务返回了无法自动恢复的错误：';
// Expected are the failure kind, the reply kind and the situation. The ordinary reply starts with
// the same characters as a known opening, yet isn't one. "insufficient credit" turns a reply that
// opened as a plain error into an empty balance.
for (const [what, reply, brain, expected] of [
  ['an ordinary reply', '大模型账户是什么？', paid, undefined],
  ['a long reply', `${failed}${'x'.repeat(800)}`, paid, undefined],
  [
    'an empty balance on the relay',
    '大模型账户余额不足或配额受限',
    paid,
    ['quota_exhausted', 'balance', 'paid-insufficient'],
  ],
  ['an empty balance elsewhere', `${failed}insufficient credit`, own, ['quota_exhausted', 'balance', 'thirdparty']],
  ['a wrong key', '大模型 API Key 无效或未配置', own, ['unauthorized', 'auth', undefined]],
  ['refused parameters', `${failed}HTTP 400 unknown parameter`, own, ['other', 'rejected', undefined]],
  ['refused content', `${failed}HTTP 400 prompt too long`, own, ['other', 'error', undefined]],
  ['a failure', failed, own, ['other', 'error', undefined]],
] as const) {
  test(`a channel's reply: ${what}`, () => {
    open(brain, '0');
    const error = channelReplyError(reply);
    assert.deepEqual(error && [error.failureKind, error.channelReply, error.situation?.kind], expected);
    if (error) assert.equal(error.code, 'MODEL_CHANNEL_ERROR_REPLY');
  });
}

test('a brand answers for its own channel', () => {
  open(paid, '0', '0', { branded: () => true });
  // The reply is about a subscription, but under a brand it is told as an empty balance, in the
  // brand's words.
  const error = channelReplyError('你的Claude订阅额度在第三方应用中受限');
  assert.deepEqual(
    [error?.message, error?.failureKind, error?.channelReply],
    ['brand balance', 'quota_exhausted', 'balance'],
  );
});
