// Everything that people are shown as an error goes through here: one short sentence in their language, without stack
// traces, paths, process ids or secrets. Advice for the kind of failure goes before the failure's own text. Never throws.

import { billingSituationFor } from '../billing/spendGuard.ts';
import { redactSecrets } from '../log/redaction.ts';
import { t } from '../texts/translate.ts';
import { classifyError } from './classify.ts';
import { classifyEngineStartFailure, engineStartAdvice } from './engineStart.ts';
import { technicalHeadline } from './headline.ts';
import { kindHint } from './kindHints.ts';
import { messageOf } from './messageOf.ts';
import { withoutNoise } from './noise.ts';
import { hasWords, looksTechnical } from './technicalText.ts';
import { collapsePythonTraceback } from './traceback.ts';

/** Nobody reads further, and a whole web page may come as an error. */
const MAX_EXAMINED = 20_000;

const withoutBalance = { balance: () => undefined };

/** `scenarioFallback` names the failed action, for errors that say nothing to people: t('导出失败，请稍后重试'). */
export function userFacingError(raw: unknown, scenarioFallback?: string): string {
  const fallback = scenarioFallback ?? t('操作没有完成，请稍后重试');
  const source = collapsePythonTraceback(messageOf(raw).slice(0, MAX_EXAMINED).trim());
  if (source === '') return fallback;
  const advice = adviceFor(source);
  if (advice) return advice;
  const cleaned = redactSecrets(withoutNoise(source));
  if (!hasWords(cleaned)) return fallback;
  if (!looksTechnical(cleaned)) return cleaned;
  return technicalHeadline(cleaned, { fallback: scenarioFallback, classifyOptions: withoutBalance });
}

function adviceFor(failure: string): string | undefined {
  const engineStart = classifyEngineStartFailure(failure);
  if (engineStart) return engineStartAdvice(engineStart);
  const billing = billingSituationFor(failure);
  if (billing) return billing.notice.message;
  if (/exhausted balance|top[\s-]?up/i.test(failure) && /\bfal\b/i.test(failure)) {
    return t('图片服务（fal）账号里的余额已用完，请到 fal 充值后重试');
  }
  if (/ARK_API_KEY|未找到.*ARK/i.test(failure)) {
    return t('还没有配置视频生成密钥，请到「设置 → AI 模型 → 视频生成」填入火山方舟（ARK）API Key 后重试');
  }
  return kindHint(classifyError(failure, withoutBalance));
}
