// The channel of any white-label brand: its models, their prices and the balance. The relay answers its model calls.

import { Refusal, type Service } from '../http.ts';
import { offeredModels } from '../offeredModels.ts';
import type { Sessions } from '../sessions.ts';

/** In Orvel. */
const BALANCE = { availableOrvel: '10000', bonusOrvel: '1000', orvel: '9000', quota: '10000000' };
/** Chats can't use it. */
const PICTURES = { modelName: 'quorvane-pictures', quotaType: 'per_request', pricePerRequestCny: 0.2 };

export function brandChannelService(sessions: Sessions): Service {
  const models = offeredModels.map(({ name, inputPrice, outputPrice }) => ({
    modelName: name,
    quotaType: 'per_token',
    inputPriceCnyPer1M: inputPrice,
    outputPriceCnyPer1M: outputPrice,
  }));
  const channel = '/relay/brands/:brand';
  return {
    routes: [
      ['GET', `${channel}/models`, (call) => sessions.caller(call) && [...models, PICTURES]],
      ['GET', `${channel}/account`, (call) => sessions.caller(call) && BALANCE],
      // Nobody pays here.
      ['GET', `${channel}/payment/methods`, (call) => sessions.caller(call) && { enabled: [] }],
      ['POST', `${channel}/topup`, () => Promise.reject(new Refusal(400, 'PAY_METHOD_DISABLED', '本地云不需要充值'))],
      ['GET', `${channel}/orders`, (call) => sessions.caller(call) && { items: [], total: 0 }],
      ['GET', `${channel}/orders/:order`, () => Promise.reject(new Refusal(404, 'ORDER_NOT_FOUND', '没有这个订单'))],
    ],
  };
}
