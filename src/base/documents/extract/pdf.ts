// The text of PDF files, page by page, with the place of each piece of it. Pages that are only pictures are named.

import { createRequire } from 'node:module';
import { dirname, join, sep } from 'node:path';
import { getDocument } from 'pdfjs-dist/legacy/build/pdf.mjs';
// Loaded here, so that it is told as what it is when the file is missing or damaged.
import 'pdfjs-dist/legacy/build/pdf.worker.mjs';
import { messageOf } from '../../errors/messageOf.ts';
import { t } from '../../texts/translate.ts';
import { ligatureReader, mayHoldLigatures } from './arabicLigatures.ts';
import { foldCjkRadicals } from './cjkRadicals.ts';
import type { Box, PdfPage, Reading } from './document.ts';
import { withFormFields } from './formFields.ts';
import { pagesText } from './pagesText.ts';
import { linesText, type PlacedText } from './pdfLines.ts';

/**
 * A page with fewer characters than this, spaces not counted, is named as scanned.
 */
const SCANNED_CHARS = 12;
/**
 * The same count over all pages that were read; below it the whole PDF gets the warning about
 * scans.
 */
const EMPTY_CHARS = 40;
const USUAL_HEIGHT = 10;
const PACKAGE = dirname(createRequire(import.meta.url).resolve('pdfjs-dist/package.json'));
/**
 * pdf.js puts file names directly behind these paths, so they have to end with a separator.
 */
const folder = (name: string) => join(PACKAGE, name) + sep;

/** `destroy()` has to be called. */
export const openPdf = (bytes: Uint8Array) =>
  getDocument({
    data: new Uint8Array(bytes),
    useSystemFonts: true,
    cMapUrl: folder('cmaps'),
    standardFontDataUrl: folder('standard_fonts'),
    wasmUrl: folder('wasm'),
    iccUrl: folder('iccs'),
    // Problems of the file reach people as one sentence.
    verbosity: 0,
  });

/**
 * Reads the pages one after the other, up to `maxPages`. A missing password becomes a sentence
 * here; other errors go on to the caller. The document is closed in each case.
 */
export async function extractPdf(bytes: Uint8Array, maxPages: number): Promise<Reading> {
  const loading = openPdf(bytes);
  try {
    const pdf = await loading.promise;
    const pages: PdfPage[] = [];
    for (let page = 1; page <= Math.min(pdf.numPages, maxPages); page++) pages.push(await readPage(pdf, page));
    // Counted on the finished text, so values from forms help a page not to look scanned.
    const lengths = pages.map(({ text }) => text.replace(/\s+/g, '').length);
    const isTruncated = pdf.numPages > maxPages;
    // The warning about scans goes before the one about the cut: a scan of 100 pages with a limit
    // of 80 is told to be a scan, though `truncated` is set as well.
    const isEmpty = lengths.reduce((sum, length) => sum + length, 0) < EMPTY_CHARS;
    const values = { p0: pdf.numPages, MAX_PDF_PAGES: maxPages };
    return {
      text: pagesText(pages),
      pages,
      scannedPages: pages.filter((_, index) => (lengths[index] ?? 0) < SCANNED_CHARS).map(({ page }) => page),
      totalPages: pdf.numPages,
      ...(isTruncated && { truncated: true }),
      ...(isEmpty
        ? { warning: t('这份 PDF 几乎没有文字层，很可能是扫描件；需要 OCR 才能抽取') }
        : isTruncated && { warning: t('文档共 {p0} 页，只抽取了前 {MAX_PDF_PAGES} 页', values) }),
    };
  } catch (error) {
    const { name } = error as Error;
    if (!/password|encrypt/i.test(`${name} ${messageOf(error)}`)) throw error;
    return { text: '', warning: t('这份 PDF 设了打开密码，无法自动读取，请先解除密码保护后重试') };
  } finally {
    // A failure while closing is swallowed, or it would replace the result or the first error.
    await loading.destroy().catch(() => {});
  }
}

type PdfDocument = Awaited<ReturnType<typeof openPdf>['promise']>;

async function readPage(pdf: PdfDocument, number: number): Promise<PdfPage> {
  const page = await pdf.getPage(number);
  const { width, height } = page.getViewport({ scale: 1 });
  const pieces: PlacedText[] = [];
  for (const item of (await page.getTextContent()).items) {
    // Marks of structure come in the same list and have no text.
    if (!('str' in item)) continue;
    // The last two of the six numbers are where the piece starts, counted from the lower left.
    const [, , , , x = 0, y = 0] = item.transform as readonly number[];
    pieces.push({
      text: item.str,
      x,
      y,
      width: item.width || 0,
      height: item.height || USUAL_HEIGHT,
      isRightToLeft: item.dir === 'rtl',
      endsLine: item.hasEOL,
    });
  }
  // Looking up ligatures costs a further pass over the page, so it is done just when right-to-left
  // text may hold some. Otherwise the text stays as it is.
  const read = pieces.some(({ text, isRightToLeft }) => isRightToLeft && mayHoldLigatures(text))
    ? await ligatureReader(page)
    : (text: string) => text;
  const placed = await withFormFields(
    page,
    pieces.map((piece) => ({ ...piece, text: ordinaryLetters(read(piece.text)) })),
  );
  // Only after the ligatures and the form fields, which both still need the page.
  page.cleanup();
  // Pieces of mere space are no places to point to, so they get no box, but `linesText` still gets
  // them.
  const items = placed
    .filter(({ text }) => text.trim())
    .map((piece) => ({ text: piece.text, bbox: boxOf(piece, width, height) }));
  return { page: number, text: linesText(placed), items };
}

/** Arabic letters and Chinese marks have other codes for some of their shapes, which nobody types. */
const ordinaryLetters = (text: string): string =>
  foldCjkRadicals(text)
    .replaceAll('\ufe10', '，')
    .replace(/[\ufb50-\ufdff\ufe11-\ufe19\ufe30-\ufe48\ufe70-\ufefc]+/g, (shapes) => shapes.normalize('NFKC'));

/**
 * Shares of the page from 0 to 1, as left, top, right, bottom. A PDF counts heights from below, so
 * they are turned round: on a page of 600 by 800, a piece at x 50, y 700, 120 wide and 12 high
 * gives about 0.083, 0.11, 0.283, 0.125.
 */
const boxOf = ({ x, y, width: w, height: h }: PlacedText, width: number, height: number): Box => [
  x / width,
  Math.max(0, (height - y - h) / height),
  Math.min(1, (x + w) / width),
  Math.min(1, (height - y) / height),
];
