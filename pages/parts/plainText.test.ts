/*
 * Pairs Markdown with the one line it should become: signs that format something go, while a lone
 * `*`, the # of C# and an unclosed `**` stay.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { plainText } from './plainText.ts';

for (const [markdown, text] of [
  ['C# and F# cost $5 * 3 * 2', 'C# and F# cost $5 * 3 * 2'],
  ['## Title\n**12%** more, *really*', 'Title 12% more, really'],
  ['| a | b |\n|---|--:|\n| 1 | 2 |', 'a b 1 2'],
  ['run `npm test` or\n```bash\nls\n```', 'run npm test or ls'],
  ['[site](https://x.example/a) **cut of', 'site **cut of'],
] as const) {
  test(`${JSON.stringify(markdown)} reads as plain text`, () => assert.equal(plainText(markdown), text));
}
