// A deep copy of plain data only, so that a page's reactive objects never reach a channel.

export function plainClone(value: unknown): unknown {
  if (value === undefined) return undefined;
  return JSON.parse(JSON.stringify(value) ?? 'null');
}
