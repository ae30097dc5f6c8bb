// What stands in the cells of an answer: texts, numbers, true, false and null, whatever the database calls them.

import type { Loose } from '../../src/base/loose.ts';

const EXACT_DIGITS = 15;

/** As a number where it stays exact, else as it was written. */
export function plainNumber(written: string): number | string {
  const digits = written.replace(/\D/g, '').replace(/^0+/, '');
  return digits.length <= EXACT_DIGITS && Number.isFinite(Number(written)) ? Number(written) : written;
}

function plainCell(value: unknown): unknown {
  if (typeof value === 'bigint') return plainNumber(String(value));
  if (value instanceof Uint8Array) return `[${value.length} bytes]`;
  return value ?? null;
}

/** Joined tables may share names: each further column gets a number, or it would take the first one's place. */
export function columnNames(given: readonly string[]): readonly string[] {
  const names = new Set<string>();
  for (const name of given) {
    let free = name;
    for (let count = 2; names.has(free); count++) free = `${name}_${count}`;
    names.add(free);
  }
  return [...names];
}

export const plainRow = (columns: readonly string[], cells: readonly unknown[]): Loose =>
  Object.fromEntries(columns.map((column, place) => [column, plainCell(cells[place])]));
