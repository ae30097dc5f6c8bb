// What a model's reply says about a segment. Prose instead of the form that was asked for counts as one finding.

import { list, present, record, text } from '../../../base/loose.ts';
import { headOf } from '../../../base/texts/clip.ts';
import { t } from '../../../base/texts/translate.ts';
import { objectInReply } from '../../../core/models/replyJson/extract.ts';
import type { DocumentSegment } from '../../conversations/turns/message/largeDocuments.ts';
import { isPageOf } from './citations.ts';
import { verifyFindingNumbers } from './numbers.ts';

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
const NOTHING = /^(?:无相关内容|无相关|不相关|none|not relevant|n\/a)?[。.\s]*$/i;

export const nothingRelevant = (): string => t('本段无相关内容');

export function parseSegmentReadJson(reply: string, segment: DocumentSegment): SegmentRead {
  const found = objectInReply(reply);
  if (!found) return proseRead(reply, segment);
  const findings = list(found.findings)
    .slice(0, MOST_FINDINGS)
    .flatMap((item) => findingIn(item, segment));
  const relevant = found.relevant === true || findings.length > 0;
  const points = findings.slice(0, 2).map(({ point }) => point);
  const summary =
    headOf(text(found.summary).trim(), MAX_SUMMARY) || (relevant ? headOf(points.join('；'), MAX_OWN_SUMMARY) : '');
  return { relevant, summary: summary || nothingRelevant(), findings };
}

function proseRead(reply: string, segment: DocumentSegment): SegmentRead {
  const prose = headOf(
    reply
      .trim()
      .replace(/^```(?:json)?\s*|\s*```$/gi, '')
      .trim(),
    MAX_PROSE,
  );
  const relevant = !NOTHING.test(prose);
  const findings = relevant ? [findingAt(segment, { point: prose, page: segment.pageFrom })] : [];
  return { relevant, summary: prose || nothingRelevant(), findings };
}

function findingIn(item: unknown, segment: DocumentSegment): Finding[] {
  const { point, fact, quote, page } = record(item);
  const said = [item, point, fact].map((value) => text(value).trim()).find(Boolean);
  if (!said) return [];
  const isKnown = typeof page === 'number' && isPageOf(segment, page);
  return [
    findingAt(segment, {
      point: said,
      quote: headOf(text(quote).trim(), MAX_QUOTE) || undefined,
      page: segment.pageFrom !== undefined && isKnown ? page : segment.pageFrom,
    }),
  ];
}

function findingAt(
  { lineFrom, lineTo, section, text: written }: DocumentSegment,
  {
    point,
    ...found
  }: Pick<Finding, 'point'> & { readonly quote?: string | undefined; readonly page: number | undefined },
): Finding {
  const unverifiedNumbers = verifyFindingNumbers(point, written);
  const place = { section, lineFrom, lineTo };
  return present({ point: headOf(point, MAX_POINT), ...found, ...place, unverifiedNumbers }) as Finding;
}
