// Compares versions of whatever form: parts that are numbers as numbers, all others as texts. A missing part counts as "0".

/** Below 0 when `one` is the lower version, 0 when they are the same. */
export function compareLooseVersion(one = '', other = ''): number {
  const [left, right] = [one, other].map((version) => version.split(/[.+-]/)) as [string[], string[]];
  for (let at = 0; at < Math.max(left.length, right.length); at++) {
    const [a = '0', b = '0'] = [left[at], right[at]];
    if (/^\d+$/.test(a) && /^\d+$/.test(b)) {
      if (Number(a) !== Number(b)) return Number(a) - Number(b);
    } else if (a !== b) {
      return a < b ? -1 : 1;
    }
  }
  return 0;
}
