/*
 * Checks the way from a skill's text to its name, description and version: how the header is split
 * into fields, where a version is looked for, and what describes a skill whose header says
 * nothing. Most inputs stand in tables whose first column completes the test's name.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { parseSkillFrontmatter } from './frontMatter.ts';
import { readSkillMetadata } from './skillMetadata.ts';
import { capDescription } from './skillSummary.ts';

/**
 * Puts the lines between two header marks and turns the map of fields into an object, so that the
 * rows below can state the whole result.
 */
const fieldsOf = (...lines: readonly string[]) =>
  Object.fromEntries(parseSkillFrontmatter(['---', ...lines, '---', 'Body'].join('\n')).fields);

// Each row lists all fields that must come out. A key with a list or further keys below it stays
// with an empty value, and the nested keys must not appear beside it; description_en shows that a
// list of descriptions is kept as text.
for (const [what, lines, fields] of [
  ['keeps a comment behind a plain value', ['name: a # b'], { name: 'a # b' }],
  ['drops a comment behind a quoted one', ['name: "a" # b'], { name: 'a' }],
  ['takes a badly closed quote literally', ['name: "a"# b'], { name: 'a"# b' }],
  ['goes on after a quote that never closes', ['name: "a', 'version: 2'], { name: 'a', version: '2' }],
  [
    'folds a block',
    ['description: >- # folded', '  one', '', '    two', 'name: a'],
    { description: 'one two', name: 'a' },
  ],
  ['joins indented lines', ['description: one', '  two', '', '  three', '  # four'], { description: 'one two three' }],
  ['leaves lists out', ['tags:', '  - a: b', '  - c', 'name: a'], { tags: '', name: 'a' }],
  ['leaves keys below keys out', ['metadata:', '  version: 1', 'name: a'], { metadata: '', name: 'a' }],
  ['reads a list of descriptions', ['description_en:', '  - one', '  - two'], { description_en: '- one - two' }],
  ['decodes escapes', [String.raw`a: "\x41\u00e9\U0001F600\q\U00110000"`], { a: String.raw`Aé😀\q\U00110000` }],
  ['joins quoted lines', ['a: "one \\', '  two  ', '', '  three"'], { a: 'one two three' }],
  ['knows doubled quotes', ["a: 'it''s \\n'"], { a: "it's \\n" }],
] as const) {
  test(`a header ${what}`, () => assert.deepEqual(fieldsOf(...lines), fields));
}

test('a byte order mark and Windows line ends make no difference', () => {
  const text = '---\nname: a\n---\nOne\nTwo\n';
  assert.deepEqual(parseSkillFrontmatter(`\ufeff${text.replaceAll('\n', '\r\n')}`), parseSkillFrontmatter(text));
});

// Without a complete header the text must come back unchanged as the body, even its leading line
// break or unclosed mark.
for (const text of ['\n---\nname: a\n---\n', '---\n---\nname: a\n---\n', '---\nname: a\n', '']) {
  test(`without a whole header on the first line all is body: ${JSON.stringify(text)}`, () => {
    assert.deepEqual(parseSkillFrontmatter(text), { hasFrontmatter: false, block: '', fields: new Map(), body: text });
  });
}

// The first row has two versions, and the one at the top level wins. In the last, "version" is
// only an item of a list, so the default is given.
for (const [what, header, version] of [
  ['declared', 'version: v2\nmetadata:\n  version: 3', 'v2'],
  ['below metadata', 'metadata:\n  author: x\n  version: "1.2" # beta', '1.2'],
  ['one level deeper', 'metadata:\n  author: x\n  hub:\n    emoji: y\n    version: 1.3\n  other: z', '1.3'],
  ['missing', 'metadata:\n  tags: [version]\nname: x', '1.0.0'],
] as const) {
  test(`finds a version that is ${what}`, () => {
    assert.equal(readSkillMetadata(`---\n${header}\n---\n`, '').version, version);
  });
}

for (const [what, body, description] of [
  [
    'its first paragraph',
    '# Minutes\n\nTurns notes into *minutes*\nwith [owners](x.md).',
    'Turns notes into minutes with owners.',
  ],
  [
    'a labelled line',
    '# A\n\nUse it well.\n\n**Author**: B\n**Description**: Writes letters.\n**Version**: 1',
    'Writes letters.',
  ],
  [
    'the section that introduces it',
    '# A\n\nYou must obey.\n\n## Steps\n\nFirst.\n\n## 简介\n\n整理会议\n纪要。',
    '整理会议纪要。',
  ],
  [
    'the lines of a list when there is nothing else',
    '# A\n\n```\ncode\n```\n\n- `Checks` invoices\n',
    'Checks invoices',
  ],
  ['nothing but titles', '# A\n## B\n', ''],
] as const) {
  test(`a skill without a description is described by ${what}`, () => {
    // These texts have no header, so the name is the fallback and the version the default.
    assert.deepEqual(readSkillMetadata(body, 'folder'), { name: 'folder', description, version: '1.0.0' });
  });
}

test('long summaries end with a sentence where they can, else between words, else anywhere', () => {
  // The full stop is the 251st character, beyond 40% of the limit of 500, so the text ends there
  // without an ellipsis. In the next case the last blank is at 401, beyond 60%, and the comma
  // before it goes.
  assert.equal(capDescription(`${'a'.repeat(250)}. ${'b'.repeat(400)}`).length, 251);
  assert.equal(capDescription(`${'a'.repeat(400)}, ${'b'.repeat(400)}`), `${'a'.repeat(400)}…`);
  assert.equal(capDescription('a'.repeat(600)), `${'a'.repeat(499)}…`);
});
