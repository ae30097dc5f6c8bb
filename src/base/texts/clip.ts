// Shortens texts without cutting a character in two.

export const headOf = (text: string, length: number): string =>
  text.length > length ? text.slice(0, Math.max(0, length)).replace(/[\uD800-\uDBFF]$/, '') : text;

export const tailOf = (text: string, length: number): string =>
  text.length > length ? text.slice(text.length - Math.max(0, length)).replace(/^[\uDC00-\uDFFF]/, '') : text;

/** At most `max` characters: the head and the tail of the text with an ellipsis between them. */
export function clipMiddle(text: string, max: number): string {
  if (text.length <= max) return text;
  if (max < 1) return '';
  const head = Math.ceil((max - 1) / 2);
  return `${headOf(text, head)}…${tailOf(text, max - 1 - head)}`;
}
