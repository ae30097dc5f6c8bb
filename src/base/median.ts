// What a measurement takes as a rule: single slow runs don't count.

export const median = (values: readonly number[]): number =>
  values.toSorted((one, other) => one - other)[values.length >> 1] ?? 0;
