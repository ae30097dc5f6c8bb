// Why an employee says nothing for a while, in a sentence; empty when it isn't held up.

import { type Loose, number } from '../../src/base/loose.ts';
import { t } from '../../src/base/texts/translate.ts';

/** `event`: what happened in its turn beside its text. */
export function delayOf(event: Loose): string {
  if (event.kind === 'waiting-network') return t('网络断开了，恢复后会继续回复');
  if (event.kind !== 'retry-status') return '';
  const values = {
    seconds: Math.ceil(number(event.waitSeconds)),
    attempt: number(event.attempt),
    maxAttempts: number(event.maxAttempts),
  };
  return event.reasonKind === 'rate_limit'
    ? t('模型服务限制了请求频率，{seconds} 秒后继续（第 {attempt} 次，共 {maxAttempts} 次）', values)
    : t('模型暂时没有回应，{seconds} 秒后重试（第 {attempt} 次，共 {maxAttempts} 次）', values);
}
