// Gives each document to a thread of its own, a few at a time. Some files are made to take for ever or to fill the memory:
// their thread is ended.

import { setImmediate } from 'node:timers/promises';
import { Worker } from 'node:worker_threads';
import { getLocale } from '../../texts/translate.ts';
import type { RenderedPage } from '../scans/pageImages.ts';
import type { PdfPage, Reading } from './document.ts';
import type { DocumentJob, DocumentPiece } from './documentWorker.ts';
import type { DocumentRequest } from './readDocument.ts';

const AT_ONCE = 2;
const MAX_MS = 2 * 60_000;
const MAX_HEAP_MEGABYTES = 2048;
/** Of the whole process, over what it had before: unpacked data doesn't count as the thread's own. */
const MAX_GROWTH_BYTES = 3 * 1024 ** 3;
const LOOK_EVERY_MS = 200;

/** Fails when the document can't be read, or not within the limits. */
export async function readInThread(read: DocumentRequest, locale = getLocale()): Promise<Reading> {
  let reading: Reading = { text: '' };
  let sheets: { readonly name: string; readonly rows: (readonly string[])[] }[] = [];
  const texts: string[] = [];
  const pages: PdfPage[] = [];
  await inThread({ read, locale }, (piece) => {
    if ('text' in piece) texts.push(piece.text);
    else if ('pages' in piece) pages.push(...piece.pages);
    else if ('sheet' in piece) sheets[piece.sheet]?.rows.push(...piece.rows);
    else if ('reading' in piece) {
      reading = piece.reading;
      sheets = (reading.sheets ?? []).map(({ name }) => ({ name, rows: [] }));
    }
  });
  return { ...reading, text: texts.join(''), pages, sheets };
}

export async function renderInThread(path: string, pages: readonly number[]): Promise<readonly RenderedPage[]> {
  let rendered: readonly RenderedPage[] = [];
  await inThread({ render: { path, pages }, locale: getLocale() }, (piece) => {
    if ('rendered' in piece) rendered = piece.rendered;
  });
  return rendered;
}

let running = 0;
const waiting: (() => void)[] = [];

async function inThread(job: DocumentJob, take: (piece: DocumentPiece) => void): Promise<void> {
  if (running >= AT_ONCE) await new Promise<void>((resolve) => waiting.push(resolve));
  else running += 1;
  try {
    await work(job, take);
  } finally {
    const next = waiting.shift();
    if (next) next();
    else running -= 1;
  }
}

async function work(job: DocumentJob, take: (piece: DocumentPiece) => void): Promise<void> {
  const before = process.memoryUsage.rss();
  const startedAt = performance.now();
  const resourceLimits = { maxOldGenerationSizeMb: MAX_HEAP_MEGABYTES };
  const worker = new Worker(new URL('./documentWorker.ts', import.meta.url), { workerData: job, resourceLimits });
  const { promise, resolve, reject } = Promise.withResolvers<void>();
  const watch = setInterval(() => {
    if (performance.now() - startedAt > MAX_MS) reject(new Error('Reading it takes too long'));
    if (process.memoryUsage.rss() - before > MAX_GROWTH_BYTES) reject(new Error('Reading it takes too much memory'));
  }, LOOK_EVERY_MS);
  worker.on('message', async (piece: DocumentPiece) => {
    if ('failure' in piece) return reject(new Error(piece.failure));
    if ('isWhole' in piece) return resolve();
    take(piece);
    // Whatever else waits comes first.
    await setImmediate();
    worker.postMessage('next');
  });
  worker.on('error', reject);
  worker.on('exit', () => reject(new Error('The thread has ended')));
  worker.postMessage('first');
  try {
    await promise;
  } finally {
    clearInterval(watch);
    await worker.terminate();
  }
}
