// Cuts long documents into segments that a model reads one by one. Each knows its place, so that what is found can be cited.

import type {
  DocumentSegment,
  LargeDocument,
  SegmentedDocuments,
} from '../../conversations/turns/message/largeDocuments.ts';
import { segmentRequirement } from '../../workflow/requirements/segment.ts';

const USUAL_SEGMENTS = 24;
/** What is left over isn't read. */
export const MOST_SEGMENTS = 32;
const FEWEST_SEGMENTS = 2;
export const MAX_SEGMENT_CHARS = 18_000;

/** As extracted documents name their pages, in each language of the application. */
const PAGE = /\[(?:第\s*(\d+)\s*页|(?:Page|الصفحة|halaman|Trang)\s*(\d+))\]/gi;

export interface SegmentOptions {
  readonly segmentChars: number;
  /** So many are aimed at: segments grow for that, up to the next. */
  readonly maxSegments?: number;
  readonly maxSegmentChars?: number;
}

export function segmentLargeDocuments(docs: readonly LargeDocument[], options: SegmentOptions): SegmentedDocuments {
  const { segmentChars, maxSegments = USUAL_SEGMENTS, maxSegmentChars = 2 * MAX_SEGMENT_CHARS } = options;
  const written = docs.filter(({ text }) => text.trim() !== '');
  const total = written.reduce((sum, { text }) => sum + text.length, 0);
  const aim = Math.max(FEWEST_SEGMENTS, Math.min(MOST_SEGMENTS, maxSegments));
  const isTooMany = Math.ceil(total / Math.max(1000, segmentChars)) > aim;
  const widened = Math.min(Math.max(segmentChars, maxSegmentChars), Math.max(segmentChars, Math.ceil(total / aim)));
  const pieces = written.flatMap((doc) => piecesOf(doc, isTooMany ? widened : segmentChars));
  const kept = pieces.slice(0, MOST_SEGMENTS);
  return {
    chunks: kept.map((piece, index) => ({ ...piece, index, total: kept.length })),
    truncatedSegments: pieces.length - kept.length,
  };
}

function piecesOf({ name: docName, text }: LargeDocument, size: number): Omit<DocumentSegment, 'index' | 'total'>[] {
  let openPage = '';
  return segmentRequirement(text, size)
    .segments.filter((segment) => segment.text.trim() !== '')
    .map(({ text: written, lineFrom, lineTo, section }) => {
      // Whoever reads on in the middle of a page has to know which one it is.
      const beginsPage = written.trimStart().search(PAGE) === 0;
      const whole = openPage && !beginsPage ? `${openPage}\n${written}` : written;
      openPage = [...written.matchAll(PAGE)].at(-1)?.[0] ?? openPage;
      return { docName, text: whole, lineFrom, lineTo, ...(section && { section }), ...extractPageRange(whole) };
    });
}

export function extractPageRange(text: string): Pick<DocumentSegment, 'pageFrom' | 'pageTo'> {
  const pages = Array.from(text.matchAll(PAGE), ([, chinese, other]) => Number(chinese ?? other)).filter(
    (page) => page > 0,
  );
  return pages.length > 0 ? { pageFrom: Math.min(...pages), pageTo: Math.max(...pages) } : {};
}
