// Recognises text in scanned pages and pictures with what the system brings along; only macOS does. It never fails: pages
// that can't be read are missing in the result.

import { existsSync } from 'node:fs';
import { jsonIn, record, text } from '../../loose.ts';
import { mapLimit } from '../../mapLimit.ts';
import { runMacScript } from '../../processes/systemScript.ts';
import { IMAGE_SCRIPT, PDF_SCRIPT } from './scripts.ts';

export const BATCH = 12;
export const BATCH_TIMEOUT_MS = 180_000;
export const CONCURRENCY = 2;
const VISION = '/System/Library/Frameworks/Vision.framework';

/** Gives what the script printed. */
export type RunScript = (script: string, args: readonly string[]) => Promise<string>;

const runScript: RunScript = (script, args) => runMacScript(script, { args, timeoutMs: BATCH_TIMEOUT_MS });

export const ocrAvailable = (): boolean => process.platform === 'darwin' && existsSync(VISION);

/** By page number. `onProgress` hears of each batch that has ended. */
export async function ocrPdfPages(
  path: string,
  pages: readonly number[],
  onProgress?: (done: number, total: number) => void,
  run = ocrAvailable() ? runScript : undefined,
): Promise<ReadonlyMap<number, string>> {
  const found = new Map<number, string>();
  if (!run) return found;
  let done = 0;
  await mapLimit(inBatches(pages), CONCURRENCY, async (batch) => {
    const texts = await recognised(run, PDF_SCRIPT, [path, ...batch.map(String)]);
    for (const [page, recognisedText] of texts) found.set(Number(page), recognisedText);
    done += batch.length;
    onProgress?.(done, pages.length);
  });
  return found;
}

/** By path. */
export async function ocrImageFiles(
  paths: readonly string[],
  run = ocrAvailable() ? runScript : undefined,
): Promise<ReadonlyMap<string, string>> {
  if (!run) return new Map();
  const texts = await mapLimit(inBatches(paths), 1, (batch) => recognised(run, IMAGE_SCRIPT, batch));
  return new Map(texts.flat());
}

const inBatches = <Item>(items: readonly Item[]): Item[][] =>
  Array.from({ length: Math.ceil(items.length / BATCH) }, (_, index) =>
    items.slice(index * BATCH, (index + 1) * BATCH),
  );

async function recognised(run: RunScript, script: string, args: readonly string[]): Promise<[string, string][]> {
  const output = record(jsonIn(await run(script, args)));
  return Object.entries(output).flatMap(([name, found]) => (text(found).trim() ? [[name, text(found)]] : []));
}
