// What a model's reply says about a segment. Prose instead of the form that was asked for counts as one finding.

import { list, present, record, text } from '../../../base/loose.ts';
import { headOf } from '../../../base/texts/clip.ts';
import { t } from '../../../base/texts/translate.ts';
import { objectInReply } from '../../../core/models/replyJson/extract.ts';
import type { DocumentSegment } from '../../conversations/turns/message/largeDocuments.ts';
import { isPageOf } from './citations.ts';
import { numberCheck } from './numbers.ts';

export interface Finding {
  readonly point: string;
  /** Copied from the document. */
  readonly quote?: string;
  readonly page?: number;
  readonly section?: string;
  readonly lineFrom: number;
  readonly lineTo: number;
  /** Numbers of the point that the segment doesn't have. */
  readonly unverifiedNumbers: readonly string[];
}

export interface SegmentRead {
  /**
   * True as soon as there is a finding, even if the reply itself says false.
   */
  readonly relevant: boolean;
  readonly summary: string;
  readonly findings: readonly Finding[];
}

const MOST_FINDINGS = 12;
const MAX_POINT = 600;
const MAX_QUOTE = 200;
const MAX_SUMMARY = 400;
const MAX_OWN_SUMMARY = 300;
const MAX_PROSE = 1200;
/**
 * Each part of the pattern is optional, so an empty reply matches too and gives no finding.
 */
const NOTHING = /^(?:无相关内容|无相关|不相关|none|not relevant|n\/a)?[。.\s]*$/i;

export const nothingRelevant = (): string => t('本段无相关内容');

export function parseSegmentReadJson(reply: string, segment: DocumentSegment): SegmentRead {
  const found = objectInReply(reply);
  // The cut to twelve comes before blank entries are dropped, so a blank one uses up a place.
  const said = found ? list(found.findings).slice(0, MOST_FINDINGS).flatMap(statementIn) : proseIn(reply);
  const { lineFrom, lineTo, pageFrom, section } = segment;
  const missingNumbers = numberCheck(segment.text);
  // Without a page, NaN fails isPageOf and the segment's first page is used. In a segment of pages
  // 3–5, a reply's page 4 is kept, while 9 becomes 3.
  const findings = said.map(({ page = Number.NaN, point, quote }) => {
    const place = { section, lineFrom, lineTo };
    return present({
      point: headOf(point, MAX_POINT),
      quote: headOf(quote ?? '', MAX_QUOTE) || undefined,
      page: pageFrom !== undefined && isPageOf(segment, page) ? page : pageFrom,
      ...place,
      unverifiedNumbers: missingNumbers(point),
    }) as Finding;
  });
  const relevant = found?.relevant === true || findings.length > 0;
  const ownSummary = found ? headOf(text(found.summary).trim(), MAX_SUMMARY) : withoutFence(reply);
  const points = findings.slice(0, 2).map(({ point }) => point);
  // A summary is never empty: the reply's own comes first, then its first two points, then the
  // fixed sentence.
  const summary = ownSummary || headOf(points.join('；'), MAX_OWN_SUMMARY) || nothingRelevant();
  return { relevant, summary, findings };
}

interface Statement {
  readonly point: string;
  readonly quote?: string;
  readonly page?: number;
}

function statementIn(item: unknown): Statement[] {
  const { point, fact, quote, page } = record(item);
  // An entry may be a bare string or an object with point or fact; the first that isn't blank
  // counts. An entry with none of them yields an empty list, which flatMap drops.
  const said = [item, point, fact].map((value) => text(value).trim()).find(Boolean);
  // A page written as a string is ignored, and the finding then falls back to the segment's first
  // page.
  return said ? [{ point: said, quote: text(quote).trim(), ...(typeof page === 'number' && { page }) }] : [];
}

const proseIn = (reply: string): Statement[] => {
  const point = withoutFence(reply);
  return NOTHING.test(point) ? [] : [{ point }];
};

function withoutFence(reply: string): string {
  // Both ends are matched separately, so a fence that was opened but not closed is removed as
  // well.
  const written = reply.trim().replace(/^```(?:json)?\s*|\s*```$/gi, '');
  return headOf(written.trim(), MAX_PROSE);
}
