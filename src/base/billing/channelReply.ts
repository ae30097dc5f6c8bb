// Some model channels send an error as if it were the model's answer. Recognises these replies by their fixed opening
// sentences, and words what people read instead.

import { hasHttpStatus } from '../errors/httpStatus.ts';
import { i18nKey, t } from '../texts/translate.ts';

/**
 * The openings yield all of these except "rejected", which only errorKindOf finds, by reading on
 * in a reply that opened as "error".
 */
export type ChannelReplyKind = 'balance' | 'subscription' | 'auth' | 'restart' | 'error' | 'rejected';

export interface ChannelErrorReply {
  readonly kind: ChannelReplyKind;
  /** The trimmed reply. */
  readonly raw: string;
}

/**
 * A longer text counts as a real answer, even if it begins with one of the sentences. Exactly 800
 * characters still pass.
 */
const MAX_ERROR_REPLY = 800;

const openings: readonly (readonly [opening: RegExp, kind: ChannelReplyKind])[] = [
  [/^大模型账户余额不足或配额受限/, 'balance'],
  [/^你的 ?Claude ?订阅额度在第三方应用中受限/, 'subscription'],
  [/^大模型 ?API ?Key ?无效或未配置/i, 'auth'],
  [/^The local agent code is inconsistent after an update/i, 'restart'],
  [/^大模型服务返回了无法自动恢复的错误/, 'error'],
  [/^The model provider returned an error and I could not complete this request/i, 'error'],
];

const speaksOfMoney = /余额|额度|insufficient|quota|credit|payment|\b402\b|BILLING_/i;
/**
 * The two settings may be named in either order, at a limited distance, and line breaks between
 * them don't matter.
 */
const thinkingConflict = /thinking[\s\S]{0,40}budget_tokens|budget_tokens[\s\S]{0,60}max_tokens/i;
const refusedRequest = /error code: 400|invalid[_\s]request|(?:unsupported|unknown)[_\s]parameter/i;
/** These requests are refused for what they hold, so sending them again is no use. */
const refusedContent =
  /context|too (?:long|large|many)|token limit|maximum|\brate\b|safety|content[_\s]filter|policy|敏感/i;

export function detectChannelErrorReply(reply: string): ChannelErrorReply | undefined {
  const raw = reply.trim();
  if (raw === '' || raw.length > MAX_ERROR_REPLY) return undefined;
  // The openings are anchored to the start, so a leading warning sign would hide them. It is
  // dropped for this comparison only and stays in raw.
  const sentence = raw.replace(/^\u26A0\uFE0F?\s*/, '');
  const opened = openings.find(([opening]) => opening.test(sentence));
  if (!opened) return undefined;
  return { kind: opened[1] === 'error' ? errorKindOf(raw) : opened[1], raw };
}

export const isChannelErrorReply = (reply: string): boolean => detectChannelErrorReply(reply) !== undefined;

/**
 * Money goes first, so "HTTP 400 insufficient credit" is "balance" and not "rejected". The
 * thinking conflict must come before refusedContent, because its text may say "maximum" and would
 * then end as "error". Of the others, "HTTP 400 unknown parameter" is "rejected" and "HTTP 400
 * prompt too long" stays "error".
 */
function errorKindOf(raw: string): ChannelReplyKind {
  if (speaksOfMoney.test(raw)) return 'balance';
  if (thinkingConflict.test(raw)) return 'rejected';
  const refused = refusedRequest.test(raw) || hasHttpStatus(raw, 400);
  return refused && !refusedContent.test(raw) ? 'rejected' : 'error';
}

/**
 * There is no text for "balance" and "subscription" here: theirs come from the balance notices.
 */
const channelNotices = {
  error: i18nKey('模型服务返回了错误，这次没有完成。请稍后重试；若反复出现，请到「设置 → AI 模型」换一个模型。'),
  restart: i18nKey('应用刚更新过，需要重新启动才能继续对话。请重启应用后重试。'),
  auth: i18nKey('模型的 API Key 无效或未配置。请到「设置 → AI 模型」检查并更新 Key 后重试。'),
  'auth-velmaro': i18nKey(
    'Velmaro API Key 已过期或已达到使用上限，请重新登录，或到「设置 → AI 模型」点「检查密钥」重新获取 Key 后重试。',
  ),
  rejected: i18nKey('模型服务不接受这次请求的参数。请重试；若反复出现，请到「设置 → AI 模型」换一个模型。'),
  'rejected-thinking': i18nKey(
    '当前模型的思考长度与回复长度上限冲突，请求被拒绝。请调低思考强度后重试，或到「设置 → AI 模型」换一个模型。',
  ),
} as const;

export type ChannelNoticeKind = keyof typeof channelNotices;

export const channelNoticeText = (kind: ChannelNoticeKind): string => t(channelNotices[kind]);

/** Which notice fits a rejected request. */
export function rejectedNoticeKind(raw: string): 'rejected' | 'rejected-thinking' {
  // Uses the same pattern as errorKindOf, so the two agree on what a thinking conflict is.
  return thinkingConflict.test(raw) ? 'rejected-thinking' : 'rejected';
}
