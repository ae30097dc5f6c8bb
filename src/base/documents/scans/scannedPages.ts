// Gives pages that are only pictures a text: as pictures for a model that reads them, and back into the document.

import { stat } from 'node:fs/promises';
import { t } from '../../texts/translate.ts';
import type { ExtractedDocument } from '../extract/document.ts';
import { renderInThread } from '../extract/documentThread.ts';
import { MAX_EXTRACT_BINARY_BYTES } from '../extract/extract.ts';
import { pagesText } from '../extract/pagesText.ts';
import type { RenderedPage } from './pageImages.ts';

export const MAX_OCR_PAGES = 12;

export interface OcrPageText {
  readonly page: number;
  readonly text: string;
}

/** The first dozen of them. Fails when the file can't be opened. */
export async function renderScannedPages(path: string, pages: readonly number[]): Promise<readonly RenderedPage[]> {
  const file = pages.length > 0 ? await stat(path).catch(() => undefined) : undefined;
  if (!file?.isFile() || file.size > MAX_EXTRACT_BINARY_BYTES) return [];
  return renderInThread(path, pages.slice(0, MAX_OCR_PAGES));
}

/** The document with what was recognised, and an honest word on what is still missing. */
export function mergeOcrPages(document: ExtractedDocument, recognised: readonly OcrPageText[]): ExtractedDocument {
  if (recognised.length === 0) return document;
  const texts = new Map(recognised.flatMap(({ page, text }) => (text.trim() ? [[page, text.trim()]] : [])));
  const pages = document.pages.map((page) => {
    const text = texts.get(page.page);
    return text === undefined ? page : { ...page, text, items: [] };
  });
  const replaced = document.pages.flatMap(({ page }) => (texts.has(page) ? [page] : []));
  const ocrPages = [...new Set([...(document.ocrPages ?? []), ...replaced])].toSorted((a, b) => a - b);
  const scannedPages = (document.scannedPages ?? []).filter((page) => !texts.has(page));
  const values = { p0: ocrPages.length, p1: scannedPages.length };
  const warning =
    scannedPages.length > 0
      ? t('已 OCR {p0} 页；还有 {p1} 页未识别（超出单次上限），锚点只能到页级', values)
      : t('扫描件已 OCR {p0} 页 —— 文字由视觉模型识别，可能有误，锚点只能到页级', values);
  return { ...document, pages, ocr: true, ocrPages, scannedPages, text: pagesText(pages), warning };
}
