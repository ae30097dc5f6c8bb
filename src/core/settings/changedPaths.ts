// Which settings a save changes, by their dotted names, for the audit trail.

import { isRecord, type Loose } from '../../base/loose.ts';

/** Sorted. A setting that came or went has changed, too. */
export function changedPaths(before: Loose, after: Loose): readonly string[] {
  const [leavesBefore, leavesAfter] = [leavesOf(before), leavesOf(after)];
  const paths = new Set([...leavesBefore.keys(), ...leavesAfter.keys()]);
  return [...paths].filter((path) => leavesBefore.get(path) !== leavesAfter.get(path)).sort();
}

function leavesOf(values: Loose): ReadonlyMap<string, string> {
  const leaves = (value: unknown, path: string): (readonly [string, string])[] =>
    isRecord(value)
      ? Object.entries(value).flatMap(([name, inner]) => leaves(inner, path ? `${path}.${name}` : name))
      : [[path, JSON.stringify(value)]];
  return new Map(leaves(values, ''));
}
