// Why a request about a conversation did not work, in the words that callers act on and people read.

import { messageOf } from '../../../base/errors/messageOf.ts';
import { t } from '../../../base/texts/translate.ts';
import { YelvoApiError } from '../../runtime/serviceError.ts';

export interface ControlFailure {
  readonly ok: false;
  /** "unsupported": this runtime doesn't know the request. "not-found": it doesn't know the session. */
  readonly reason: 'unsupported' | 'not-found' | 'busy' | 'unavailable' | 'error';
  readonly message: string;
  /** HTTP status; 0 when no answer came. */
  readonly status?: number;
}

export const unavailable = (): ControlFailure => ({
  ok: false,
  reason: 'unavailable',
  message: t('运行时服务暂时连不上，请稍后再试'),
});

export function classifyAgentError(error: unknown): ControlFailure {
  if (!(error instanceof YelvoApiError)) return { ok: false, reason: 'error', message: messageOf(error) || 'error' };
  const { status } = error;
  const detail = error.detail.trim();
  if (status === 405 || status === 501 || (status === 404 && /^not found$/i.test(detail))) {
    return { ok: false, reason: 'unsupported', message: t('当前运行时版本不支持这个操作，请更新应用'), status };
  }
  if (status === 404) {
    return { ok: false, reason: 'not-found', message: detail || t('运行时里找不到这个会话'), status };
  }
  if (status === 409 && /\bno (active )?goal\b/i.test(detail)) {
    return { ok: false, reason: 'error', message: t('还没有进行中的目标，先设定一个目标再添加子目标'), status };
  }
  if (status === 409 || status === 423) {
    return { ok: false, reason: 'busy', message: detail || t('会话正在进行中，请稍后再试'), status };
  }
  if (status === 0) return { ...unavailable(), status };
  return { ok: false, reason: 'error', message: detail || error.message, status };
}
