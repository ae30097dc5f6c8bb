// Notices about what the agent's compliance layer did, and how often the user sees them.

import { BoundedMap } from '../../../base/boundedMap.ts';
import { type Loose, number, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import { boundedStrings } from './policyStatus.ts';

type Summarize = (event: Loose) => string;

const summaries: Readonly<Record<string, Summarize>> = {
  redaction_applied: (event) => t('已脱敏 {total} 项敏感信息', { total: number(event.total_hits) }),
  watermark_applied: (event) =>
    t('已对 {p0} 加水印 ({p1})', { p0: text(event.asset_type) || t('内容'), p1: text(event.method) }),
  watermark_waived: (event) => t('本次豁免水印：{p0}', { p0: text(event.source) }),
  audit_append: (event) =>
    t('已记审计：{p0}/{p1}（{p2} 字节）', {
      p0: text(event.provider),
      p1: text(event.model),
      p2: number(event.byte_count),
    }),
  filing_missing: (event) => t(text(event.suggestion)) || t('请配置 ICP 备案号'),
  moderation_blocked: (event) =>
    t('内容审核拦截 ({p0}): {p1}', { p0: text(event.direction) || 'input', p1: moderationReason(event) }),
};

const moderationReason = ({ categories, reason }: Loose): string =>
  boundedStrings(categories, 50, 200).join(',') || t(text(reason)) || t('未知原因');

/** One sentence on a compliance event. */
export function summarizeComplianceEvent(event: Loose): string {
  const kind = text(event.kind);
  const summarize = Object.hasOwn(summaries, kind) ? summaries[kind] : undefined;
  return summarize?.(event) ?? (t(text(event.message)) || kind || 'compliance event');
}

const MAX_REMEMBERED = 200;

/** Whether to show a notice of this kind and text now; answering yes counts as showing it. */
export type ComplianceNoticeThrottle = (kind: string, notice: string, now: number) => boolean;

/** Audit notices come with every model call: they show rarely, whatever they say. Any other shows again after a while. */
export function createComplianceNoticeThrottle({
  auditIntervalMs = 600_000,
  dedupeMs = 60_000,
} = {}): ComplianceNoticeThrottle {
  const shownAt = new BoundedMap<string, number>(MAX_REMEMBERED);
  let auditShownAt = -Infinity;
  return (kind, notice, now) => {
    if (kind === 'audit_append') {
      if (now - auditShownAt < auditIntervalMs) return false;
      auditShownAt = now;
      return true;
    }
    const key = JSON.stringify([kind, notice]);
    if (now - (shownAt.get(key) ?? -Infinity) < dedupeMs) return false;
    shownAt.set(key, now);
    return true;
  };
}
