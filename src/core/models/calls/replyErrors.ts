// Why a model gave no reply: sorts the raw failure into a kind, by which windows choose their notice and its button, and
// says in one sentence what people can do. Nothing here throws.

import type { BalanceNoticeKind, BillingSituation } from '../../../base/billing/balanceNotice.ts';
import { billingSituationFor, noteBillingFailure } from '../../../base/billing/spendGuard.ts';
import { classifyError, type ErrorClassification, type ErrorKind } from '../../../base/errors/classify.ts';
import {
  classifyEngineStartFailure,
  engineStartAdvice,
  type StartFailureCause,
} from '../../../base/errors/engineStart.ts';
import { contextWindowSizes, kindHint } from '../../../base/errors/kindHints.ts';
import { messageOf } from '../../../base/errors/messageOf.ts';
import { userFacingError } from '../../../base/errors/userFacing.ts';
import { isRecord, type Loose, list, record, text } from '../../../base/loose.ts';
import { i18nKey, type TextValues, t } from '../../../base/texts/translate.ts';
import { ModelCallError } from './channelError.ts';

const BRAND_KIND = {
  recharge: 'quota',
  reconnect: 'auth',
  model: 'model',
  unavailable: 'busy',
  pending: 'other',
} as const satisfies Readonly<Record<string, ErrorKind>>;

export interface BrandChannelFailure {
  readonly kind: keyof typeof BRAND_KIND;
  /** The channel's own words. */
  readonly message: string;
}

/** What is known of the user's model settings. */
export interface ReplyErrorContext {
  /** The models of the platform are in use, which run on the account. */
  readonly channelIsToken?: boolean;
  readonly loggedIn?: boolean;
  readonly tokenExpired?: boolean;
  /** Only false says something. */
  readonly hasProviderConfigured?: boolean;
  /** The provider in use, when its key has to be entered again. */
  readonly credentialReentryProvider?: string;
  /** Knows the failures of a brand's own model channel. */
  readonly brandChannelFailure?: (failure: string, status?: number) => BrandChannelFailure | undefined;
}

export interface ReplyErrorClassification {
  readonly kind: ErrorKind;
  readonly message: string;
  /** No rule knows the failure: the message is its raw text. */
  readonly untranslated?: true;
  readonly billing?: BalanceNoticeKind;
  readonly billingSituation?: BillingSituation;
  /** Why the agent engine didn't start. */
  readonly engineStart?: StartFailureCause;
}

type Refinement = (found: ReplyErrorClassification, context: ReplyErrorContext) => ReplyErrorClassification;

const refinements: readonly Refinement[] = [refineForTokenChannel, refineForNoProvider, refineForLegacyCredential];

let situation: () => ReplyErrorContext = () => ({});

/** For start-up: what is known of the user's model settings, asked at each failure. */
export function adviseBy(ask: () => ReplyErrorContext): void {
  situation = ask;
}

function presentSituation(): ReplyErrorContext {
  try {
    return situation();
  } catch {
    return {}; // advice that knows less is better than none
  }
}

/** `status`: with which the service refused, if the text doesn't tell. */
export function classifyReplyError(
  failure = '',
  context = presentSituation(),
  status?: number,
): ReplyErrorClassification {
  const ofBrand = context.brandChannelFailure?.(failure, status);
  if (ofBrand) return { kind: BRAND_KIND[ofBrand.kind], message: ofBrand.message };
  const start = classifyEngineStartFailure(failure);
  if (start) {
    return { kind: 'spawn_failed', message: engineStartAdvice(start), engineStart: start.cause };
  }
  return refinements.reduce(
    (found, refine) => refine(found, context),
    classifyReplyErrorBase(failure, context, status),
  );
}

/** A text that no rule knows comes back unchanged. */
export const humanizeReplyError = (failure?: string, context?: ReplyErrorContext): string =>
  classifyReplyError(failure, context).message;

/** What people read about a failed call; `fallback` names the failed action, for errors that say nothing to them. */
export function humanizeLlmError(error: unknown, fallback?: string): string {
  // It knows the channel and the model.
  if (error instanceof ModelCallError) return error.message;
  const { message, untranslated } = classifyReplyError(messageOf(error));
  return untranslated ? userFacingError(error, fallback) : message;
}

const placed: Partial<Readonly<Record<ErrorKind, string>>> = {
  model: i18nKey('当前模型不可用（模型 ID 错误或未开通）。请{JUMP_HINT}换一个可用模型后重试。'),
  missing: i18nKey('尚未配置大模型。请{JUMP_HINT}填好任意一家的 API Key 后重试。'),
  auth: i18nKey('API Key 无效或已失效。请{JUMP_HINT}检查并更新 Key 后重试。'),
};
const noProvider = i18nKey('尚未配置可用大模型，处理进程无法启动。请{JUMP_HINT}选择模型并填好 API Key 后重试。');
const smallWindow = i18nKey(
  '当前模型的上下文窗口只有 {have}K，低于智能体最低要求的 {need}K，装不下对话所需的工具与说明（免费通道分到的模型可能就是这种情况）。请{JUMP_HINT}换一个上下文窗口更大的模型后重试。',
);

/** Names the place where people can do something about it. */
const withPlace = (advice: string, values?: TextValues): string =>
  t(advice, { ...values, JUMP_HINT: t('到「设置 → AI 模型」') });

/** These need no place. */
const plainKinds: ReadonlySet<ErrorKind> = new Set([
  'credential_reentry',
  'resource',
  'spawn_failed',
  'busy',
  'offline_edition',
]);
const plainAdvice = (kind: ErrorKind): string => kindHint({ kind, detail: '' }) ?? '';

export function classifyReplyErrorBase(
  failure: string,
  { channelIsToken }: ReplyErrorContext = {},
  status?: number,
): ReplyErrorClassification {
  const billing = billingSituationFor(failure, { velmaro: channelIsToken, status });
  const classification = classifyError(failure, { balance: () => billing?.notice });
  const { kind, balance } = classification;
  if (balance) {
    const billingSituation = billing?.situation;
    return { kind, message: balance.message, billing: balance.kind, ...(billingSituation && { billingSituation }) };
  }
  const message = adviceFor(classification);
  return message ? { kind, message } : { kind, message: failure, untranslated: true };
}

function adviceFor({ kind, code, detail }: ErrorClassification): string | undefined {
  const sizes = code === 'context_window_small' ? contextWindowSizes(detail) : undefined;
  if (sizes) return withPlace(smallWindow, { ...sizes });
  const advice = code === 'no_llm_provider' ? noProvider : placed[kind];
  if (advice) return withPlace(advice);
  return plainKinds.has(kind) ? plainAdvice(kind) : undefined;
}

/** The platform's models need no key but a sign-in. */
export function refineForTokenChannel(
  found: ReplyErrorClassification,
  { channelIsToken, loggedIn, tokenExpired }: ReplyErrorContext,
): ReplyErrorClassification {
  if (!channelIsToken || !['auth', 'missing'].includes(found.kind)) return found;
  if (loggedIn === false) return { kind: 'login_required', message: plainAdvice('login_required') };
  if (tokenExpired) return { kind: 'token_expired', message: plainAdvice('token_expired') };
  if (found.kind === 'missing') return found;
  return { kind: 'token_expired', message: t('登录状态已失效，请重新登录后继续。') };
}

/** Without a model, nothing can start: that says more than a failed start. */
export function refineForNoProvider(
  found: ReplyErrorClassification,
  { hasProviderConfigured }: ReplyErrorContext,
): ReplyErrorClassification {
  if (hasProviderConfigured !== false || !['spawn_failed', 'busy'].includes(found.kind)) return found;
  const advice = i18nKey('尚未配置可用大模型,处理进程无法启动。请{JUMP_HINT}选择模型并填好 API Key 后重试。');
  return { kind: 'missing', message: withPlace(advice) };
}

export function refineForLegacyCredential(
  found: ReplyErrorClassification,
  { credentialReentryProvider }: ReplyErrorContext,
): ReplyErrorClassification {
  const provider = credentialReentryProvider?.trim();
  if (!provider || !['auth', 'missing', 'spawn_failed', 'busy'].includes(found.kind)) return found;
  const advice = i18nKey(
    '已保存的 {provider} API Key 使用旧版 macOS 钥匙串加密，当前版本不会读取。请{JUMP_HINT}重新填写一次 Key 后重试。',
  );
  return { kind: 'credential_reentry', message: withPlace(advice, { provider }) };
}

/** An error frame of a conversation's stream with its kind and words for people; every other frame as it is. */
export function humanizeConversationErrorFrame(
  frame: Loose | undefined,
  context?: ReplyErrorContext,
): Loose | undefined {
  if (!frame || !isErrorFrame(frame)) return frame;
  const error = record(frame.error);
  const code = frame.code ?? error.code;
  const said = messageOf(frame);
  const rawMessage =
    text(frame.raw_message) || text(frame.rawMessage) || text(error.raw_message) || said || String(code ?? '');
  noteBillingFailure(`${code ?? ''} ${rawMessage}`);
  const { untranslated, ...found } = classifyReplyError(rawMessage, context);
  const message = (untranslated && said) || found.message;
  return { ...frame, type: 'error', ...(code !== undefined && { code }), ...found, message, rawMessage };
}

function isErrorFrame({ type, error, choices }: Loose): boolean {
  const { finish_reason: reason, delta } = record(list(choices)[0]);
  if (type === 'error' || reason === 'error') return true;
  const { content, tool_calls: toolCalls } = record(delta);
  const hasContent = (content ?? toolCalls ?? null) !== null;
  return isRecord(error) && type === undefined && !hasContent;
}
