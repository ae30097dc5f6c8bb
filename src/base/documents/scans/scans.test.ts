/*
 * Checks how scanned pages get their text: recognition in batches, merging the results into a
 * document, and rendering pages as pictures. The recognition test passes its own script runner, so
 * it needs no macOS; the other two work on small PDF files made for them.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { extractDocument } from '../extract/extract.ts';
import { fileWith, pdfWith } from '../testing/documents.ts';
import { mergeOcrPages, renderScannedPages } from './scannedPages.ts';
import { ocrImageFiles, ocrPdfPages } from './systemOcr.ts';

test('scanned pages go to the system twelve at a time, and a batch that fails costs no other', async () => {
  const progress: number[] = [];
  const pages = Array.from({ length: 30 }, (_, index) => index + 1);
  const texts = await ocrPdfPages(
    '/a.pdf',
    pages,
    (done) => progress.push(done),
    async (_, [path, ...batch]) => {
      assert.equal(path, '/a.pdf');
      return batch.includes('13')
        ? 'killed'
        : JSON.stringify(Object.fromEntries(batch.map((page) => [page, page === '2' ? ' ' : `p${page}`])));
    },
  );
  assert.deepEqual(progress, [12, 24, 30]);
  // Page 13 is in the second batch, whose output is no JSON, so pages 13 to 24 are lost. Page 2 is
  // blank and left out, too: 30 - 12 - 1 = 17.
  assert.deepEqual([texts.size, texts.get(1), texts.get(13), texts.get(30)], [17, 'p1', undefined, 'p30']);
  assert.deepEqual([...(await ocrImageFiles(['/a.png'], async () => '{"/a.png":"Hi"}'))], [['/a.png', 'Hi']]);
});

test('recognised pages take their place, and the document says what is missing', async () => {
  const document = await extractDocument(fileWith('a.pdf', pdfWith([[], [], []])));
  const some = mergeOcrPages(document, [
    { page: 1, text: ' Rent ' },
    { page: 2, text: '' },
  ]);
  assert.equal(some.text, '[第 1 页]\nRent\n\n[第 2 页]\n\n\n[第 3 页]\n');
  // Page 2 was recognised as empty, so it still counts as scanned and missing.
  assert.deepEqual([some.ocrPages, some.scannedPages], [[1], [2, 3]]);
  assert.match(some.warning ?? '', /^已 OCR 1 页；还有 2 页/);
  const all = mergeOcrPages(some, [
    { page: 3, text: 'c' },
    { page: 2, text: 'b' },
  ]);
  // The second merge starts from the result of the first, so page 1 stays in the list, and the
  // pages are sorted although 3 came before 2.
  assert.deepEqual([all.ocrPages, all.scannedPages], [[1, 2, 3], []]);
  assert.match(all.warning ?? '', /^扫描件已 OCR 3 页/);
  assert.equal(mergeOcrPages(document, []), document);
});

test('a page becomes a picture that a model can read', async () => {
  const path = fileWith('a.pdf', pdfWith([['Hello'], ['You']]));
  const [picture, ...others] = await renderScannedPages(path, [2]);
  assert.deepEqual([picture?.page, others.length], [2, 0]);
  assert.match(picture?.dataUrl ?? '', /^data:image\/jpeg;base64,\/9j\/.{1000}/);
  assert.deepEqual(await renderScannedPages('/nowhere.pdf', [1]), []);
});
