// How long the process stands still at most while a large document is read. Whatever else the machine does counts too, so the
// best of a few attempts is taken.

import { rmSync } from 'node:fs';
import { dirname } from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { utils, write } from '@e965/xlsx';
import { extractDocument } from './extract/extract.ts';
import { fileWith, pdfWith } from './testing/documents.ts';

const ATTEMPTS = 5;

export async function benchReading() {
  const pages = Array.from({ length: 300 }, (_, page) =>
    Array.from({ length: 30 }, (_, line) => `Line ${line} of page ${page} says when the payment is due.`),
  );
  // Seven cells a row. Random digits hardly compress, which keeps the file large.
  const rows = Array.from({ length: 120_000 }, (_, row) => [row, ...Array.from({ length: 6 }, () => Math.random())]);
  const workbook: Buffer = write(utils.book_new(utils.aoa_to_sheet(rows), 'Orders'), {
    type: 'buffer',
    bookType: 'xlsx',
    compression: true,
  });
  // The entries are awaited in turn, so the two documents are never read at the same time.
  return [
    await pauseWhileReading('a 300-page PDF', fileWith('large.pdf', pdfWith(pages))),
    await pauseWhileReading(
      `a workbook of ${Math.round(workbook.length / 1024 / 1024)} MB`,
      fileWith('large.xlsx', workbook),
    ),
  ];
}

async function pauseWhileReading(what: string, path: string) {
  const pauses: number[] = [];
  for (let attempt = 0; attempt < ATTEMPTS; attempt++) {
    // A new monitor for each attempt, so that its maximum holds no pause of an earlier one.
    const delay = monitorEventLoopDelay({ resolution: 1 });
    delay.enable();
    // The limit lies above the 300 pages made here.
    await extractDocument(path, undefined, { maxPdfPages: 500 });
    delay.disable();
    // The monitor counts in nanoseconds: 12,500,000 become 12.5 ms.
    pauses.push(delay.max / 1e6);
  }
  // Only after the last attempt, as all of them read the same file. The whole folder around it
  // goes, so `path` has to lie in one of its own.
  rmSync(dirname(path), { recursive: true });
  return { name: `longest pause while ${what} is read`, value: Math.min(...pauses), unit: 'ms', atMost: 20 };
}
