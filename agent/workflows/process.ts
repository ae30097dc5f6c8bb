// The process in which the helpers of one run work. The service starts it, gives it the order as its first line, and reads how
// the work goes on. A later line cancels the run; when there will be no more lines, the service is gone.

import { linesOf } from '../chat/lines.ts';
import type { DynamicOrder, DynamicReport } from '../contract.ts';
import { HelpersAtWork } from './run.ts';

/** For last words to the histories. */
const END_MS = 2000;

export async function doOrder(home: string): Promise<void> {
  const lines = linesOf(process.stdin);
  const { value: first, done } = await lines.next();
  if (done) return;
  const order: DynamicOrder = JSON.parse(first);
  const work = new HelpersAtWork(home, order, tell);
  void hear(lines, work);
  const report = await work.run();
  process.stdout.write(lineOf(report), () => process.exit());
}

const lineOf = (report: DynamicReport) => `${JSON.stringify(report)}\n`;
const tell = (report: DynamicReport) => void process.stdout.write(lineOf(report));

async function hear(lines: AsyncGenerator<string>, work: HelpersAtWork): Promise<void> {
  for await (const _ of lines) work.cancel();
  setTimeout(() => process.exit(), END_MS);
  work.cutOff();
}
