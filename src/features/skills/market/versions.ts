// Orders the versions of packages as their authors mean them: 1.10 is newer than 1.9, a release newer than its betas.

interface Version {
  readonly core: readonly string[];
  /** What follows the first "-"; a release has nothing there. */
  readonly preRelease: readonly string[] | undefined;
}

const isNumber = (part: string) => /^\d+$/.test(part);

/** Below 0 when `one` is the older version, 0 when they are the same. */
export function compareVersions(one: unknown, other: unknown): number {
  const [left, right] = [parse(one), parse(other)];
  for (let at = 0; at < Math.max(left.core.length, right.core.length); at++) {
    const order = compareParts(left.core[at] ?? '0', right.core[at] ?? '0');
    if (order !== 0) return order;
  }
  if (!left.preRelease || !right.preRelease) return Number(!left.preRelease) - Number(!right.preRelease);
  for (const [at, part] of left.preRelease.entries()) {
    const counterpart = right.preRelease[at];
    if (counterpart === undefined) return 1;
    const order = isNumber(part) === isNumber(counterpart) ? compareParts(part, counterpart) : isNumber(part) ? -1 : 1;
    if (order !== 0) return order;
  }
  return left.preRelease.length - right.preRelease.length;
}

/** Whoever has no version is older than anything with one. */
export const isNewerVersion = (candidate: unknown, current: unknown): boolean =>
  compareVersions(candidate, current) > 0;

function parse(version: unknown): Version {
  const whole = String(version ?? '').trim();
  const [plain = ''] = whole.replace(/^v/i, '').split('+');
  const dash = plain.indexOf('-');
  if (dash < 0) return { core: plain.split('.'), preRelease: undefined };
  return { core: plain.slice(0, dash).split('.'), preRelease: plain.slice(dash + 1).split('.') };
}

function compareParts(one: string, other: string): number {
  if (isNumber(one) && isNumber(other)) return Number(one) - Number(other);
  if (one === other) return 0;
  return one < other ? -1 : 1;
}
