// The text of documents that aren't text files, as the desktop reads them. Employees read a long one in parts, so the last ones
// are kept.

import { statSync } from 'node:fs';
import { BoundedMap } from '../../src/base/boundedMap.ts';
import { docKindOf } from '../../src/base/documents/extract/document.ts';
import { readInThread } from '../../src/base/documents/extract/documentThread.ts';
import { tellsOfDamagedCode } from '../../src/base/errors/damagedCode.ts';

const READABLE = /\.(?:pdf|docx|xlsx?|pptx|msg|eml)$/i;
const MAX_BYTES = 50 * 1024 * 1024;
const LIMITS = { maxPdfPages: 500, maxSheetRows: 10_000 };

const known = new BoundedMap<string, string>(4);

export const isReadableDocument = (path: string): boolean => READABLE.test(path);

/** Fails with what to do instead when there is no text. */
export async function documentText(path: string): Promise<string> {
  const { size, mtimeMs } = statSync(path);
  // Size and time of change are part of the key, so a file that was changed is read anew. A failed
  // read throws before `set`, so failures aren't kept and the next call tries again.
  const key = [path, size, mtimeMs].join('|');
  const text = known.get(key) ?? (await read(path, size));
  known.set(key, text);
  return text;
}

async function read(path: string, size: number): Promise<string> {
  const kind = docKindOf(path);
  if (size > MAX_BYTES || size === 0 || kind === 'unsupported') {
    throw new Error(`${path} is ${size === 0 ? 'empty' : 'too large to read: split it with a command'}.`);
  }
  const {
    text,
    warning,
    truncated,
    pages = [],
  } = await readInThread({ path, kind, ...LIMITS }, 'en-US').catch((error) => {
    // Such an error is about the program, not the document, so it passes unchanged. Any other
    // becomes advice that the model can pass on.
    if (tellsOfDamagedCode(`${error.stack}`)) throw error;
    throw new Error(`${path} can't be read: it may be damaged or encrypted. Tell the user.`);
  });
  const pictures = pages.filter((page) => !page.text).map(({ page }) => page);
  // A PDF also fails when none of its pages has text, whatever `text` itself holds, and when no
  // pages are reported (0 of 0).
  if (!text.trim() || (kind === 'pdf' && pictures.length === pages.length)) {
    throw new Error(`${path} gave no text. ${warning ?? ''}`.trim());
  }
  // Notes stand above the text, so a reader of only the first part still sees them.
  const notes = [
    ...(truncated && warning ? [`[${warning}]`] : []),
    ...(pictures.length > 0 ? [`[No text on page ${pictures.join(', ')}: perhaps a picture.]`] : []),
  ];
  return [...notes, text].join('\n');
}
