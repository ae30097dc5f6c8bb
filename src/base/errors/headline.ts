// One sentence in place of a technical text: the human words that it begins with, and what to do.

import { i18nKey, t } from '../texts/translate.ts';
import { type ClassifyOptions, classifyError, type ErrorKind } from './classify.ts';
import { technicalHint } from './kindHints.ts';
import { messageOf } from './messageOf.ts';
import { humanLead } from './technicalText.ts';

export interface HeadlineOptions {
  /** For pages, which translate on their own. */
  readonly t?: typeof t;
  /** Names the action that failed, in its caller's words. */
  readonly fallback?: string;
  readonly classifyOptions?: ClassifyOptions;
}

/** "请求" is a request, not a plea. */
const advice = /(?<![申邀])请(?!求)|please|vui lòng|hãy|sila|يرج[ىُ]|الرجاء/i;
/** Their hints say less than the name of the failed action. */
const vagueKinds: ReadonlySet<ErrorKind> = new Set<ErrorKind>(['spawn_failed']);

export function technicalHeadline(raw: unknown, options: HeadlineOptions = {}): string {
  const { t: translate = t, fallback, classifyOptions } = options;
  const classification = classifyError(raw, classifyOptions);
  const hint = technicalHint(classification, translate);
  const found = humanLead(messageOf(raw).trim());
  if (found === '') {
    if (fallback && (!hint || vagueKinds.has(classification.kind))) return fallback;
    return hint ?? translate(i18nKey('操作失败，请稍后重试；若反复出现，请重启应用'));
  }
  const lead = translate(found);
  if (!hint && advice.test(lead)) return lead;
  const next = hint ?? translate(i18nKey('请稍后重试；若反复出现，请重启应用'));
  const parts = { p0: lead.replace(/[。.]$/, ''), p1: next };
  return /[:：]/.test(lead) ? translate(i18nKey('{p0}。{p1}'), parts) : translate(i18nKey('{p0}：{p1}'), parts);
}
