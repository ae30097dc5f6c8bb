// Versions of processes: three numbers, such as 1.4.0.

import type { ChangeRisk } from './difference.ts';

const FIRST_VERSION = '1.0.0';

/** Nothing for anything else. */
const partsOf = (version: string): readonly number[] | undefined =>
  /^\d+\.\d+\.\d+$/.test(version) ? version.split('.').map(Number) : undefined;

/** Negative when the first is older. What is no version is older than all that are. */
export function compareProcessVersions(one: string, other: string): number {
  const [first = [-1], second = [-1]] = [partsOf(one), partsOf(other)];
  const differing = first.findIndex((part, at) => part !== second[at]);
  return differing < 0 ? 0 : (first[differing] ?? 0) - (second[differing] ?? 0);
}

/** The riskier the change, the further to the left the number that goes up. */
export function bumpProcessVersion(latest: string | undefined | null, risk: ChangeRisk): string {
  const [major = 0, minor = 0, patch = 0] = partsOf(latest ?? '') ?? [];
  if (!latest || !partsOf(latest)) return FIRST_VERSION;
  const next = { low: [major, minor, patch + 1], medium: [major, minor + 1, 0], high: [major + 1, 0, 0] };
  return next[risk].join('.');
}
