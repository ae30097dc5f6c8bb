// Prints only what a person needs of a test run: each failure in full, then what its file printed, then one line of
// counts. What files print whose tests pass is left out.

import { relative, resolve } from 'node:path';
import type { TestEvent } from 'node:test/reporters';
import { inspect } from 'node:util';

export default async function* report(events: AsyncIterable<TestEvent>): AsyncGenerator<string> {
  let [passed, failed, skipped] = [0, 0, 0];
  const printed = new Map<string, string>();
  const failedFiles = new Set<string>();
  for await (const event of events) {
    if (event.type === 'test:stderr' || event.type === 'test:stdout') {
      const file = resolve(event.data.file);
      printed.set(file, (printed.get(file) ?? '') + event.data.message);
    }
    if (event.type === 'test:pass' && event.data.details.type !== 'suite') event.data.skip ? skipped++ : passed++;
    if (event.type !== 'test:fail' || event.data.details.type === 'suite') continue;
    failed++;
    const { file = '', line = 0, name, details } = event.data;
    failedFiles.add(file);
    const cause = (details.error as { cause?: unknown }).cause ?? details.error;
    yield `\n✗ ${name} (${relative(process.cwd(), file)}:${line})\n${typeof cause === 'string' ? cause : inspect(cause)}\n`;
  }
  for (const file of failedFiles) {
    const output = printed.get(file);
    if (output) yield `\n${relative(process.cwd(), file)} printed:\n${output}`;
  }
  yield `\n${passed} passed, ${failed} failed${skipped > 0 ? `, ${skipped} skipped` : ''}\n`;
}
