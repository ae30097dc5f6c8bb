// What people read when the brand's channel fails: why it can't be connected, and why a model gave no reply.

import { messageOf } from '../../../base/errors/messageOf.ts';
import { number, record, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import { type BrandChannelErrorKind, brandChannelErrorKind } from '../../../bridge/brandChannelErrors.ts';

const FORBIDDEN = 403;

const statusOf = (error: unknown): number => number(record(error).status);

export function errorKindOf(error: unknown): BrandChannelErrorKind | undefined {
  const { code, bodySnippet } = record(error);
  const status = statusOf(error);
  const said = [text(code), messageOf(error), text(bodySnippet)].filter((part) => part !== '');
  return brandChannelErrorKind([...(status ? [`HTTP ${status}`] : []), ...said].join(' '));
}

/** Why a request about the connection failed. `name` is the channel's. */
export function failureReason(error: unknown, name: string): string {
  const status = statusOf(error);
  if (status === 404) return t('通道接口尚未上线');
  const kind = errorKindOf(error);
  if (kind === 'pending') return t('服务端尚未支持账号密钥');
  if (kind === 'recharge') return t('Orvel不足，请先充值');
  if (kind === 'reconnect') return t('通道凭据失效，请点「重新连接」');
  if (status === FORBIDDEN) return t('账号暂不可用，请联系客服');
  if (kind === 'unavailable' || status >= 500) return t('{name}暂时不可用，请稍后再试。', { name });
  return t('网络异常，暂时连不上通道，请稍后重试');
}

/** Why a model gave no reply; nothing when that has nothing to do with the channel. */
export function brandChannelFailure(failure: string, name: string, status?: number) {
  const kind = brandChannelErrorKind(failure);
  // The key is good, but the account may not use it any more: another key wouldn't help.
  if (status === FORBIDDEN && (kind === undefined || kind === 'reconnect')) {
    return { kind: 'pending', message: unavailable(name, t('账号暂不可用，请联系客服')) } as const;
  }
  return kind && { kind, message: failureMessage(kind, name) };
}

export function failureMessage(kind: BrandChannelErrorKind, name: string): string {
  switch (kind) {
    case 'recharge':
      return t('Orvel不足，请充值后继续使用。');
    case 'pending':
      return unavailable(name, t('服务端尚未支持账号密钥'));
    case 'reconnect':
      return t('通道凭据失效，请到「设置 → 连接」点「重新连接」。');
    case 'model':
      return t('当前模型已下线，请到「设置 → 连接」换一个模型。');
    case 'unavailable':
      return t('{name}暂时不可用，请稍后再试。', { name });
  }
}

/** Why nobody can chat until somebody else has done something about it. */
export const unavailable = (name: string, reason: string): string =>
  t('{name}待开通（{reason}），暂时无法对话。', { name, reason });
