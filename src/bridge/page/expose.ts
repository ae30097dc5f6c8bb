// Gives the page an object under a global name, such that the page can neither change nor replace any of it.

export function exposeInMainWorld(name: string, bridge: object): void {
  Object.defineProperty(globalThis, name, { value: deepFreeze(bridge), enumerable: true });
}

function deepFreeze<T>(value: T): T {
  if (typeof value === 'object' && value !== null) Object.values(value).forEach(deepFreeze);
  return Object.freeze(value);
}
