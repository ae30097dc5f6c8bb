// What people read when the agent can't start, ends by itself or reports an error: one sentence each, never a path or a
// stack trace. The two general sentences about a failed start are known to `classifyEngineStartFailure`.

import type { FailureKind } from '../../../agent/contract.ts';
import { balanceText, currentBrain, VELMARO_PROVIDER } from '../../base/billing/spendGuard.ts';
import { CodedError } from '../../base/codedError.ts';
import { classifyError } from '../../base/errors/classify.ts';
import { tellsOfDamagedCode } from '../../base/errors/damagedCode.ts';
import { ENGINE_FILES_DAMAGED } from '../../base/errors/engineStart.ts';
import { technicalHeadline } from '../../base/errors/headline.ts';
import { technicalHint } from '../../base/errors/kindHints.ts';
import { userFacingError } from '../../base/errors/userFacing.ts';
import { record, text } from '../../base/loose.ts';
import { t } from '../../base/texts/translate.ts';
import { classifyReplyError } from '../models/calls/replyErrors.ts';
import type { TurnFailure } from './protocol/turnEnd.ts';

/** An error that the running agent reported. The agent's own sentences are translated, technical texts replaced. */
export const humanizeStreamError = (raw: string): string =>
  userFacingError(t(raw), t('AI 运行时处理出错，请重试；若反复出现，请重启应用'));

/** What a kind of failure is called where errors are sorted by their text; the others have the same name there. */
const sortedAs: Partial<Readonly<Record<FailureKind, string>>> = {
  context_limit: 'payload too large',
  network: 'network error',
};
const TOO_MANY_REQUESTS = 429;

/** The network is there, but nobody answers at the service's address. */
const isUnanswered = /ECONNREFUSED|ENOTFOUND|EHOSTUNREACH|ETIMEDOUT|Connect Timeout/;

/** Why a turn failed. A model service speaks to engineers, in its own language. */
export function humanizeFailure({ kind, message, status }: Pick<TurnFailure, 'kind' | 'message' | 'status'>): string {
  // A service that is there and wants a pause isn't out of order.
  const isTooFast = kind === 'server_overloaded' && status === TOO_MANY_REQUESTS;
  const detail = `${isTooFast ? 'rate limit' : (sortedAs[kind] ?? kind)}: ${message}`;
  const channelIsToken = currentBrain()?.provider === VELMARO_PROVIDER;
  const found = classifyReplyError(detail, undefined, status);
  if (!found.untranslated) return found.message;
  if (kind === 'network' && !channelIsToken && isUnanswered.test(message)) {
    return t('连不上模型服务，请检查网络和「设置 → AI 模型」里的接口地址后重试');
  }
  return technicalHint({ kind: found.kind, detail }) ?? humanizeStreamError(message);
}

/** These are usually about people's own files, which they can do something about; here they are about the agent's. */
const REFUSALS: readonly string[] = ['EACCES', 'EPERM', 'EBUSY'];

/** An error with which the agent's process failed to start. */
export function humanizeSpawnError(error: unknown): string {
  const { code } = record(error);
  if (code === 'ENOENT' || code === 'ENOTDIR') return t('Quorvane 运行时文件缺失或不可用，请重试或重启应用');
  if (error instanceof CodedError) return error.message;
  const fallback = t('Quorvane 运行时启动失败，请重试；若反复出现，请重启应用');
  return REFUSALS.includes(text(code)) ? fallback : technicalHeadline(error, { fallback });
}

/**
 * An agent that ended by itself, from the end of its error output. `otherwise` is said when that tells nothing; left out,
 * it says that the agent ended right at its start.
 */
export function humanizeExit(
  errorOutput: string,
  otherwise = t('Quorvane 运行时启动即退出，请重试；若反复出现，请重启应用'),
): string {
  if (tellsOfDamagedCode(errorOutput)) return t(ENGINE_FILES_DAMAGED);
  const balance = balanceText(errorOutput);
  if (balance) return balance;
  const classification = classifyError(errorOutput);
  // "The process failed to start" says less than what the caller knows.
  return (classification.kind !== 'spawn_failed' && technicalHint(classification)) || otherwise;
}
