import assert from 'node:assert/strict';
import { test } from 'node:test';
import { linesText, type PlacedText } from './pdfLines.ts';

const piece = (text: string, x: number, width: number, more: Partial<PlacedText> = {}): PlacedText => ({
  ...{ text, x, width, y: 100, height: 10, isRightToLeft: /\p{sc=Arabic}/u.test(text), endsLine: false },
  ...more,
});

for (const [what, pieces, text] of [
  ['words stay apart', [piece('two', 0, 15), piece('words', 18, 20)], 'two words'],
  ['letters of one word come together', [piece('Qu', 0, 10), piece('orvane', 10, 30)], 'Quorvane'],
  ['Chinese has no blanks', [piece('合同', 0, 20), piece('附件', 30, 20)], '合同附件'],
  ['the columns of a Chinese table stay apart', [piece('数量', 0, 20), piece('单价', 60, 20)], '数量 单价'],
  [
    'Arabic that is written as it looks is read from the right',
    [piece('د', 0, 5), piece('ق', 5, 5), piece('ع', 10, 5), piece('5', 20, 5), piece('0', 25, 5), piece('و', 35, 5)],
    'و 50 عقد',
  ],
  [
    'Arabic in its own order stays',
    [piece('مبلغ', 60, 30), piece('5000', 35, 25), piece('ريال', 5, 30)],
    'مبلغ 5000 ريال',
  ],
  [
    'Chinese that is written downwards is one line',
    [
      piece('明', 50, 10, { endsLine: true }),
      piece('月', 50, 10, { y: 90, endsLine: true }),
      piece('低', 30, 10, { endsLine: true }),
      piece('头', 30, 10, { y: 90 }),
    ],
    '明月\n低头',
  ],
] as const) {
  test(`on PDF pages ${what}`, () => assert.equal(linesText(pieces), text));
}
