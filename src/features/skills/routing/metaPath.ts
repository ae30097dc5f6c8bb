// Where a skill lies in its library, as its routing metadata tell it: "category/skill".

const MAX_LENGTH = 512;

/** Nothing for what is no path within the library. */
export function normalizeMetaPath(value: unknown): string | undefined {
  if (typeof value !== 'string') return undefined;
  const path = value
    .replace(/[\0-\x1f\x7f\u2028\u2029]/g, '')
    .replaceAll('\\', '/')
    .trim()
    .replace(/^\/+/, '')
    .replace(/(?<!\/)\/+$/, '')
    .replace(/\/SKILL\.md$/, '');
  const isWithin = path.split('/').every((segment) => !['', '.', '..'].includes(segment));
  return isWithin && path.length <= MAX_LENGTH ? path : undefined;
}
