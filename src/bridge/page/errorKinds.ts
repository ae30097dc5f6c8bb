// The kinds of failure that a person is told about, how a message gives each away, and the sentence shown for it.

import { hasHttpStatus } from '../../base/errors/httpStatus.ts';
import { i18nKey } from '../../base/texts/translate.ts';

export const TEXT = {
  generic: i18nKey('操作失败，请稍后重试'),
  invalidCredentials: i18nKey('账号或密码错误，请检查后重试'),
  authExpired: i18nKey('登录已过期，请重新登录'),
  forbidden: i18nKey('你没有权限执行此操作'),
  timeout: i18nKey('请求超时，请稍后重试'),
  network: i18nKey('网络连接失败，请检查网络后重试'),
  rateLimit: i18nKey('操作太频繁，请稍后再试'),
  unavailable: i18nKey('服务暂时不可用，请稍后重试'),
  badRequest: i18nKey('请求内容有误，请检查后重试'),
} as const;

export type ErrorKind = keyof typeof TEXT;

interface Rule {
  readonly kind: ErrorKind;
  readonly signs: RegExp;
  readonly statuses?: readonly number[];
}

/** The first kind with a sign in the message counts. */
const RULES: readonly Rule[] = [
  {
    kind: 'invalidCredentials',
    signs:
      /账号或密码错误|用户名或密码错误|invalid\s+(account|username|email|credentials|password)|incorrect\s+(username|password|credentials)/i,
  },
  {
    kind: 'authExpired',
    signs: /登录已过期|登录失效|token[_ -]?expired|unauthori[sz]ed|AUTH_REQUIRED/i,
    statuses: [401],
  },
  { kind: 'forbidden', signs: /权限不足|无权访问|forbidden|permission denied/i, statuses: [403] },
  // "runtime output" is no time-out.
  { kind: 'timeout', signs: /请求超时|timed?out|\btimed?\s+out\b/i },
  {
    kind: 'network',
    signs: /网络连接失败|network error|failed to fetch|fetch failed|ECONNREFUSED|ENETUNREACH|EAI_AGAIN/i,
  },
  { kind: 'rateLimit', signs: /请求太快|操作频繁|rate limit|too many requests/i, statuses: [429] },
  {
    kind: 'unavailable',
    signs: /服务暂时不可用|service unavailable|bad gateway|gateway timeout/i,
    statuses: [500, 502, 503, 504],
  },
  { kind: 'badRequest', signs: /请求内容有误|bad request|validation\s(error|failed)/i, statuses: [400] },
];

/** Failures that are known by their code, whatever their message says. */
const KIND_OF_CODE: Readonly<Record<string, ErrorKind>> = { RATE_LIMITED: 'rateLimit' };

export function errorKindOf(message: string, code?: string): ErrorKind | undefined {
  if (code !== undefined && Object.hasOwn(KIND_OF_CODE, code)) return KIND_OF_CODE[code];
  return RULES.find(({ signs, statuses }) => signs.test(message) || (statuses && hasHttpStatus(message, statuses)))
    ?.kind;
}
