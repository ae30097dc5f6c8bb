// The tables of a plan.

import type { PlanLine } from './document.ts';
import { plain } from './markup.ts';

export interface PlanTable {
  /** The place of its first line. */
  readonly start: number;
  /** Empty when the table names no columns. */
  readonly header: readonly string[];
  readonly rows: readonly (readonly string[])[];
}

export const isTableLine = ({ text, fence }: PlanLine): boolean => !fence && text.trimStart().startsWith('|');

/**
 * Drops the outer pipes and cuts at each pipe without a backslash before it: `| a | b\|c |` gives
 * `a` and `b\|c`, the backslash kept.
 */
const splitCells = (line: string): string[] =>
  line
    .trim()
    .replace(/^\||(?<!\\)\|$/g, '')
    .split(/(?<!\\)\|/)
    .map((cell) => cell.trim());

const isSeparatorRow = (cells: readonly string[]): boolean => cells.every((cell) => /^:?-+:?$/.test(cell));

export function tablesIn(lines: readonly PlanLine[], from = 0, to = lines.length): readonly PlanTable[] {
  const tables: PlanTable[] = [];
  for (let start = from; start < to; start++) {
    let end = start;
    for (let line = lines[end]; line && end < to && isTableLine(line); line = lines[end]) end += 1;
    if (end === start) continue;
    const all = lines.slice(start, end).map(({ text }) => splitCells(text));
    // Only a separator in second place makes the first row a header. A table that opens with a
    // separator has none, and its remaining rows all count as data.
    const hasHeader = all.findIndex(isSeparatorRow) === 1;
    const rows = all.slice(hasHeader ? 2 : 0).filter((row) => !isSeparatorRow(row));
    tables.push({ start, header: hasHeader ? (all[0] ?? []).map(plain) : [], rows });
    // `end` is already known to hold no table line, or equals `to`, so the loop's own increment
    // may skip it.
    start = end;
  }
  return tables;
}
