// How people are told where something stands in a document.

import { headOf } from '../../../base/texts/clip.ts';
import { t } from '../../../base/texts/translate.ts';
import type { DocumentSegment } from '../../conversations/turns/message/largeDocuments.ts';

const MAX_SECTION = 28;

/** The page counts only if it lies in the segment. */
export function formatCitation(segment: DocumentSegment, page?: number): string {
  // A segment that names only its first page counts as one page long, because pageTo falls back to
  // pageFrom.
  const { docName: doc, lineFrom, lineTo, pageFrom, pageTo = pageFrom, section } = segment;
  // A page outside the segment isn't an error: with pages 3–4, page 9 falls through and the range
  // 3–4 is cited.
  if (page !== undefined && isPageOf(segment, page)) return t('「{doc}」第 {page} 页', { doc, page });
  if (pageFrom !== undefined) {
    return pageFrom === pageTo
      ? t('「{doc}」第 {page} 页', { doc, page: pageFrom })
      : t('「{doc}」第 {from}–{to} 页', { doc, from: pageFrom, to: pageTo });
  }
  const lines = { doc, from: lineFrom, to: lineTo };
  return section
    ? t('「{doc}」{section}（第 {from}–{to} 行）', { ...lines, section })
    : t('「{doc}」第 {from}–{to} 行', lines);
}

/**
 * The integer test also turns away NaN, which parseSegmentReadJson passes when a reply names no
 * page. Where the segment has no pages, each integer passes, so a caller who needs a real page has
 * to look at pageFrom too.
 */
export const isPageOf = ({ pageFrom, pageTo = pageFrom }: DocumentSegment, page: number): boolean =>
  Number.isInteger(page) && (pageFrom === undefined || (page >= pageFrom && page <= Number(pageTo)));

export const segmentCardLabel = (segment: DocumentSegment): string =>
  t('第 {i}/{n} 段 · {doc}（{loc}）', {
    ...{ i: segment.index + 1, n: segment.total, doc: segment.docName },
    loc: placeOf(segment),
  });

function placeOf({ lineFrom, lineTo, pageFrom, pageTo = pageFrom, section }: DocumentSegment): string {
  if (pageFrom !== undefined) return pageFrom === pageTo ? `P${pageFrom}` : `P${pageFrom}-${pageTo}`;
  // Pages win over a section, and a section over lines, since lines are known for each segment.
  return section ? headOf(section, MAX_SECTION) : `L${lineFrom}-${lineTo}`;
}
