// What becomes of a file that was read: its text, and where in the file each piece of it stands.

import type { ParsedEmail } from '../messages/email.ts';

const KINDS = {
  pdf: ['pdf'],
  xlsx: ['xlsx', 'xls', 'csv'],
  docx: ['docx', 'doc'],
  pptx: ['pptx'],
  email: ['eml', 'msg'],
  json: ['json'],
  text: ['txt', 'md', 'log'],
  html: ['html', 'htm'],
} as const;

export type DocKind = keyof typeof KINDS | 'unsupported';

/** Left, top, right and bottom, as parts of the page's width and height. */
export type Box = readonly [left: number, top: number, right: number, bottom: number];

export interface PdfTextItem {
  readonly text: string;
  readonly bbox: Box;
}

export interface PdfPage {
  /** From 1. */
  readonly page: number;
  readonly text: string;
  readonly items: readonly PdfTextItem[];
}

export interface SheetGrid {
  readonly name: string;
  /** From the sheet's first row and column on; an empty row is an empty list. */
  readonly rows: readonly (readonly string[])[];
}

export type EmailSummary = Omit<ParsedEmail, 'messageId' | 'body'>;

export interface ExtractedDocument {
  readonly fileName: string;
  readonly kind: DocKind;
  /** Empty when nothing could be read. */
  readonly text: string;
  readonly pages: readonly PdfPage[];
  readonly sheets: readonly SheetGrid[];
  /** Something is missing in the text. */
  readonly truncated?: true;
  /** A sentence for people: why there is no text, or not all of it. */
  readonly warning?: string;
  /** Pages without a text of their own, ascending. */
  readonly scannedPages?: readonly number[];
  readonly totalPages?: number;
  /** Some of the text was recognised in pictures. */
  readonly ocr?: true;
  readonly ocrPages?: readonly number[];
  readonly email?: EmailSummary;
}

/** What a reader finds out; the rest is known before. */
export type Reading = Partial<Omit<ExtractedDocument, 'fileName' | 'kind'>> & { readonly text: string };

/** Longer texts of single files are cut. */
export const MAX_EXTRACTED_TEXT_CHARS = 4_000_000;

export const endingOf = (name: string): string => /\.([^./\\]+)$/.exec(name)?.[1]?.toLowerCase() ?? '';

export function docKindOf(fileName: string): DocKind {
  const ending = endingOf(fileName);
  const found = Object.entries(KINDS).find(([, endings]) => endings.some((one) => one === ending));
  return (found?.[0] as DocKind | undefined) ?? 'unsupported';
}

/** The place of a cell, both counted from 0: "Sheet1!B7". */
export function cellRef(sheet: string, row: number, column: number): string {
  let letters = '';
  for (let rest = column + 1; rest > 0; rest = Math.floor((rest - 1) / 26)) {
    letters = String.fromCharCode(65 + ((rest - 1) % 26)) + letters;
  }
  return `${sheet}!${letters}${row + 1}`;
}
