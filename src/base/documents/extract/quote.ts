// Finds where a passage stands in a document that was read: the page and the box on it, the cell, or the file as a whole.

import { foldCjkRadicals } from './cjkRadicals.ts';
import { type Box, cellRef, type ExtractedDocument } from './document.ts';

export interface QuoteLocation {
  readonly docName: string;
  readonly type: 'pdf' | 'xlsx' | 'docx' | 'text';
  /** The passage as it was asked for. */
  readonly keyword: string;
  readonly match: 'exact' | 'fuzzy' | 'none';
  readonly page?: number;
  /** Absent when the passage runs over several pieces of the page. */
  readonly bbox?: Box;
  readonly cell?: string;
}

const MIN_QUOTE_LEN = 2;
const ITEM_LEN = 12;
const MIN_FUZZY_QUOTE_LEN = 6;
const FUZZY_WINDOWS = [12, 8, 6];
const MIN_FUZZY_CELL_LEN = 4;

const TYPES: Readonly<Record<ExtractedDocument['kind'], QuoteLocation['type']>> = {
  ...{ pdf: 'pdf', unsupported: 'pdf', xlsx: 'xlsx', docx: 'docx' },
  ...{ pptx: 'text', email: 'text', json: 'text', text: 'text', html: 'text' },
};

/** Texts that look the same are the same: without blanks, invisible marks and differences of case and width. */
export const normalizeForMatch = (text: string): string =>
  foldCjkRadicals(text)
    .normalize('NFKC')
    .toLowerCase()
    .replace(/[\s\p{Cf}]+/gu, '');

export function locateQuote(document: ExtractedDocument, keyword: string): QuoteLocation {
  const quote = normalizeForMatch(keyword);
  const base = { docName: document.fileName, type: TYPES[document.kind], keyword };
  const found = quote.length < MIN_QUOTE_LEN ? undefined : locate(document, quote);
  return { ...base, match: 'none', ...found };
}

type Found = Omit<QuoteLocation, 'docName' | 'type' | 'keyword'> | undefined;

function locate(document: ExtractedDocument, quote: string): Found {
  if (document.kind === 'pdf') return onPage(document, quote);
  if (document.kind === 'xlsx') return inCell(document, quote);
  return normalizeForMatch(document.text).includes(quote) ? { match: 'fuzzy' } : undefined;
}

function onPage({ pages }: ExtractedDocument, quote: string): Found {
  const texts = pages.map((page) => ({ ...page, text: normalizeForMatch(page.text) }));
  const find = (passage: string, start: string, match: 'exact' | 'fuzzy'): Found => {
    const found = texts.find(({ text }) => text.includes(passage));
    const bbox = found?.items.find(({ text }) => normalizeForMatch(text).includes(start))?.bbox;
    return found && { match, page: found.page, ...(bbox && { bbox }) };
  };
  const exact = find(quote, quote.slice(0, ITEM_LEN), 'exact');
  if (exact || quote.length < MIN_FUZZY_QUOTE_LEN) return exact;
  for (const length of FUZZY_WINDOWS) {
    const step = Math.max(2, Math.floor(length / 2));
    for (let start = 0; start + length <= quote.length; start += step) {
      const window = quote.slice(start, start + length);
      const found = find(window, window, 'fuzzy');
      if (found) return found;
    }
  }
  return undefined;
}

function inCell({ sheets }: ExtractedDocument, quote: string): Found {
  for (const { name, rows } of sheets) {
    for (const [row, cells] of rows.entries()) {
      for (const [column, content] of cells.entries()) {
        const cell = normalizeForMatch(content);
        const isLong = Math.min(cell.length, quote.length) >= MIN_FUZZY_CELL_LEN;
        const match = cell === quote ? 'exact' : isLong && (cell.includes(quote) || quote.includes(cell)) && 'fuzzy';
        if (match) return { match, cell: cellRef(name, row, column) };
      }
    }
  }
  return undefined;
}
