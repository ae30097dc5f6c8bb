// The door to the service for commands of people: a client, or one sentence on why there is none right now.

import { CodedError } from '../../base/codedError.ts';
import type { Log } from '../../base/log/log.ts';
import { i18nKey, t } from '../../base/texts/translate.ts';
import { YelvoApiClient } from './client.ts';
import type { YelvoApiProc } from './service.ts';

type Service = Pick<YelvoApiProc, 'getStatus' | 'getBaseUrl' | 'getBearerToken'>;

const TIMEOUT_MS = 120_000;

const reasons: Readonly<Record<string, string>> = {
  not_initialized: i18nKey('AI 工具箱服务暂未启用'),
  starting: i18nKey('AI 工具箱正在启动中，请稍候再试'),
  crashed: i18nKey('AI 工具箱服务异常退出，正在尝试恢复'),
};
const OTHERWISE = i18nKey('AI 工具箱暂不可用，请稍后重试');

const codeOf = (state: string) => `YELVO_API_${state.toUpperCase()}`;

/** For the settings commands. `command` names the caller in the log. */
export const ensureReadyOrThrow = (service: Service | null | undefined, command: string, log: Log): YelvoApiClient =>
  clientFor(service, (state) => {
    if (service) log.warn('yelvo-api', `[yelvo-api] ${command} 不可用：子进程状态=${state}`);
    return new CodedError(codeOf(state), t(reasons[state] ?? OTHERWISE));
  });

/** For the data query commands, whose pages read the code out of the message. */
export const ensureReadyForDataQuery = (
  service: Service | null | undefined,
  channel: string,
  log: Log,
): YelvoApiClient =>
  clientFor(service, (state) => {
    if (!service) return new Error(`[${codeOf(state)}] yelvo-api 服务未初始化（packaging 排除？）`);
    log.warn('data-query', `${channel} 不可用:子进程状态=${state}`);
    return new Error(`[${codeOf(state)}]`);
  });

function clientFor(service: Service | null | undefined, refusal: (state: string) => Error): YelvoApiClient {
  const state = service?.getStatus() ?? 'not_initialized';
  if (!service || state !== 'ready') throw refusal(state);
  const { getBearerToken } = service;
  return new YelvoApiClient({ baseUrl: service.getBaseUrl(), getBearerToken, defaultTimeoutMs: TIMEOUT_MS });
}
