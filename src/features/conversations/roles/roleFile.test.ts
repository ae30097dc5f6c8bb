/*
 * Checks reading and writing of role files against each other: first a table of texts with the
 * header and body expected, then a header of extreme length, then a draft full of characters that
 * mean something in the format.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { workedTime } from '../../../base/testing/workedTime.ts';
import { buildRoleMarkdown, headerText, parseMdFile } from './roleFile.ts';

for (const [what, file, header, body] of [
  ['a header and a body', '---\nname: A\nskills: [a, b]\n---\n\nDo.\n', { name: 'A', skills: ['a', 'b'] }, 'Do.'],
  ['lines from Windows', '---\r\nname: A\r\n---\r\nDo.\r\nMore.', { name: 'A' }, 'Do.\nMore.'],
  ['a list below its key', "---\ntags:\n  - x: 1\n  - 'y'\ntier: pro\n---\n", { tags: ['x: 1', 'y'], tier: 'pro' }, ''],
  ['a value with a colon', '---\ndescription: a: b\n---\nDo.', { description: 'a: b' }, 'Do.'],
  ['a header without an end', '---\nname: A\nDo.\n', {}, '---\nname: A\nDo.\n'],
  ['no header', 'Do.\n', {}, 'Do.\n'],
] as const) {
  test(`reads a role file with ${what}`, () => {
    const { frontmatter, body: read } = parseMdFile(file);
    assert.deepEqual([Object.fromEntries(frontmatter), read], [header, body]);
  });
}

test('a header of many thousand keys without values is read at once', () => {
  const started = workedTime();
  // All lines share one key, so one entry remains. Each empty value makes the parser look for list
  // items on the next line, which must not turn into a search through the rest.
  assert.equal(parseMdFile(`---\n${'a:\n'.repeat(200_000)}---`).frontmatter.size, 1);
  assert.ok(workedTime() - started < 2000);
});

test('what a user wrote reads back the same, whatever it holds', () => {
  const name = '[内部] 审核员';
  const file = buildRoleMarkdown({
    name: `${name}\nengine: other`,
    description: '[仅限, 内部]',
    department: '财务',
    systemPrompt: '第一行\n---\n第二行\n',
    skillWhitelist: ['*', ' a '],
  });
  const { frontmatter, body } = parseMdFile(file);
  // The line break became a space; otherwise the name would have added an `engine` line of its
  // own.
  assert.equal(frontmatter.get('name'), `${name} engine: other`);
  assert.equal(frontmatter.get('engine'), 'quorvane-agent');
  assert.deepEqual(frontmatter.get('skills'), ['a']);
  // The parser took this for a list of two, and `headerText` puts the brackets back.
  assert.equal(headerText(frontmatter.get('description')), '[仅限, 内部]');
  assert.equal(body, '第一行\n---\n第二行');
});
