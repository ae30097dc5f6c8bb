// Shortens texts without cutting a character in two.

/** At most `max` characters: the head and the tail of the text with an ellipsis between them. */
export function clipMiddle(text: string, max: number): string {
  if (text.length <= max) return text;
  if (max < 1) return '';
  const head = Math.ceil((max - 1) / 2);
  const tail = text.length - (max - 1 - head);
  return `${text.slice(0, head).replace(/[\uD800-\uDBFF]$/, '')}…${text.slice(tail).replace(/^[\uDC00-\uDFFF]/, '')}`;
}
