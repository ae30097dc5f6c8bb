// Arrows, Home and End lead through elements that stand below each other.

export function walkAmong(elements: Iterable<HTMLElement> | undefined, { key, target }: KeyboardEvent): void {
  const all = [...(elements ?? [])];
  const position = all.indexOf(target as HTMLElement);
  const next = { ArrowDown: position + 1, ArrowUp: position - 1, Home: 0, End: all.length - 1 }[key];
  if (position >= 0 && next !== undefined) all[next]?.focus();
}
