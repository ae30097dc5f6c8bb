/*
 * Checks that unseen characters come out as their code points, while line ends, tabs, joiners and
 * emoji selectors stay.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { visibleText } from './visibleText.ts';

// Of 300 line feeds the first ends the echo line, so 299 are counted as empty lines.
for (const [written, shown] of [
  ['cat a.txt # \u202etxt.b fr- mr', 'cat a.txt # ⟨U+202E⟩txt.b fr- mr'],
  ['rm\u200b x\u00ad\r', 'rm⟨U+200B⟩ x⟨U+00AD⟩⟨U+000D⟩'],
  [`echo ok${'\n'.repeat(300)}rm -rf ~`, 'echo ok\n⟨299 × ↵⟩\nrm -rf ~'],
  ['first\r\n\n\tsecond', 'first\r\n\n\tsecond'],
  ['می‌خواهم 👩‍💻 ❤️ 表.xlsx', 'می‌خواهم 👩‍💻 ❤️ 表.xlsx'],
] as const) {
  test(`${JSON.stringify(written.slice(0, 30))} hides nothing from whoever has to allow it`, () => {
    assert.equal(visibleText(written), shown);
  });
}
