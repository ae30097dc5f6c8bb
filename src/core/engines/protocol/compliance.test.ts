/*
 * Checks the sentence for each kind of compliance event, including the fallbacks for missing
 * fields and unknown kinds, and then the throttle that decides whether a notice shows again.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createComplianceNoticeThrottle, summarizeComplianceEvent } from './compliance.ts';

// "constructor" is a name that plain objects inherit: only the own-property check in the lookup
// keeps it from finding a function there.
for (const [event, notice] of [
  [{ kind: 'redaction_applied', total_hits: 3 }, '已脱敏 3 项敏感信息'],
  [{ kind: 'watermark_applied', method: 'lsb' }, '已对 内容 加水印 (lsb)'],
  [{ kind: 'filing_missing' }, '请配置 ICP 备案号'],
  [{ kind: 'moderation_blocked', categories: ['a', 'b'], reason: 'c' }, '内容审核拦截 (input): a,b'],
  [{ kind: 'moderation_blocked', categories: [] }, '内容审核拦截 (input): 未知原因'],
  [{ kind: 'constructor' }, 'constructor'],
  [{}, 'compliance event'],
] as const) {
  test(`${JSON.stringify(event)} reads "${notice}"`, () => {
    assert.equal(summarizeComplianceEvent(event), notice);
  });
}

test('a notice shows again after a minute, an audit notice after ten, whatever it says', () => {
  const shows = createComplianceNoticeThrottle();
  const minute = 60_000;
  // The rows run in order against one throttle. At 59,999 ms "a" is still held back, while "b" has
  // its own entry. The audit rows may start again at 0 because they keep a separate time.
  const shown = [
    ['redaction_applied', 'a', 0],
    ['redaction_applied', 'a', minute - 1],
    ['redaction_applied', 'b', minute - 1],
    ['redaction_applied', 'a', minute],
    ['audit_append', 'a', 0],
    ['audit_append', 'b', 5 * minute],
    ['audit_append', 'b', 10 * minute],
  ] as const;
  assert.deepEqual(
    shown.map(([kind, notice, now]) => shows(kind, notice, now)),
    [true, false, true, true, true, false, true],
  );
});
