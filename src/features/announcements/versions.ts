// Compares versions part by part, as numbers: "1.10" comes after "1.9", and "1.2" is "1.2.0".

export function cmpVersion(one: string, other: string): -1 | 0 | 1 {
  const [left, right] = [one, other].map((version) => version.split('.').map((part) => Number.parseInt(part, 10) || 0));
  for (let at = 0; at < Math.max(left?.length ?? 0, right?.length ?? 0); at++) {
    const difference = (left?.[at] ?? 0) - (right?.[at] ?? 0);
    if (difference !== 0) return difference < 0 ? -1 : 1;
  }
  return 0;
}
