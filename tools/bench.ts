// `npm run bench`: runs every function that a `bench.ts` exports and prints its rows, each figure beside its baseline of
// the same run. `npm run bench -- src/host` runs only those. Run it while nothing else runs.

import { globSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { pathToFileURL } from 'node:url';

/** With a baseline the limits count for value / baseline, else for the value itself. */
interface Row {
  readonly name: string;
  readonly value: number;
  readonly baseline?: number;
  readonly unit: string;
  readonly atMost?: number;
  readonly atLeast?: number;
}

const short = (value: number) => value.toLocaleString('en-US', { maximumFractionDigits: value < 100 ? 2 : 0 });

function line(row: Row): string {
  const measured = row.baseline === undefined ? row.value : row.value / row.baseline;
  const missed = measured > (row.atMost ?? Infinity) || measured < (row.atLeast ?? -Infinity);
  if (missed) process.exitCode = 1;
  const beside = row.baseline === undefined ? '' : ` against ${short(row.baseline)} (${short(measured)} times)`;
  const goal =
    row.atMost !== undefined
      ? ` · at most ${row.atMost}`
      : row.atLeast !== undefined
        ? ` · at least ${row.atLeast}`
        : '';
  return `${missed ? '✗' : '✓'} ${row.name}: ${short(row.value)} ${row.unit}${beside}${goal}`;
}

const root = dirname(import.meta.dirname);
const chosen = process.argv.slice(2);
for (const file of globSync('{src,agent,cloud,tests}/**/bench.ts', { cwd: root }).sort()) {
  if (chosen.length > 0 && !chosen.some((path) => file.startsWith(path))) continue;
  const measures: Record<string, unknown> = await import(pathToFileURL(join(root, file)).href);
  for (const measure of Object.values(measures)) {
    if (typeof measure !== 'function') continue;
    const rows: Row | Row[] = await measure();
    for (const row of [rows].flat()) console.log(line(row));
  }
}
process.exit();
