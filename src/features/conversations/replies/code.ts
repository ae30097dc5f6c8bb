// Code in a reply stays as it was written, whatever is cleaned around it.

/** Also behind the marks of lists and quotations. */
const fence = /^((?:\s|>|(?:[-*+]|\d{1,9}[.)])(?=\s))*)(`{3,}(?=[^`]*$)|~{3,})(.*)$/;
const quotation = /^\s*>/;
const inlineCode = /`[^`\n]+`/g;
/** Stands for a piece of code while the text around it is cleaned. */
const placeholder = /\uE000(\d+)\uE001/g;

/** Tells of one line after the other whether it belongs to fenced code, the fences themselves included. */
export function fenceReader(maxIndent = Infinity): (line: string) => boolean {
  let open = '';
  let isQuoted = false;
  return (line) => {
    // The quotation ended, and its code with it.
    if (open && isQuoted && !quotation.test(line)) open = '';
    const [, before = '', marks = '', rest = ''] = fence.exec(line) ?? [];
    const indent = before.length - before.trimStart().length;
    if (!marks || indent > maxIndent) return open !== '';
    if (!open) {
      open = marks;
      isQuoted = quotation.test(line);
    } else if (marks.startsWith(open) && rest.trim() === '' && /^[\s>]*$/.test(before)) open = '';
    return true;
  };
}

/** Within `outsideCode`: whether a line is nothing but code. */
export const isKeptCode = (line: string): boolean => /^\uE000\d+\uE001$/.test(line);

export function outsideCode(text: string, clean: (text: string) => string): string {
  const code: string[] = [];
  const keep = (piece: string) => `\uE000${code.push(piece) - 1}\uE001`;
  const isFenced = fenceReader();
  const open = text
    .split('\n')
    .map((line) => (isFenced(line) ? keep(line) : line.replace(inlineCode, keep)))
    .join('\n');
  return clean(open).replace(placeholder, (mark, index) => code[Number(index)] ?? mark);
}

/** At most one empty line in a row. */
export const collapse = (text: string): string => outsideCode(text, collapseLines);
export const collapseLines = (text: string): string => text.replace(/\n{3,}/g, '\n\n');
