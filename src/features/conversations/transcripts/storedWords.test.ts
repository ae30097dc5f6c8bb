/*
 * Writes one message at a time to a file and checks whether StoredWords finds the words in its raw
 * bytes, across case, blanks and JSON escapes.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { StoredWords } from './storedWords.ts';

/**
 * Shared by the cases; each overwrites it before it looks.
 */
const file = join(mkdtempSync(join(tmpdir(), 'words-')), 'a.jsonl');

// The final backslash is stored doubled, so the search must not take the closing quote for an
// escaped one and run on.
for (const [sought, content, isThere] of [
  ['annual REPORT', 'The Annual\n\t report', true],
  ['HỢP đồng', 'hợp\u3000Đồng', true],
  ['季度 报表', '上个季度 报表，', true],
  ['"a\\b" (.*', 'x "A\\B"\r\n(.*', true],
  ['😀', 'fine 😀', true],
  ['late', 'The report', false],
  // Each line says so of itself.
  ['user', 'The "report"', false],
  ['content', 'The report\\', false],
] as const) {
  test(`"${sought}" ${isThere ? 'may stand' : 'does not stand'} in ${JSON.stringify(content)}`, () => {
    writeFileSync(file, `${JSON.stringify({ id: 'a', speakerId: 'user', content, kind: 'trigger' })}\n`);
    assert.equal(new StoredWords(sought.split(' ')).mayStandIn(file), isThere);
  });
}
