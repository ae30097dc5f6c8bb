/*
 * Tries findLatestWrittenHtmlArtifact on short lists of calls, oldest first, each with the path it
 * should give.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { findLatestWrittenHtmlArtifact } from './writtenPage.ts';

const wrote = (path: string, status: 'completed' | 'error' = 'completed') =>
  ({ toolName: 'write_file', toolInput: { path }, status }) as const;

// The ending counts in capitals too, and a failed call is dropped before the search from the back,
// so good.html wins over bad.html.
for (const [what, calls, path] of [
  ['also when a note came after it', [wrote('old.html'), wrote('new.HTM'), wrote('notes.md')], 'new.HTM'],
  ['unless writing it failed', [wrote('good.html'), wrote('bad.html', 'error')], 'good.html'],
  ['and nothing when there is none', [wrote('notes.md')], undefined],
] as const) {
  test(`a step shows the latest page that it wrote, ${what}`, () => {
    assert.equal(findLatestWrittenHtmlArtifact(calls), path);
  });
}
