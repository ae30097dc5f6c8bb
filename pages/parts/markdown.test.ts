/*
 * Checks the HTML that the blocks of a Markdown text join to. Reading a text with a fresh instance
 * gives the yardstick for one that is fed the same text as it grows, and the results for the
 * tables of sources and expected HTML. The last two tests guard the time and the direction of very
 * long paragraphs.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { workedTime } from '../../src/base/testing/workedTime.ts';
import { GrowingMarkdown } from './markdown.ts';

const html = (source: string) => new GrowingMarkdown().blocksOf(source).join('');

/**
 * Much here changes its meaning as characters arrive: `---` turns the line above it into a
 * heading, a table needs its second row, a lazy line still belongs to the quote, and one step cuts
 * between \r and \n.
 */
const reply = `# 标题
第一段，**重点。**然后

1. one

   more of one
2. two
- [x] other list

| a | b |
|---|--:|
| 1 | 2 |
para right after\r\n
\`\`\`ts
const a = 1;

# no heading
\`\`\`
Setext
---
> quote
lazy

    code

end`;

test('a reply that grows piece by piece looks at each moment like one that came at once', () => {
  const growing = new GrowingMarkdown();
  for (let length = 0; length <= reply.length; length++) {
    const soFar = reply.slice(0, length);
    assert.equal(growing.blocksOf(soFar).join(''), html(soFar));
  }
  // This text doesn't begin with the finished blocks, so the instance has to drop them and the
  // link names and begin anew.
  assert.equal(growing.blocksOf('another text').join(''), html('another text'));
});

for (const [what, source, shown] of [
  ['HTML', '<img src=x onerror=alert(1)>', '<p>&lt;img src=x onerror=alert(1)&gt;</p>\n'],
  ['a script as a link', '[a](javascript:alert(1))', '<p>[a](javascript:alert(1))</p>\n'],
  [
    'a picture',
    '![a "b"](https://x.example/?q="1)',
    '<p><a href="https://x.example/?q=%221">a &quot;b&quot;</a></p>\n',
  ],
] as const) {
  test(`${what} is never loaded or run`, () => assert.equal(html(source), shown));
}

const file = (name: string) => `<code data-file role="link" tabindex="0">${name}</code>`;
// `1.5/2.5` stays plain code because an ending must begin with a letter, `/clear` because no
// second slash follows.
for (const [source, shown] of [
  ['[the **report**](out/报告.md)', `the <strong>report</strong> ${file('out/报告.md')}`],
  ['[`report.md`](report.md)', file('report.md')],
  ['[it](/home/ann/a%20b.txt)', `it ${file('/home/ann/a b.txt')}`],
  ['[it](C:/Users/ann/a.txt)', `it ${file('C:/Users/ann/a.txt')}`],
  ['![a chart](chart.png)', `a chart ${file('chart.png')}`],
  [
    '`git diff a/b.ts` `and/or` `/clear` `1.5/2.5` `~/notes.md`',
    `<code>git diff a/b.ts</code> <code>and/or</code> <code>/clear</code> <code>1.5/2.5</code> ${file('~/notes.md')}`,
  ],
  ['[above](#summary)', 'above'],
  ['[site](https://x.example/a)', '<a href="https://x.example/a">site</a>'],
] as const) {
  test(`${source} is a link only when something opens`, () => assert.equal(html(source), `<p>${shown}</p>\n`));
}

// Each address closes a link, so a search through the whole paragraph at each of them would grow
// with the square of their number.
test('a list of thousands of addresses is one paragraph that keeps nobody waiting', () => {
  const start = workedTime();
  html('ann@example.com, '.repeat(8000));
  assert.ok(workedTime() - start < 5000);
});

test('a very long paragraph has one direction, that of its first letter', () => {
  // The 1 is no letter and is skipped; the 60,000 x pass the limit of 50,000 from which a
  // direction is set, and 13 characters are just the opening tag.
  const longWith = (word: string) => html(`1 ${word} ${'x'.repeat(60_000)}`).slice(0, 13);
  assert.deepEqual(['word', 'كلمة'].map(longWith), ['<p dir="ltr">', '<p dir="rtl">']);
});
