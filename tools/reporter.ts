// Prints only what a person needs of a test run: each failure in full, then one line of counts.

import { relative } from 'node:path';
import type { TestEvent } from 'node:test/reporters';
import { inspect } from 'node:util';

export default async function* report(events: AsyncIterable<TestEvent>): AsyncGenerator<string> {
  let [passed, failed, skipped] = [0, 0, 0];
  for await (const event of events) {
    if (event.type === 'test:pass' && event.data.details.type !== 'suite') event.data.skip ? skipped++ : passed++;
    if (event.type === 'test:stderr' || event.type === 'test:stdout') yield event.data.message;
    if (event.type !== 'test:fail' || event.data.details.type === 'suite') continue;
    failed++;
    const { error } = event.data.details;
    const cause = (error as { cause?: unknown }).cause ?? error;
    const place = `${relative(process.cwd(), event.data.file ?? '')}:${event.data.line ?? 0}`;
    yield `\n✗ ${event.data.name} (${place})\n${typeof cause === 'string' ? cause : inspect(cause)}\n`;
  }
  yield `\n${passed} passed, ${failed} failed${skipped > 0 ? `, ${skipped} skipped` : ''}\n`;
}
