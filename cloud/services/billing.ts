// Model key, balance and prices of an account. Nothing is charged here.

import type { Account } from '../accounts.ts';
import { Refusal, type Service } from '../http.ts';
import { offeredModels } from '../offeredModels.ts';
import type { Sessions } from '../sessions.ts';

/** In quota units: 1,000 are one Orvel, 100,000 one yuan. */
const BALANCE = { balance: '100', quota: '10000000', bonusQuota: '1000000', usedQuota: '0' };
const USAGE = { coins: '10000', bonusCoins: '1000', totalConsumed: '0', todayConsumed: '0', thisMonthConsumed: '0' };

export function billingService(sessions: Sessions): Service {
  const keyEntry = ({ id, createdAt }: Account) => ({
    id: `key-${id}`,
    key: sessions.modelKey(id),
    unlimitedQuota: true,
    status: 'enabled',
    createdAt,
  });
  return {
    routes: [
      ['GET', '/relay/api/tokens', (call) => [keyEntry(sessions.caller(call))]],
      // An account has one key, however often one is asked for.
      ['POST', '/relay/api/tokens', (call) => keyEntry(sessions.caller(call))],
      ['GET', '/relay/api/auth/me', (call) => sessions.caller(call) && BALANCE],
      ['GET', '/relay/api/dashboard/me', (call) => sessions.caller(call) && { ...BALANCE, ...USAGE, recentLogs: [] }],
      // Nobody pays here, so there is no way to do it and there are no orders.
      ['GET', '/relay/api/payment/methods', () => ({ enabled: [] })],
      ['GET', '/relay/api/topup', (call) => sessions.caller(call) && { items: [], total: 0 }],
      ['GET', '/relay/api/topup/:order', () => Promise.reject(new Refusal(404, 'ORDER_NOT_FOUND', '没有这个订单'))],
      ['POST', '/relay/api/topup', () => Promise.reject(new Refusal(400, 'PAY_METHOD_DISABLED', '本地云不需要充值'))],
      ['GET', '/relay/api/pricing/public', () => ({ items: offeredModels.map(priceEntry) })],
    ],
  };
}

const priceEntry = ({ name, vendor, inputPrice, outputPrice }: (typeof offeredModels)[number]) => ({
  modelName: name,
  available: true,
  vendorName: vendor,
  inputPriceCnyPer1M: inputPrice,
  outputPriceCnyPer1M: outputPrice,
  modality: 'chat',
  endpointTypes: ['openai', 'anthropic'],
});
