// Small documents for tests, made of what they say.

import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import AdmZip from 'adm-zip';

/** Gives its path, in a folder of its own. */
export function fileWith(name: string, content: string | Uint8Array): string {
  const path = join(mkdtempSync(join(tmpdir(), 'documents-')), name);
  writeFileSync(path, content);
  return path;
}

/**
 * Text is stored as UTF-8, one entry for each key; an empty record gives an archive without
 * entries.
 */
export function zipWith(parts: Readonly<Record<string, string>>): Buffer {
  const zip = new AdmZip();
  for (const [name, content] of Object.entries(parts)) zip.addFile(name, Buffer.from(content));
  return zip.toBuffer();
}

/** A page for each list of lines. */
export function pdfWith(pages: readonly (readonly string[])[]): string {
  // Every line has its own BT and ET, so Td counts from the page's origin again: the first line
  // stands at 750, the second at 730.
  const text = (lines: readonly string[]) =>
    lines.map((line, index) => `BT /F1 12 Tf 50 ${750 - index * 20} Td (${line}) Tj ET`).join('\n');
  // Objects 1 to 3 are catalogue, page tree and font. Each page then takes two numbers, itself and
  // its content: two pages are 4 and 6, their contents 5 and 7.
  const first = 4;
  const kids = pages.map((_, index) => `${first + index * 2} 0 R`).join(' ');
  // The order matters, since pdfOf numbers objects by position and the references are written out
  // here.
  const objects = [
    '<</Type/Catalog/Pages 2 0 R>>',
    `<</Type/Pages/Kids[${kids}]/Count ${pages.length}>>`,
    '<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>',
    ...pages.flatMap((lines, index) => [
      `<</Type/Page/Parent 2 0 R/MediaBox[0 0 600 800]/Contents ${first + index * 2 + 1} 0 R/Resources<</Font<</F1 3 0 R>>>>>>`,
      `<</Length ${text(lines).length}>>stream\n${text(lines)}\nendstream`,
    ]),
  ];
  return pdfOf(objects);
}

/** The first object is the catalogue. */
export function pdfOf(objects: readonly string[]): string {
  let file = '%PDF-1.7\n';
  const places = objects.map((object, index) => {
    // Taken before the object is appended, so it points at the object's number; the first is 9,
    // the length of the header. Characters equal bytes only while the objects are ASCII.
    const place = file.length;
    file += `${index + 1} 0 obj\n${object}\nendobj\n`;
    return `${String(place).padStart(10, '0')} 00000 n \n`;
  });
  // One more than the objects, for the free entry 0 that opens the table.
  const size = objects.length + 1;
  return `${file}xref\n0 ${size}\n0000000000 65535 f \n${places.join('')}trailer<</Size ${size}/Root 1 0 R>>\nstartxref\n${file.length}\n%%EOF`;
}
