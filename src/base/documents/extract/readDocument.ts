// Reads one file by its kind. It may take minutes and a lot of memory: only a thread of its own may do it.

import { open, readFile, stat } from 'node:fs/promises';
import { type DocKind, endingOf, type Reading } from './document.ts';
import { isOldOffice } from './officeContainer.ts';
import { readEmail, readHtml, readJson, readText } from './plainFiles.ts';

export interface DocumentRequest {
  readonly path: string;
  readonly kind: Exclude<DocKind, 'unsupported'>;
  readonly maxPdfPages: number;
  readonly maxSheetRows: number;
}

const MAX_TEXT_READ_BYTES = 16 * 1024 * 1024;

const textReaders = { email: readEmail, json: readJson, text: readText, html: readHtml };

/** Fails when the file can't be read. */
export async function readDocument({ path, kind, maxPdfPages, maxSheetRows }: DocumentRequest): Promise<Reading> {
  switch (kind) {
    // Each loads a library of its own.
    case 'pdf':
      return (await import('./pdf.ts')).extractPdf(await readFile(path), maxPdfPages);
    case 'xlsx':
      return (await import('./workbook.ts')).extractSpreadsheet(await readFile(path), path, maxSheetRows);
    case 'docx':
      return (await import('./word.ts')).extractDocx(await readFile(path));
    case 'pptx':
      return (await import('./slides.ts')).extractPptx(await readFile(path));
    default: {
      const file = await beginningOf(path);
      if (isBinary(file.bytes) && !isOldOffice(file.bytes)) throw new Error('No text');
      return textReaders[kind](file);
    }
  }
}

async function beginningOf(path: string) {
  const { size } = await stat(path);
  // Half a container can't be opened.
  if (size <= MAX_TEXT_READ_BYTES || endingOf(path) === 'msg') return { bytes: await readFile(path), isCut: false };
  await using file = await open(path);
  const { buffer, bytesRead } = await file.read(Buffer.alloc(MAX_TEXT_READ_BYTES), 0, MAX_TEXT_READ_BYTES, 0);
  return { bytes: buffer.subarray(0, bytesRead), isCut: true };
}

/** Texts have hardly any control characters but zeros, which a crash may leave in a log. */
function isBinary(bytes: Buffer): boolean {
  const beginning = bytes.subarray(0, 4096);
  const isUtf16 = ['fffe', 'feff'].includes(bytes.toString('hex', 0, 2));
  const controls = beginning.filter((byte) => byte > 0 && byte < 32 && !(byte >= 9 && byte <= 13) && byte !== 27);
  return !isUtf16 && controls.length > beginning.length / 50;
}
