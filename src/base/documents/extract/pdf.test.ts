/*
 * Writes tiny PDF files by hand, object by object, and checks the text that `extractDocument`
 * gives for their one page. `textOnPage` puts the fixed objects first and a test's own behind
 * them, so the references in the tests depend on that order. Covered are Arabic ligatures and
 * filled-in forms.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { fileWith, pdfOf } from '../testing/documents.ts';
import { extractDocument } from './extract.ts';

const stream = (content: string) => `<</Length ${content.length}>>stream\n${content}\nendstream`;

async function textOnPage(content: string, { font = '', annotations = '' } = {}, ...more: readonly string[]) {
  const page = `/MediaBox[0 0 600 800]/Contents 4 0 R/Resources<</Font<</F1 5 0 R>>>>/Annots[${annotations}]`;
  // Objects are numbered by their place here, from 1: the content is 4, the font 5, and what comes
  // in `more` starts at 6.
  const objects = [
    `<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[${annotations}]>>>>`,
    '<</Type/Pages/Kids[3 0 R]/Count 1>>',
    `<</Type/Page/Parent 2 0 R${page}>>`,
    stream(content),
    `<</Type/Font/Subtype/Type1/BaseFont/Helvetica${font}>>`,
    ...more,
  ];
  // Drops the first line, which names the page.
  return (await extractDocument(fileWith('a.pdf', pdfOf(objects)))).text.replace(/^.*\n/, '');
}

test('Arabic letters that share a sign keep their order', async () => {
  const letters = { a: 'لا', b: 'ث', c: 'ة', d: 'م', e: 'س' };
  // Each code stands for its text in UTF-16 with the high byte first, hence `swap16`. The code `a`
  // stands for two letters at once.
  const codes = Object.entries(letters).map(
    ([code, text]) =>
      `<${Buffer.from(code).toString('hex')}> <${Buffer.from(text, 'utf16le').swap16().toString('hex')}>`,
  );
  const map = `1 begincodespacerange <00> <FF> endcodespacerange ${codes.length} beginbfchar ${codes.join(' ')} endbfchar`;
  // As the line looks, from left to right.
  const content = 'BT /F1 12 Tf 50 700 Td (cbab a) Tj 0 -20 Td [(dae) -300 (a)] TJ ET';
  assert.equal(await textOnPage(content, { font: '/ToUnicode 6 0 R' }, stream(map)), 'لا ثلاثة\nلا سلام');
});

test('what was filled into a form stands behind its labels', async () => {
  const field = (rest: string) => `<</Type/Annot/Subtype/Widget${rest}>>`;
  const text = await textOnPage(
    'BT /F1 12 Tf 50 700 Td (Name) Tj 0 -30 Td (Married) Tj 0 -30 Td (End) Tj ET',
    { annotations: '6 0 R 7 0 R 8 0 R' },
    field('/FT/Tx/T(a)/V(Ann Lee)/Rect[150 695 300 715]'),
    field('/FT/Btn/T(b)/V/Yes/AS/Yes/AP<</N<</Yes 4 0 R/Off 4 0 R>>>>/Rect[150 665 165 680]'),
    field('/FT/Tx/T(c)/Ff 8192/V(secret)/Rect[150 635 300 655]'),
  );
  assert.equal(text, 'Name Ann Lee\nMarried ☑\nEnd');
});
