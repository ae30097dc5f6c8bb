// What people filled into the form of a PDF page. It isn't part of the page's text, but stands there for everybody who looks.

import type { PDFPageProxy } from 'pdfjs-dist/legacy/build/pdf.mjs';
import { type Loose, list, text } from '../../loose.ts';
import type { PlacedText } from './pdfLines.ts';

const CHECKED = '☑';

/** Each value stands behind what is written before its field. */
export async function withFormFields(page: PDFPageProxy, pieces: readonly PlacedText[]): Promise<PlacedText[]> {
  const all = [...pieces];
  for (const field of (await page.getAnnotations()) as readonly Loose[]) {
    const value = field.subtype === 'Widget' && !field.hidden && !field.password ? enteredIn(field).trim() : '';
    if (!value) continue;
    const [left = 0, bottom = 0, right = 0, top = 0] = field.rect as readonly number[];
    const place = { x: left, y: bottom, width: right - left, height: top - bottom, isRightToLeft: false };
    const isBefore = ({ text: label, x, y, height }: PlacedText) =>
      label.trim() !== '' && x <= left && y < top && y + height > bottom;
    const before = all.reduce(
      (best, piece, index) => (isBefore(piece) && piece.x >= (all[best]?.x ?? 0) ? index : best),
      -1,
    );
    const label = all[before];
    if (label) {
      all.splice(before, 1, { ...label, endsLine: false }, { ...place, text: value, endsLine: label.endsLine });
    } else {
      const last = all.pop();
      if (last) all.push({ ...last, endsLine: true });
      all.push({ ...place, text: value, endsLine: true });
    }
  }
  return all;
}

function enteredIn({ fieldValue, checkBox, exportValue, radioButton, buttonValue }: Loose): string {
  if (checkBox) return fieldValue === exportValue ? CHECKED : '';
  if (radioButton) return fieldValue === buttonValue ? CHECKED : '';
  return text(fieldValue) || list(fieldValue).map(String).join(', ');
}
