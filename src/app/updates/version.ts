// Which version of the application counts as newer. Texts that aren't versions are never newer, nor is anything newer than they.

const versionForm =
  /^v?(0|[1-9]\d*)\.(0|[1-9]\d*)\.(0|[1-9]\d*)(?:-([\da-z-]+(?:\.[\da-z-]+)*))?(?:\+[\da-z-]+(?:\.[\da-z-]+)*)?$/i;

interface Version {
  readonly numbers: readonly number[];
  /** Of a version before its release, such as "rc" and "1". */
  readonly before: readonly string[];
}

function versionIn(text: string): Version | undefined {
  const [, major, minor, patch, before] = versionForm.exec(text.trim()) ?? [];
  return major === undefined
    ? undefined
    : { numbers: [major, minor, patch].map(Number), before: before?.split('.') ?? [] };
}

export const isSafeUpdateVersion = (text: string): boolean => versionIn(text) !== undefined;

export function isStrictlyNewerVersion(remote: string, current: string): boolean {
  const [one, other] = [versionIn(remote), versionIn(current)];
  return one !== undefined && other !== undefined && compare(one, other) > 0;
}

/** Newer, and of the same major number: another one comes only with a whole new installation. */
export const isNewerVersionInReleaseLine = (remote: string, current: string): boolean =>
  versionIn(remote)?.numbers[0] === versionIn(current)?.numbers[0] && isStrictlyNewerVersion(remote, current);

/** For what systems tell of a program: they may add a fourth number, or leave out what stands before a release. */
export function isSameRelease(told: string, version: string): boolean {
  const [numbers] = /^\d+\.\d+\.\d+(?!\d)/.exec(told.trim()) ?? [];
  return numbers !== undefined && versionIn(numbers)?.numbers.join() === versionIn(version)?.numbers.join();
}

function compare(one: Version, other: Version): number {
  for (const [at, number] of one.numbers.entries()) {
    const difference = number - (other.numbers[at] ?? 0);
    if (difference !== 0) return difference;
  }
  if (one.before.length === 0 || other.before.length === 0) return other.before.length - one.before.length;
  for (let at = 0; at < Math.max(one.before.length, other.before.length); at++) {
    const difference = compareParts(one.before[at], other.before[at]);
    if (difference !== 0) return difference;
  }
  return 0;
}

function compareParts(one: string | undefined, other: string | undefined): number {
  if (one === other) return 0;
  if (one === undefined) return -1;
  if (other === undefined) return 1;
  const [isNumber, isOtherNumber] = [one, other].map((part) => /^\d+$/.test(part));
  if (isNumber && isOtherNumber) return Number(one) - Number(other);
  if (isNumber !== isOtherNumber) return isNumber ? -1 : 1;
  return one < other ? -1 : 1;
}
