// What a failure of a brand's own model channel is about, told by its text. The main process and pages sort by the same rules.

import { hasHttpStatus } from '../base/errors/httpStatus.ts';

export type BrandChannelErrorKind =
  /** The balance is used up. */
  | 'recharge'
  /** The service doesn't take the keys of accounts yet. */
  | 'pending'
  /** The model is gone, or can't be used for chats. */
  | 'model'
  /** The key is no longer valid. */
  | 'reconnect'
  /** The service has no answer from its own models. */
  | 'unavailable';

const PAYMENT_REQUIRED = 402;
const UNAUTHORIZED = 401;

/** The first that fits counts. The channel's own sentences stand before what services write. */
const rules: readonly (readonly [kind: BrandChannelErrorKind, words: RegExp, status?: number])[] = [
  ['recharge', /Orvel不足/],
  ['pending', /尚未支持账号密钥/],
  ['reconnect', /通道凭据失效/],
  ['model', /当前模型已下线/],
  [
    'recharge',
    /BILLING_INSUFFICIENT_(?:BALANCE|BONUS)|BILLING_TOKEN_EXPIRED|额度已用完|余额不足|\binsufficient[\s_-]*(?:quota|balance|funds|credit)/i,
    PAYMENT_REQUIRED,
  ],
  // The service names the credential that it wants in place of a key.
  ['pending', /\bBearer\s+qv-/i],
  ['model', /model_not_(?:found|supported|priced)|不存在或未开放|不支持对话接口|暂未定价/i],
  [
    'reconnect',
    /AUTH_TOKEN_INVALID|invalid[\s_-]*api[\s_-]*key|incorrect\s+api\s+key|unauthori[sz]ed|Token\s*无效/i,
    UNAUTHORIZED,
  ],
  ['unavailable', /upstream_(?:unavailable|error)|上游暂不可用|上游返回无效响应/i],
];

/** Nothing for a failure of another sort. */
export const brandChannelErrorKind = (failure: string): BrandChannelErrorKind | undefined =>
  rules.find(
    ([, words, status]) => words.test(failure) || (status !== undefined && hasHttpStatus(failure, status)),
  )?.[0];
