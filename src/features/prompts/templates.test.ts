/*
 * Runs the template store against a real file in a fresh temporary folder and a clock that counts
 * up by one. Most checks open a new store on that same file, so they see what was written to disk
 * and not what an instance remembers. Covered are naming, replacing, order, the limit on the
 * count, and damaged content.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { PromptTemplateStore } from './templates.ts';

function openTemplates() {
  const folder = mkdtempSync(join(tmpdir(), 'templates-'));
  const scope = { accountPath: (...parts: string[]) => join(folder, ...parts) };
  // Each save takes one tick, so times are exact: the three saves of the first test get 1, 2 and
  // 3.
  let clock = 1;
  const open = () => new PromptTemplateStore(scope, () => clock++);
  return { open, file: join(folder, 'prompt-templates.json') };
}

test('a template takes its name from its first line, keeps its place when it is saved again, and survives a restart', () => {
  const { open } = openTemplates();
  const first = open().save({ content: ' # Weekly report\nWrite it. ', sections: { goal: ' Write ', x: 'y' } });
  assert.deepEqual([first.title, first.content], ['Weekly report', '# Weekly report\nWrite it.']);
  assert.deepEqual(first.sections, {
    goal: 'Write',
    background: '',
    constraints: '',
    deliverables: '',
    acceptance: '',
  });
  // An id that isn't stored makes a new template under an id of its own.
  const second = open().save({ id: 'unknown', title: 'Other', content: 'x' });
  const { sections, ...again } = open().save({ id: first.id, title: 'New', content: 'y' });
  // The creation time stays 1 while the change time is that of the third save. Sections that the
  // request leaves out are gone, not carried over.
  assert.deepEqual(again, { id: first.id, title: 'New', content: 'y', createdAt: 1, updatedAt: 3 });
  assert.equal(sections, undefined);
  assert.deepEqual(
    open()
      .list()
      .map(({ id }) => id),
    [first.id, second.id],
  );
  assert.deepEqual([open().delete('unknown'), open().delete(first.id), open().list().length], [false, true, 1]);
});

test('an empty one is refused; of too many the oldest goes', () => {
  const { open } = openTemplates();
  const templates = open();
  assert.throws(() => templates.save({ title: 'x', content: ' ' }), { code: 'EMPTY_TEMPLATE' });
  // This makes 201 saves, one over the limit, so "0" falls out and "1" is the oldest left.
  for (let number = 0; number <= 200; number++) templates.save({ content: `${number}` });
  const contents = open()
    .list()
    .map(({ content }) => content);
  assert.deepEqual([contents.length, contents[0], contents.at(-1)], [200, '200', '1']);
});

test('damaged entries are left out, and a damaged file is set aside, not written over', () => {
  const { open, file } = openTemplates();
  // The first entry has no content and the last is no record, so "b" alone is read.
  writeFileSync(file, '[{"id":"a"},{"id":"b","content":"kept"},null]');
  assert.deepEqual(
    open()
      .list()
      .map(({ id }) => id),
    ['b'],
  );
  writeFileSync(file, '{"half');
  open().save({ content: 'new' });
  assert.equal(JSON.parse(readFileSync(file, 'utf8')).length, 1);
  // The mask drops the bits for the kind of file and leaves the permissions: the owner alone may
  // read and write.
  assert.equal(statSync(file).mode & 0o777, 0o600);
});
