// Keys of companies' gateways hold for a while only. A turn that began with one goes on with the one that took its place.

const successors = new Map<string, string>();

export function renewKey(previous: string, next: string): void {
  // Two that follow each other would never end.
  successors.delete(next);
  if (previous !== next) successors.set(previous, next);
}

export const renewedKeys = (): readonly string[] => [...successors.values()];

export function keyNow(key: string): string {
  const next = successors.get(key);
  return next === undefined ? key : keyNow(next);
}
