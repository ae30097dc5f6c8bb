/*
 * Writes a jobs file for each case into a fresh agent home and checks whether any job counts as
 * enabled; an unreadable or absent list gives false instead of throwing.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { hasAnyEnabledCronJob } from './enabledJobs.ts';

// In the first row the empty object counts, since it says nothing against being enabled.
for (const [what, content, isThere] of [
  ['a job', '{"jobs":[{"enabled":false},{}]}', true],
  ['jobs that are switched off', '{"jobs":[{"enabled":false},{"state":"disabled"}]}', false],
  ['no list of jobs', '{}', false],
  ['a damaged file', '{', false],
  ['no file', undefined, false],
] as const) {
  test(`${what} ${isThere ? 'keeps' : "doesn't keep"} the agent at work`, () => {
    const home = mkdtempSync(join(tmpdir(), 'jobs-'));
    mkdirSync(join(home, 'cron'));
    if (content) writeFileSync(join(home, 'cron', 'jobs.json'), content);
    assert.equal(hasAnyEnabledCronJob(home), isThere);
  });
}
