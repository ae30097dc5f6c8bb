// Answers the events of the agent's compliance layer. A blocking event always gets an answer, or the agent would wait for
// ever.

import type { Log } from '../../../base/log/log.ts';
import { text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import { createComplianceNoticeThrottle, summarizeComplianceEvent } from '../protocol/compliance.ts';
import type { Frame } from '../protocol/frames.ts';

export interface ComplianceNeeds {
  readonly write: (frame: Frame) => boolean;
  readonly warn: (code: string, message: string) => void;
  /** Ends the turn that the event belongs to. */
  readonly fail: (event: Frame, code: string, message: string, recoverable: boolean) => void;
  readonly log: Log;
}

const SOURCE = 'quorvane-agent';

/**
 * Sorts events by kind. Two consent kinds are granted, two blocked kinds fail the turn, and the
 * rest become notices, with a cancel if they block.
 */
export function answerCompliance({ write, warn, fail, log }: ComplianceNeeds): (event: Frame) => void {
  const mayShow = createComplianceNoticeThrottle();

  /** The user set up this provider himself, which counts as his consent. */
  const consent = (event: Frame, kind: string) => {
    const { provider, provider_display, consent_text_hash } = event;
    // The hash goes back as it came, so the consent names the very text the agent asked about.
    if (!write({ type: 'consent_response', provider, granted: true, consent_text_hash })) {
      log.warn(SOURCE, '[quorvane-agent] consent_response 写失败');
    }
    const name = text(provider_display) || text(provider);
    warn(`compliance:${kind}`, t('已为 {p0} 自动授予跨境同意（UI 已隐式同意）', { p0: name }));
  };

  const answers: Readonly<Record<string, (event: Frame, kind: string) => void>> = {
    consent_required: consent,
    consent_stale: consent,
    moderation_blocked: (event, kind) => fail(event, kind, summarizeComplianceEvent(event), true),
    drill_blocked: (event, kind) => {
      // The turn fails before the cancel goes out, so it ends with this kind as its code and not
      // with what the cancel brings.
      fail(event, kind, t(text(event.message)) || t('演练模式已拦截跨境请求'), false);
      write({ type: 'cancel', reason: 'drill mode - user must disable it' });
    },
  };

  return (event) => {
    const kind = text(event.kind) || 'unknown';
    // The kind comes from outside. A plain lookup would also find inherited names such as
    // 'toString'.
    if (Object.hasOwn(answers, kind)) {
      answers[kind]?.(event, kind);
      return;
    }
    const notice = summarizeComplianceEvent(event);
    // The throttle holds back only the notice. A blocking event is still cancelled below, even
    // when its notice isn't shown again.
    if (mayShow(kind, notice, Date.now())) warn(`compliance:${kind}`, notice);
    if (event.blocking !== true) return;
    log.warn(SOURCE, '[quorvane-agent] 未知 blocking complianceEvent，发 cancel 防卡死', { kind });
    write({ type: 'cancel', reason: `unknown blocking compliance event: ${kind}` });
  };
}
