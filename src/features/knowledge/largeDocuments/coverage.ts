// What people are told of a reading: how much of the documents it covers, and what to be careful with.

import { t } from '../../../base/texts/translate.ts';
import { MOST_SEGMENTS } from './segments.ts';

const NAMED_FAILURES = 5;

export interface Coverage {
  /** With those that weren't read. */
  readonly totalSegments: number;
  readonly succeededSegments: number;
  readonly relevantSegments: number;
  readonly failedSegments: number;
  readonly failedLocations: readonly string[];
  /** Behind the last one that is read. */
  readonly skippedSegments: number;
  readonly unverifiedNumbersCount: number;
  /** Documents that are longer than what was taken from them. */
  readonly truncatedDocNames: readonly string[];
}

export function buildCoverageSummary(coverage: Coverage): string {
  const { failedLocations, failedSegments, skippedSegments, truncatedDocNames, unverifiedNumbersCount } = coverage;
  const { totalSegments: total, succeededSegments: ok, relevantSegments: rel } = coverage;
  return [
    t('覆盖报告：共拆分为 {total} 段，成功通读 {ok} 段，其中 {rel} 段包含相关依据。', { total, ok, rel }),
    failedSegments > 0 &&
      t('有 {n} 段未能读出（{locs}），对应范围可能存在遗漏。', {
        n: failedSegments,
        locs: failedLocations.slice(0, NAMED_FAILURES).join(t('、')),
      }),
    skippedSegments > 0 &&
      t('另有 {n} 段超出单次最大分段上限（{cap} 段）未自动分读，建议拆分文档后分批处理。', {
        n: skippedSegments,
        cap: MOST_SEGMENTS,
      }),
    unverifiedNumbersCount > 0 &&
      t('回原文核对发现 {n} 处数字未在对应段落原样出现，已标注 [未核实数字]，引用前请以原文为准。', {
        n: unverifiedNumbersCount,
      }),
    truncatedDocNames.length > 0 &&
      t('注意：以下文档原件超过单次自动解析上限，仅覆盖了已提取部分：{docs}。', {
        docs: truncatedDocNames.join(t('、')),
      }),
  ]
    .filter(Boolean)
    .join(' ');
}
