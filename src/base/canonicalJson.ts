// One text for one JSON value, whatever the order in which its fields were set: what signatures are made over.
// Fields stand sorted by their UTF-16 units, without blanks; fields without a value are left out, as in plain JSON.

export const canonicalJson = (value: unknown): string => write(JSON.parse(JSON.stringify(value ?? null)));

function write(value: unknown): string {
  if (Array.isArray(value)) return `[${value.map(write).join()}]`;
  if (typeof value !== 'object' || value === null) return JSON.stringify(value);
  const fields = Object.entries(value).toSorted(([a], [b]) => (a < b ? -1 : 1));
  return `{${fields.map(([name, field]) => `${JSON.stringify(name)}:${write(field)}`).join()}}`;
}
