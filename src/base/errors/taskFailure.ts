// Why a task failed, as one of a few codes that can be counted: no word of the error itself goes with them.

import { record } from '../loose.ts';
import { messageOf } from './messageOf.ts';

const TASK_FAILURE_CODES = [
  'EXECUTION_TIMEOUT',
  'USER_CANCELLED',
  'NETWORK_ERROR',
  'ENGINE_UNAVAILABLE',
  'EXECUTION_ERROR',
  'PROCESS_INTERRUPTED',
] as const;
export type TelemetryErrorCode = (typeof TASK_FAILURE_CODES)[number];

/** The first that fits counts. */
const signs: readonly (readonly [RegExp, TelemetryErrorCode])[] = [
  [/timeout|timed out|超时/, 'EXECUTION_TIMEOUT'],
  [/cancel|已停止|用户停止/, 'USER_CANCELLED'],
  [/network|fetch|econn|断网|网络/, 'NETWORK_ERROR'],
  [/unavailable|无可用|未初始化/, 'ENGINE_UNAVAILABLE'],
];

export const taskFailureCode = (value: unknown): TelemetryErrorCode | undefined =>
  TASK_FAILURE_CODES.find((code) => code === value);

export function errorCode(error: unknown): TelemetryErrorCode {
  const { code, kind } = record(error);
  const words = `${kind ?? ''} ${messageOf(error) || String(error)}`.toLowerCase();
  return taskFailureCode(code) ?? signs.find(([sign]) => sign.test(words))?.[1] ?? 'EXECUTION_ERROR';
}

/** How a task that failed for this reason ended. */
export function failedStatus(code: TelemetryErrorCode): 'failed' | 'timeout' | 'cancelled' {
  if (code === 'EXECUTION_TIMEOUT') return 'timeout';
  return code === 'USER_CANCELLED' ? 'cancelled' : 'failed';
}
