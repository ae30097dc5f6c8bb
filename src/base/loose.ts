// Reads values that came from outside (files, pages, processes): whatever has the wrong type counts as absent.

export type Loose = Readonly<Record<string, unknown>>;

export const isRecord = (value: unknown): value is Loose =>
  typeof value === 'object' && value !== null && !Array.isArray(value);
export const record = (value: unknown): Loose => (isRecord(value) ? value : {});
export const list = (value: unknown): readonly unknown[] => (Array.isArray(value) ? value : []);
export const text = (value: unknown, otherwise = ''): string => (typeof value === 'string' ? value : otherwise);
export const number = (value: unknown, otherwise = 0): number => finiteNumber(value) ?? otherwise;

export const finiteNumber = (value: unknown): number | undefined =>
  typeof value === 'number' && Number.isFinite(value) ? value : undefined;

/** Like `finiteNumber`, but a text that holds a number counts as well: some services write numbers so. */
export const numeric = (value: unknown): number | undefined =>
  finiteNumber(typeof value === 'string' && value.trim() !== '' ? Number(value) : value);

/** What a JSON text says; nothing when it is none. */
export function jsonIn(content: string): unknown {
  try {
    return JSON.parse(content);
  } catch {
    return undefined;
  }
}

/** The record without those of its fields that have no value. */
export function present<Fields extends object>(fields: Fields): Fields {
  const kept: Partial<Fields> = {};
  for (const name in fields) if (fields[name] !== undefined) kept[name] = fields[name];
  return kept as Fields;
}
