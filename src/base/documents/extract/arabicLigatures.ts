// Two Arabic letters that share one sign come out of PDF files in the wrong order: "not" becomes "the", and "three" becomes
// "third". The signs on the page tell which words are meant.

import { OPS, type PDFPageProxy } from 'pdfjs-dist/legacy/build/pdf.mjs';

const WORD = /[\u0620-\u065f\u066e-\u06d3]+/g;
const LETTERS = new RegExp(`^${WORD.source}$`);

/** Thousandths of the letters' height: some programs leave a gap between words. */
const BLANK = 100;

export const mayHoldLigatures = (text: string): boolean => /[\u0622\u0623\u0625\u0627]\u0644/.test(text);

/** Puts the letters of a text on this page in order. */
export async function ligatureReader(page: PDFPageProxy): Promise<(text: string) => string> {
  const { fnArray, argsArray } = await page.getOperatorList({ annotationMode: 0 });
  const meant = new Map<string, string>();
  for (const [index, operator] of fnArray.entries()) {
    if (operator !== OPS.showText) continue;
    for (const signs of wordsIn(argsArray[index][0])) {
      const read = [...signs.join('')].toReversed().join('');
      const word = signs.toReversed().join('');
      // Where both words stand on the page, nobody knows which is which.
      meant.set(read, (meant.get(read) ?? word) === word ? word : read);
    }
  }
  return (text) => text.replace(WORD, (word) => meant.get(word) ?? word);
}

/** As they look, from left to right. Between the signs stand distances. */
function wordsIn(signs: readonly (number | { readonly unicode?: string } | null)[]): string[][] {
  const words: string[][] = [[]];
  for (const sign of signs) {
    if (typeof sign === 'number' && Math.abs(sign) < BLANK) continue;
    const letters = typeof sign === 'object' ? (sign?.unicode ?? '') : '';
    if (LETTERS.test(letters)) words.at(-1)?.push(letters);
    else words.push([]);
  }
  return words.filter((word) => word.length > 0);
}
