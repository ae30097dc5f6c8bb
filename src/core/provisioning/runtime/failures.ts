// Why an attempt to install the runtime failed, as far as it decides what comes next: trouble on the way is tried again,
// files that don't match once, everything else is for people.

import { messageOf } from '../../../base/errors/messageOf.ts';
import { userFacingError } from '../../../base/errors/userFacing.ts';
import { record, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { RuntimeInstallState } from '../../../bridge/requests/runtimeBoot.ts';

export type RuntimeFailureKind =
  /** Connection trouble, and whoever answers too late. */
  | 'network'
  /** Refused, perhaps only for now. */
  | 'http'
  /** What came isn't what was promised. */
  | 'integrity'
  | 'permanent';

const MOST_CAUSES = 6;
const NETWORK_CODES: ReadonlySet<string> = new Set([
  ...['ECONNRESET', 'ECONNREFUSED', 'ECONNABORTED', 'ETIMEDOUT', 'EPIPE', 'EAI_AGAIN', 'ENOTFOUND'],
  ...['ENETUNREACH', 'ENETDOWN', 'EHOSTUNREACH', 'EHOSTDOWN'],
]);
/** Another program holds a file, or the system forbids it. */
export const LOCKED_CODES: readonly string[] = ['EPERM', 'EBUSY', 'EACCES'];
const CERTIFICATE_CODE = /CERT|SSL|TLS|SELF_SIGNED|UNABLE_TO_VERIFY/;

export class RuntimeFailure extends Error {
  override readonly name: string = 'RuntimeFailure';
  readonly kind: RuntimeFailureKind;

  constructor(kind: RuntimeFailureKind, message: string, cause?: unknown) {
    super(message, cause === undefined ? undefined : { cause });
    this.kind = kind;
  }
}

/** Statuses that may be others in a moment. */
export const kindOfStatus = (status: number): RuntimeFailureKind =>
  status === 408 || status === 425 || status === 429 || status >= 500 ? 'http' : 'permanent';

/** Files of this computer: trying again right away would fail in the same way, whatever the system called the failure. */
export async function locally<Result>(work: Promise<Result>): Promise<Result> {
  try {
    return await work;
  } catch (error) {
    if (error instanceof RuntimeFailure) throw error;
    throw Object.assign(new RuntimeFailure('permanent', messageOf(error), error), { code: codeOf(error) });
  }
}

export function runtimeFailureKind(error: unknown): RuntimeFailureKind {
  for (const cause of causesOf(error)) {
    if (cause instanceof RuntimeFailure) return cause.kind;
    const code = codeOf(cause);
    if (CERTIFICATE_CODE.test(code)) return 'permanent';
    if (isNetworkCode(code) || innerErrors(cause).some((inner) => isNetworkCode(codeOf(inner)))) return 'network';
  }
  const isCutOff = error instanceof TypeError && ['fetch failed', 'terminated'].includes(error.message);
  return isCutOff ? 'network' : 'permanent';
}

/** For people: what happened and what to do. */
export function sentenceFor(error: unknown, status: RuntimeInstallState['status']): string {
  if (status === 'installing' && LOCKED_CODES.includes(codeOf(error))) {
    return t(
      '运行时文件写入失败，可能被占用或受系统权限/安全软件限制。已保留下载归档，请关闭其他 Quorvane 实例后重试；如仍失败，请提供安全软件拦截记录。',
    );
  }
  if (causesOf(error).some((cause) => CERTIFICATE_CODE.test(codeOf(cause)))) {
    return t('无法确认下载服务器的身份。请检查电脑的日期和时间，以及网络代理，然后重试');
  }
  const message = messageOf(error);
  if (/^(?:terminated|fetch failed)$|ECONNRESET|UND_ERR_SOCKET/i.test(message)) {
    return t('下载连接中断，请点击重试继续下载。');
  }
  return userFacingError(error, t('运行时下载或安装失败，请点击重试'));
}

/** What lies behind an error, for the log. */
export const describeFailureCause = (error: unknown): string =>
  causesOf(error)
    .slice(1)
    .map((cause) => {
      const inner = innerErrors(cause).map((one) => codeOf(one) || messageOf(one));
      return [codeOf(cause), inner.length > 0 ? inner.join('/') : messageOf(cause)].filter(Boolean).join(' ');
    })
    .filter(Boolean)
    .join(' <- ');

/** With the error itself. */
function causesOf(error: unknown): readonly unknown[] {
  const causes: unknown[] = [];
  for (let cause = error; cause && causes.length < MOST_CAUSES; cause = record(cause).cause) causes.push(cause);
  return causes;
}

export const codeOf = (error: unknown): string => text((error as { code?: unknown } | undefined)?.code);
const isNetworkCode = (code: string) => NETWORK_CODES.has(code) || code.startsWith('UND_ERR_');
const innerErrors = (error: unknown): readonly unknown[] => (error instanceof AggregateError ? error.errors : []);
