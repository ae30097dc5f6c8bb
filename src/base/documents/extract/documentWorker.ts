// Reads one document, or makes pictures of its pages, in a thread of its own. What it found goes over in pieces, each when it
// is asked for, so that whoever gets them is never busy for long.

import { parentPort, workerData } from 'node:worker_threads';
import { tellsOfDamagedCode } from '../../errors/damagedCode.ts';
import { messageOf } from '../../errors/messageOf.ts';
import { registerDictionary, SOLUTION_DICT_LOCALES, setLocale } from '../../texts/translate.ts';
import type { UiLocale } from '../../texts/uiLocale.ts';
import type { RenderedPage } from '../scans/pageImages.ts';
import ar from '../texts/ar.json' with { type: 'json' };
import enUS from '../texts/en-US.json' with { type: 'json' };
import ms from '../texts/ms.json' with { type: 'json' };
import vi from '../texts/vi.json' with { type: 'json' };
import type { PdfPage, Reading } from './document.ts';
import { type DocumentRequest, readDocument } from './readDocument.ts';

/**
 * Handed over once, as the thread's `workerData`. A job has either `read` or `render`, and
 * `pieces` looks for the key `render` to tell which.
 */
export type DocumentJob = { readonly locale: UiLocale } & (
  | { readonly read: DocumentRequest }
  | { readonly render: { readonly path: string; readonly pages: readonly number[] } }
);

export type DocumentPiece =
  /** First, without its text, pages and rows. */
  | { readonly reading: Reading }
  | { readonly text: string }
  | { readonly pages: readonly PdfPage[] }
  | { readonly sheet: number; readonly rows: readonly (readonly string[])[] }
  | { readonly rendered: readonly RenderedPage[] }
  | { readonly failure: string }
  | { readonly isWhole: true };

const dictionaries = { ar, 'en-US': enUS, ms, vi };
/** Texts in a piece. */
const PIECE_SIZE = 1000;
/**
 * A text of 1,200,000 characters goes over in three pieces: 500,000, 500,000 and 200,000. An empty
 * text sends none.
 */
const PIECE_CHARS = 500_000;

async function* pieces(job: DocumentJob): AsyncGenerator<DocumentPiece> {
  // Pictures of pages make up one single piece, and the code for them is loaded just for such a
  // job.
  if ('render' in job) {
    const { renderPages } = await import('../scans/pageImages.ts');
    return yield { rendered: await renderPages(job.render.path, job.render.pages) };
  }
  const { text, pages = [], sheets = [], ...reading } = await readDocument(job.read);
  // The sheets' names go first, with empty rows. The later pieces name their sheet by its index in
  // this list, so the order has to stay the same.
  yield { reading: { ...reading, text: '', sheets: sheets.map(({ name }) => ({ name, rows: [] })) } };
  for (let start = 0; start < text.length; start += PIECE_CHARS) yield { text: text.slice(start, start + PIECE_CHARS) };
  for (const some of inPieces(pages, ({ items }) => items.length)) yield { pages: some };
  for (const [sheet, { rows }] of sheets.entries()) {
    for (const some of inPieces(rows, (row) => row.length)) yield { sheet, rows: some };
  }
}

/**
 * Fills each piece until its size reaches PIECE_SIZE. The 1 added for each item makes empty rows
 * count too: rows of 9 cells weigh 10, so 100 of them make a piece. An item is never split. One
 * that is larger than the limit still goes, as the last of its piece, so every round moves on and
 * the loop ends.
 */
function* inPieces<Item>(items: readonly Item[], sizeOf: (item: Item) => number): Generator<readonly Item[]> {
  for (let start = 0, end = 0; start < items.length; start = end) {
    for (let size = 0; end < items.length && size < PIECE_SIZE; end++) size += sizeOf(items[end] as Item) + 1;
    yield items.slice(start, end);
  }
}

async function work(job: DocumentJob): Promise<void> {
  for (const locale of SOLUTION_DICT_LOCALES) registerDictionary(locale, dictionaries[locale]);
  setLocale(job.locale);
  // Nothing is read yet: a generator starts with its first `next()`, which the first message
  // brings.
  const waiting = pieces(job);
  parentPort?.on('message', async () => {
    try {
      const { value, done } = await waiting.next();
      // One message brings one answer. A generator that has thrown is finished, so asking again
      // after a `failure` would bring `isWhole`; whoever asks has to stop there.
      parentPort?.postMessage(done ? { isWhole: true } : value);
    } catch (error) {
      // Whoever began this thread hears of it whole.
      if (tellsOfDamagedCode(`${(error as Error).stack}`)) throw error;
      parentPort?.postMessage({ failure: messageOf(error) });
    }
  });
}

void work(workerData);
